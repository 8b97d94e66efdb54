/*
 * Lets the user pick the microphone, or ask for access when the inputs cannot be read.
 * `useMicrophones` supplies the list, the input in use and whether access exists, and that last
 * value selects one of three renderings: nothing, a permission button or the menu. A choice goes
 * to the engine through `chooseMicrophone`; no selection is kept here.
 */
import { ChevronDown, Mic, MicOff } from 'lucide-react'
import { AnalyticsEvent, AnalyticsEventType } from '@/core/enums'
import { SYSTEM_AUDIO_PREFERENCE_ENABLED } from '@/core/app-constants'
import { telemetry } from '@/core/telemetry'
import {
  Button,
  cn,
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuTrigger,
} from '@/core/ui'
import { chooseMicrophone, useMicrophonePermission } from '../engine'
import { SystemAudioChoice, SystemAudioStatus } from './system-audio-choice'
import { useMicrophones } from './use-microphones'

interface MicrophoneSelectorProps {
  /**
   * When false, the menu cannot be opened, but the button still names the microphone in use. The
   * permission button ignores this flag.
   */
  isMicrophoneSelectorEnabled: boolean
  className?: string
}

export function MicrophoneSelector({ isMicrophoneSelectorEnabled, className }: MicrophoneSelectorProps) {
  const { inputs, used, readable, reveal } = useMicrophones()
  const { checkMicrophonePermission } = useMicrophonePermission({ screen_name: 'start_session' })

  // Null is distinct from false: showing nothing avoids announcing missing access before the
  // answer is known.
  if (readable === null) return null
  if (!readable) {
    const requestAgain = async () => {
      // `reveal` runs only after access is granted; a refusal leaves the button in place for
      // another try.
      if (await checkMicrophonePermission()) await reveal()
    }
    return (
      <Button
        variant="quiet"
        size="sm"
        className={cn('text-warning', className)}
        onClick={() => void requestAgain()}
      >
        <MicOff />
        No microphone access
      </Button>
    )
  }

  const noteOpening = (open: boolean) => {
    // The handler is also called when the menu closes, and only openings are to be counted.
    if (!open) return
    const { SCRIBEWEB_HOME_CLICKS: name } = AnalyticsEvent
    telemetry.track({ name, type: AnalyticsEventType.MICROPHONE_CLICKS })
  }
  // With no inputs the trigger is disabled and loses its arrow. The tick compares objects, so
  // `used` must be the very element held in `inputs`; a copy with the same `deviceId` would leave
  // the list unticked.
  return (
    <DropdownMenu modal={false} onOpenChange={noteOpening}>
      <DropdownMenuTrigger asChild disabled={!isMicrophoneSelectorEnabled || inputs.length === 0}>
        <Button
          variant="quiet"
          size="sm"
          className={cn('max-w-72', className)}
          aria-label={`Microphone: ${used?.label ?? 'none'}`}
        >
          <Mic />
          <span className="min-w-0 text-left">
            <span className="block truncate">{used?.label || 'Select Microphone'}</span>
            {SYSTEM_AUDIO_PREFERENCE_ENABLED && <SystemAudioStatus />}
          </span>
          {inputs.length > 0 && <ChevronDown className="size-3.5" />}
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">
        {inputs.map((input) => (
          <DropdownMenuCheckboxItem
            key={input.deviceId}
            checked={input === used}
            onCheckedChange={() => chooseMicrophone(input)}
          >
            {input.label}
          </DropdownMenuCheckboxItem>
        ))}
        {SYSTEM_AUDIO_PREFERENCE_ENABLED && <SystemAudioChoice />}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
