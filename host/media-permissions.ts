/*
 * Decides whether pages may record, and answers the recording channels, from the microphone status
 * that the operating system reports. Two routes lead to that status: Chromium's own permission
 * requests and checks, answered by the session handlers, and the recording:start channel, which
 * goes through ensureMicrophoneAccess and can tell the page why it failed. On macOS both routes
 * may show the system prompt while the status is still 'not-determined'. The remaining channels
 * report a status without prompting, or open the matching settings pane.
 */
import { session, shell, systemPreferences } from 'electron'
import type { HostChannels } from './bridge/channels.ts'
import type { PermissionState, SystemAudioStart } from './bridge/contract.ts'
import type { Platform } from './environment.ts'
import type { IsOwnPage } from './window/own-pages.ts'

type RecordingErrorType = 'MICROPHONE_ACCESS_DENIED' | 'ERROR_ASKING_FOR_MICROPHONE_ACCESS'

/**
 * Carries a type next to the message, so that recording:start can pass the page a fixed code as
 * well as a text. Errors of other classes are reported there as
 * ERROR_ASKING_FOR_MICROPHONE_ACCESS.
 */
export class RecordingError extends Error {
  override name = 'RecordingError'
  readonly type: RecordingErrorType

  constructor(reason: string, type: RecordingErrorType) {
    super(`Recording failed: ${reason}`)
    this.type = type
  }
}

type AccessStatus = ReturnType<typeof systemPreferences.getMediaAccessStatus>

const isRefused = (status: AccessStatus) => status === 'denied' || status === 'restricted'

/**
 * Narrows the system's status to the states the pages know: 'restricted' becomes 'denied',
 * 'not-determined' becomes 'not_asked', and whatever is left becomes 'unknown'.
 */
const toPermissionState = (status: AccessStatus): PermissionState => {
  if (status === 'granted') return 'granted'
  if (isRefused(status)) return 'denied'
  return status === 'not-determined' ? 'not_asked' : 'unknown'
}

/** Handles the pages' permission requests for the microphone and system audio. */
export function installMediaPermissions(platform: Platform, isOwnPage: IsOwnPage): void {
  // The answer for the microphone may have to wait for the user, so it is given through a promise.
  // If asking fails, the rejection handler answers false; without it the request would stay open.
  session.defaultSession.setPermissionRequestHandler((page, permission, respond) => {
    if (permission === 'display-capture') respond(true)
    else if (permission === 'media') void mayUseMicrophone(platform).then(respond, () => respond(false))
    // The document viewer needs full screen. Everything else is refused.
    else respond(permission === 'fullscreen' && isOwnPage(page.getURL()))
  })
  // By default Electron reports notifications as granted, so the macOS prompt would never be shown, and a microphone
  // that the system refuses too. The other checks keep Electron's defaults.
  session.defaultSession.setPermissionCheckHandler((_page, permission) => {
    // A check has to be answered at once, so it can't prompt. A microphone not yet asked for
    // therefore counts as allowed, which leaves the prompt to the request handler.
    if (permission === 'media') return !isMicrophoneRefused(platform)
    return permission !== 'notifications' && permission !== 'deprecated-sync-clipboard-read'
  })
  // System audio only: no video and no picker
  session.defaultSession.setDisplayMediaRequestHandler(
    (_request, respond) => respond({ audio: 'loopback' }),
    { useSystemPicker: false },
  )
}

/**
 * True just for a definite refusal. A failing status call counts as not refused, and Linux is not
 * asked at all, since Electron offers this status on macOS and Windows.
 */
function isMicrophoneRefused(platform: Platform): boolean {
  if (platform === 'linux') return false
  try {
    return isRefused(systemPreferences.getMediaAccessStatus('microphone'))
  } catch {
    return false
  }
}

/**
 * Consults the system on macOS alone; elsewhere the request is granted here. Being async, it turns
 * an exception from the status call into a rejection, which the request handler answers with
 * false.
 */
async function mayUseMicrophone(platform: Platform): Promise<boolean> {
  if (platform !== 'darwin') return true
  const status = systemPreferences.getMediaAccessStatus('microphone')
  if (status === 'not-determined') return systemPreferences.askForMediaAccess('microphone')
  return !isRefused(status)
}

/** Checks the system's microphone permission, requesting it where possible. Throws a RecordingError if refused. */
export async function ensureMicrophoneAccess(platform: Platform): Promise<void> {
  if (platform === 'darwin') await ensureOnMac()
  else if (platform === 'win32') ensureOnWindows()
}

