/*
 * Renders the controls of a session while it records and while its notes are generated. It keeps
 * no state of its own: the parent passes the paused flag and the callbacks, and each click goes
 * straight back to one of them. The icon-only buttons for discarding and for stopping share one
 * helper, which adds the tooltip.
 */
import { CircleStop, Pause, Play, Square, Trash2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, Spinner, TooltipContent, TooltipRoot, TooltipTrigger } from '@/core/ui'
import { LiveRecordingMeter } from './live-recording-meter'

interface RecordingControlsProps {
  sessionId: string
  /**
   * Switches the icon, text and handler of a single button together: true gives "Resume" with
   * `onResume`, false gives "Pause" with `onPause`.
   */
  isPaused: boolean
  onPause: () => void
  onResume: () => void
  onEnd: () => void
  onDiscard: () => void
}

export function RecordingControls(props: RecordingControlsProps) {
  const { sessionId, isPaused, onPause, onResume, onEnd, onDiscard } = props
  return (
    <>
      <div className="flex items-center gap-2">
        <Button
          variant="outline"
          className="w-26"
          // Takes no focus: a space that is typed next would press it
          onMouseDown={(event) => event.preventDefault()}
          onClick={isPaused ? onResume : onPause}
        >
          {isPaused ? <Play /> : <Pause />}
          {isPaused ? 'Resume' : 'Pause'}
        </Button>
        <Button onClick={onEnd}>
          <Square className="size-3.5 fill-current" />
          End session
        </Button>
        <DiscardButton onClick={onDiscard} />
      </div>
      <LiveRecordingMeter sessionId={sessionId} />
    </>
  )
}

export function ProcessingControls({ onStop }: { onStop: () => void }) {
  return (
    <div className="flex items-center gap-2">
      <span
        role="status"
        className="inline-flex h-9 items-center gap-2 font-medium text-ink-soft select-none"
      >
        <Spinner className="text-primary" />
        Generating notes
      </span>
      <IconAction label="Stop processing" icon={<CircleStop />} onClick={onStop} />
    </div>
  )
}

export const DiscardButton = ({ onClick }: { onClick: () => void }) => (
  <IconAction label="Discard session" icon={<Trash2 />} onClick={onClick} />
)

/**
 * The label is used twice, as the tooltip and as the accessible name, because the button itself
 * shows nothing but an icon.
 */
function IconAction({ label, icon, onClick }: { label: string; icon: ReactNode; onClick: () => void }) {
  return (
    <TooltipRoot>
      <TooltipTrigger>
        <Button variant="quiet" size="icon" aria-label={label} onClick={onClick}>
          {icon}
        </Button>
      </TooltipTrigger>
      <TooltipContent sideOffset={6}>{label}</TooltipContent>
    </TooltipRoot>
  )
}
