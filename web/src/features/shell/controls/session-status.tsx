/*
 * Turns a session into a status, and a status into an icon with a label. statusOf derives the
 * status from the session's phase and from where and how it can be recorded. sessionStatusDisplay
 * also accepts any other string, such as a status from the service, and StatusIcon renders what it
 * returns.
 */
import { CircleCheck, CircleDashed, FileWarning, Mic, Pause } from 'lucide-react'
import type { ReactNode } from 'react'
import type { SessionPhase } from '@/core/enums'
import { isRecordingEndable, mayRecordElsewhere, type SessionContent } from '@/core/store'
import { Hint, Spinner } from '@/core/ui'

/**
 * Makes the small icons inside a coloured circle as large overall as the plain icons.
 */
const dot = 'grid size-4 place-items-center rounded-full [&_svg]:size-2.5'
const dashedCircle = <CircleDashed className="size-4 text-ink-faint" />
const failure = <FileWarning className="size-4 text-danger" />
const recording = {
  label: 'Recording...',
  icon: (
    <span className={`${dot} animate-pulse bg-recording text-on-danger`}>
      <Mic />
    </span>
  ),
}

/**
 * With "satisfies", each entry is checked while the exact keys are kept, so statusOf can return
 * only statuses that have a display.
 */
const displays = {
  initialized: { label: 'Session Created', icon: dashedCircle },
  recording,
  resume: recording,
  paused: {
    label: 'Paused',
    icon: (
      <span className={`${dot} bg-warning text-on-warning`}>
        <Pause fill="currentColor" />
      </span>
    ),
  },
  analysing: { label: 'Analysing...', icon: <Spinner className="text-primary" /> },
  success: {
    label: 'Completed',
    icon: <CircleCheck className="size-4 fill-success text-on-success [&>circle]:stroke-success" />,
  },
  system_failure: { label: 'System Failure', icon: failure },
  request_failure: { label: 'Request Failure', icon: failure },
  cancelled: { label: 'Cancelled', icon: failure },
  'in-progress': { label: 'In Progress', icon: dashedCircle },
} satisfies Record<string, { label: string; icon: ReactNode }>

/** The service may send a status that has no display. */
const displayOfStatus = new Map<string, { label: string; icon: ReactNode }>(Object.entries(displays))

/**
 * An unknown status gets a label but no icon, so StatusIcon renders nothing for it. Being a Map,
 * the lookup can't hit inherited names such as "constructor".
 */
export const sessionStatusDisplay = ({ processingStatus }: { processingStatus: string }) =>
  displayOfStatus.get(processingStatus) ?? { label: 'Start New Recording', icon: null }

/**
 * The Record type requires an entry for each phase, so a new phase doesn't compile until it has a
 * status here.
 */
const STATUS_OF_PHASE: Record<SessionPhase, keyof typeof displays> = {
  idle: 'initialized',
  recording: 'recording',
  paused: 'paused',
  processing: 'analysing',
  output: 'success',
  error: 'system_failure',
}

/**
 * The check for a recording elsewhere comes first and overrides the phase. After that, a session
 * in phase "error" is "paused" if its recording can still be ended, else "system_failure".
 */
export function statusOf(session: SessionContent): keyof typeof displays {
  if (mayRecordElsewhere(session)) return 'in-progress'
  // At its length limit, a recording waits for the doctor as in a pause
  return session.phase === 'error' && isRecordingEndable(session) ? 'paused' : STATUS_OF_PHASE[session.phase]
}

/** A status as its icon, with the label as tooltip. */
export function StatusIcon({ status, label }: { status: string; label?: string }) {
  // The label replaces only the text; the icon still follows the status.
  const display = sessionStatusDisplay({ processingStatus: status })
  if (!display.icon) return null
  return (
    <Hint text={label ?? display.label}>
      <span
        role="img"
        aria-label={label ?? display.label}
        className="grid size-7 shrink-0 place-items-center"
      >
        {display.icon}
      </span>
    </Hint>
  )
}