/**
 * Returns if recording may go on and otherwise throws a RecordingError, whatever went wrong. The
 * prompt is shown for 'not-determined' alone; a status that is neither granted, refused nor
 * undetermined is logged and let through.
 */
async function ensureOnMac(): Promise<void> {
  try {
    const status = systemPreferences.getMediaAccessStatus('microphone')
    console.log('[recordingManager] microphone access status:', status)
    if (status === 'granted') return
    if (isRefused(status)) throw denied(status)
    if (status !== 'not-determined') {
      console.warn('[recordingManager] microphone permission status is non-blocking:', status)
      return
    }
    const allowed = await systemPreferences.askForMediaAccess('microphone')
    console.log('[recordingManager] microphone access asked, allowed:', allowed)
    if (!allowed) throw new RecordingError('User denied microphone access', 'MICROPHONE_ACCESS_DENIED')
  } catch (error) {
    // The refusals thrown inside the try also land here. They must pass unchanged, or their type
    // would turn from MICROPHONE_ACCESS_DENIED into the one for a failed request.
    if (error instanceof RecordingError) throw error
    const reason = (error instanceof Error && error.message) || 'Unknown error asking for microphone access'
    throw new RecordingError(reason, 'ERROR_ASKING_FOR_MICROPHONE_ACCESS')
  }
}

/** Windows has no permission prompt. If the check itself fails, recording is allowed. */
function ensureOnWindows(): void {
  let status: AccessStatus
  try {
    status = systemPreferences.getMediaAccessStatus('microphone')
  } catch (error) {
    console.warn('[recordingManager] mic permission check failed:', error)
    return
  }
  if (isRefused(status)) throw denied(status)
}

/**
 * The status ends up in the text: 'restricted' gives "Recording failed: Microphone access is
 * restricted".
 */
const denied = (status: AccessStatus) =>
  new RecordingError(`Microphone access is ${status}`, 'MICROPHONE_ACCESS_DENIED')

const macPrivacy = 'x-apple.systempreferences:com.apple.preference.security?Privacy_'
const microphonePanes: Partial<Record<Platform, string>> = {
  darwin: `${macPrivacy}Microphone`,
  win32: 'ms-settings:privacy-microphone',
}
const systemAudioPanes: Partial<Record<Platform, string>> = { darwin: `${macPrivacy}ScreenCapture` }

const openPane = (pane: string | undefined) => {
  // A platform without a pane, such as Linux, does nothing. Nobody waits for the result, so a
  // failure to open is swallowed here to avoid an unhandled rejection.
  if (pane) void shell.openExternal(pane).catch(() => {})
}

export function registerRecordingChannels(
  channels: HostChannels,
  { platform, packaged }: { platform: Platform; packaged: boolean },
): void {
  // Reads a status without prompting and never throws: a failure is logged and reported as
  // 'unknown'. The name is used in the log alone.
  const readStatus = (kind: 'microphone' | 'screen', name: string): PermissionState => {
    try {
      return toPermissionState(systemPreferences.getMediaAccessStatus(kind))
    } catch (error) {
      console.warn(`[recordingManager] ${name} permission check failed:`, error)
      return 'unknown'
    }
  }

  // A refusal is returned as a value with `granted: false` instead of rejecting, so the page
  // receives the error type along with the message.
  channels.handle('recording:start', async (page): Promise<SystemAudioStart> => {
    // Chromium gives system audio only to a page that was just clicked, and a shortcut or the tray is no click.
    await page.executeJavaScript('0', true).catch(() => {})
    try {
      await ensureMicrophoneAccess(platform)
      return { granted: true }
    } catch (error) {
      return {
        granted: false,
        error: (error instanceof Error && error.message) || 'Unknown error',
        errorType: error instanceof RecordingError ? error.type : 'ERROR_ASKING_FOR_MICROPHONE_ACCESS',
      }
    }
  })
  channels.handle('recording:stop', () => {})
  channels.handle('recording:get-mic-permission', () =>
    platform === 'linux' ? 'granted' : readStatus('microphone', 'mic'),
  )
  channels.handle('recording:open-mic-settings', () => openPane(microphonePanes[platform]))
  // Outside macOS there is no status to read, so the answer is 'granted'. On macOS a packaged app
  // answers 'unknown', and an unpackaged one reports the screen recording status.
  channels.handle('recording:get-system-audio-permission', () => {
    if (platform !== 'darwin') return 'granted'
    return packaged ? 'unknown' : readStatus('screen', 'system audio')
  })
  channels.handle('recording:open-system-audio-settings', () => openPane(systemAudioPanes[platform]))
}
