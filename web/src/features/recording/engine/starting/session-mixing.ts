import { errorText } from '@common/error-text.ts'
import { SYSTEM_AUDIO_PREFERENCE_ENABLED } from '@/core/app-constants'
import { tellDoctor } from '@/core/messages'
import { getPlatform } from '@/core/platform'
import { sessionOf, useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { chosenMicrophone } from './chosen-microphone'
import { reportMicrophone } from '../running/microphone-loss'
import { isRecordingEndable } from '../recording-phase'

/** The session that system audio is being mixed into. */
let mixedSession: string | null = null

interface SessionMixing {
  wanted: boolean
  /** Can turn true later, when the recorder opens the microphone. */
  failed: boolean
}

const MICROPHONE_ONLY = 'System audio unavailable, recording microphone only'
const IN_A_CALL =
  'The patient is not recorded while you wear a headset. Let the call play through the loudspeaker.'

export function warnMicrophoneOnly(sessionId: string): void {
  const isTeleconsultation = Boolean(sessionOf(sessionId)?.tele_link)
  tellDoctor({
    id: 'microphone-only',
    sessionId,
    kind: 'warning',
    text: MICROPHONE_ONLY,
    details: IN_A_CALL,
    // The session has no link of a call that is recorded from the overlay or by shortcut
    isLosing: isTeleconsultation || 'in a call',
    isOver: () => !isRecordingEndable(sessionOf(sessionId)),
  })
}

/** Mixes system audio into the session's microphone. If that fails, only the microphone is recorded. */
export async function startSessionMixing(sessionId: string): Promise<SessionMixing> {
  endSessionMixing()
  const mixing = { wanted: await isWanted(), failed: false }
  if (!mixing.wanted) return mixing
  const onFailure = (error: unknown) => {
    mixing.failed = true
    reportFailure(sessionId, error)
    // During the start, the warning waits until something is being recorded.
    if (isRecordingEndable(sessionOf(sessionId))) warnMicrophoneOnly(sessionId)
  }
  mixedSession = sessionId
  try {
    const { audioCapture } = getPlatform()
    if (SYSTEM_AUDIO_PREFERENCE_ENABLED && (await audioCapture.getSystemAudioPermission()) === 'denied')
      throw new Error('System audio permission denied')
    audioCapture.installSessionMixing({
      deviceId: chosenMicrophone()?.deviceId,
      onError: onFailure,
      onMicrophoneChange: (isConnected) => reportMicrophone(sessionId, isConnected),
    })
  } catch (error) {
    endSessionMixing(sessionId)
    onFailure(error)
  }
  return mixing
}

/** With an id, it only ends that session's mixing and leaves the next patient's alone. */
export function endSessionMixing(sessionId?: string): void {
  if (!mixedSession || (sessionId !== undefined && sessionId !== mixedSession)) return
  mixedSession = null
  getPlatform().audioCapture.teardownSessionMixing()
}

async function isWanted(): Promise<boolean> {
  if (!SYSTEM_AUDIO_PREFERENCE_ENABLED) return true
  const { sessionSystemAudioOverride, systemAudioDefault } = useAppStore.getState()
  if (sessionSystemAudioOverride !== null) return sessionSystemAudioOverride
  const saved = await getPlatform()
    .desktopSettings.getSystemAudioPrefs()
    .catch(() => null)
  return saved?.enabled ?? systemAudioDefault
}

function reportFailure(session_id: string, error: unknown): void {
  useAppStore.getState().setSessionSystemAudioOverride(false)
  console.warn('Could not enable system audio capture, continuing with microphone only', error)
  const error_message = errorText(error)
  telemetry.log({ name: 'system_audio_mixing_failed', properties: { session_id, error_message } })
}
