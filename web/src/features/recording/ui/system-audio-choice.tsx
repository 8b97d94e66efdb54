/*
 * Shows and changes whether system audio is recorded along with the microphone. Both components
 * read the same engine hook and render nothing where system audio is unsupported.
 */
import { Button, DropdownMenuSeparator, Switch } from '@/core/ui'
import { useSystemAudio } from '../engine'

/** A one-line status of whether the next recording includes system audio. */
export function SystemAudioStatus() {
  const { isSupported, isMicBlocked, isBlocked, sessionEnabled } = useSystemAudio()
  if (!isSupported) return null
  // The order decides which problem is named: a blocked microphone hides a blocked system audio,
  // and either hides the session's setting.
  const text = isMicBlocked
    ? 'Microphone blocked'
    : isBlocked
      ? 'System audio blocked'
      : sessionEnabled
        ? 'System audio also recorded'
        : 'No system audio'
  return <span className="block text-xs text-ink-faint">{text}</span>
}

/**
 * While access is blocked, a button that opens the settings replaces the switch, since toggling
 * could not take effect.
 */
export function SystemAudioChoice() {
  const { isSupported, isBlocked, sessionEnabled, setSessionEnabled, openSettings } = useSystemAudio()
  if (!isSupported) return null
  return (
    <>
      <DropdownMenuSeparator />
      <div className="flex items-center justify-between gap-4 px-2 py-1.5">
        <span>
          System audio
          <span className="block text-xs text-ink-faint">Also records calls and audio</span>
        </span>
        {isBlocked ? (
          <Button variant="link" size="sm" onClick={() => void openSettings()}>
            Allow
          </Button>
        ) : (
          <Switch aria-label="System audio" checked={sessionEnabled} onCheckedChange={setSessionEnabled} />
        )}
      </div>
    </>
  )
}
