/*
 * Asks the platform for the microphone and turns its answer into a boolean and, for some refusals,
 * a warning in the app store. The hook only binds a screen and a callback to the check, which code
 * outside React can call directly. The warning brings its own buttons, which repeat the check with
 * the same screen and callback. By then the first promise may have resolved to false, so a later
 * grant is told through the callback alone.
 */
import { TriangleAlert } from 'lucide-react'
import { useCallback, useMemo } from 'react'
import { DesktopOnly, getPlatform } from '@/core/platform'
import { useAppStore, type WarningInfo } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { Button } from '@/core/ui'

interface Options {
  /** The screen that shows the warning. */
  screen_name: string
  onPermissionChange?: ((granted: boolean) => void) | undefined
}

/** Requests microphone access before a recording starts. A denial is shown as a warning on the screen. */
export function useMicrophonePermission({ screen_name, onPermissionChange }: Options) {
  const checkMicrophonePermission = useCallback(
    () => checkMicrophone(screen_name, onPermissionChange),
    [screen_name, onPermissionChange],
  )
  // The object stays the same until the screen or the callback changes; a callback made anew on
  // each render defeats this.
  return useMemo(() => ({ checkMicrophonePermission }), [checkMicrophonePermission])
}

export async function checkMicrophone(
  screen: string,
  onPermissionChange?: (granted: boolean) => void,
): Promise<boolean> {
  const { setWarningInfo, clearWarningInfo, sessionV2Ongoing } = useAppStore.getState()
  // Takes the old warning away first, so that it does not stand there while the platform asks.
  const checkAgain = () => {
    clearWarningInfo()
    void checkMicrophone(screen, onPermissionChange)
  }
  // The spread comes last, so a warning can replace the default screen and icon.
  const warn = (warning: WarningInfo) => setWarningInfo({ screen, Icon: <TriangleAlert />, ...warning })

  const permission = await askPermission()
  const granted = permission === 'granted'
  if (granted) {
    clearWarningInfo()
  } else if (permission === 'prompt') {
    warn({
      message: 'Microphone access needed. In the popup, select "Allow while visiting this site" to continue.',
      ActionComponent: (
        <Action label="Recheck Access" onClick={() => void openMicrophoneSettings().then(checkAgain)} />
      ),
    })
  } else if (permission === 'denied') {
    const session_id = sessionV2Ongoing.recording_session_id
    telemetry.log({ name: 'mic_permission_denied', properties: { session_id, screen } })
    warn({
      message: 'Microphone access blocked. Allow it in system settings to record.',
      autoCloseMs: 6000,
      ActionComponent: <DeniedActions screen={screen} onCheckAgain={checkAgain} />,
    })
  } else if (permission === 'failed') {
    warn({
      message: 'Unable to access microphone. Please check permissions.',
      ActionComponent: <Action label="Retry" onClick={checkAgain} />,
    })
  }
  // 'unsupported' gets here without a branch of its own: it reports false and leaves an earlier
  // warning as it is.
  onPermissionChange?.(granted)
  return granted
}

async function askPermission() {
  try {
    return await getPlatform().audioCapture.requestPermission()
  } catch {
    // A rejection becomes one more answer, so that the caller gets false and a "Retry" button
    // instead of an error.
    return 'failed'
  }
}

/**
 * Failures are swallowed so that "Recheck Access" goes on to ask again even if the settings did
 * not open.
 */
const openMicrophoneSettings = () =>
  getPlatform()
    .audioCapture.openMicrophoneSettings()
    .catch(() => {})

/**
 * Opening the settings does not check again here, hence the second button.
 */
function DeniedActions({ screen, onCheckAgain }: { screen: string; onCheckAgain: () => void }) {
  const openSettings = () => {
    telemetry.log({ name: 'open_mic_settings_clicked', properties: { screen } })
    void openMicrophoneSettings()
  }
  return (
    <span className="inline-flex gap-2">
      <DesktopOnly>
        <Action label="Open Settings" onClick={openSettings} />
      </DesktopOnly>
      <Action label="Recheck permission" onClick={onCheckAgain} />
    </span>
  )
}

const Action = ({ label, onClick }: { label: string; onClick: () => void }) => (
  <Button variant="outline" size="sm" onClick={onClick}>
    {label}
  </Button>
)
