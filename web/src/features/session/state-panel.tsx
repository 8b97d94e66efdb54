/*
 * Draws a centred panel with an icon, optional progress steps, a title, a description and optional
 * buttons. The caller supplies the content and picks a tone, which affects only the icon's frame.
 * Screen readers announce changes politely, and the icon is hidden from them, so the title and
 * description have to carry the meaning.
 */
import { Check, CircleDashed } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '@/core/ui'
import type { SessionErrorView } from '@/features/recording/ui'

/**
 * The keys also define the allowed values of `tone`, so a new tone needs only an entry here.
 */
const tones = {
  neutral: 'border-line bg-sunken text-ink-soft',
  primary: 'border-primary/20 bg-background-primary-subtle text-foreground-primary-default',
  recording: 'border-recording/25 bg-recording/10 text-recording',
  warning: 'border-warning-line bg-warning-soft text-warning',
  danger: 'border-danger-line bg-danger-soft text-danger',
}

interface StatePanelProps {
  icon: ReactNode
  tone?: keyof typeof tones
  title: string
  description: string
  /**
   * Left out for states without a sequence to show, in which case no list is drawn.
   */
  steps?: SessionErrorView['steps']
  /** What can be done: buttons. */
  children?: ReactNode
}

/** Says in the place of a session's results why there are none. */
export function StatePanel({ icon, tone = 'neutral', title, description, steps, children }: StatePanelProps) {
  // The frame sizes any SVG within it, so callers pass icons without a size of their own.
  return (
    <section
      role="status"
      className="m-auto flex max-w-md flex-col items-center px-6 py-10 text-center select-none"
      aria-live="polite"
    >
      <span
        aria-hidden
        className={cn('mb-4 grid size-14 place-items-center rounded-xl border [&_svg]:size-6', tones[tone])}
      >
        {icon}
      </span>
      {steps && <Steps steps={steps} />}
      <h2 className="text-lg font-semibold text-balance">{title}</h2>
      <p className="mt-1 text-pretty text-ink-soft">{description}</p>
      {children && <div className="mt-5 flex flex-wrap justify-center gap-2">{children}</div>}
    </section>
  )
}

/**
 * A failed step has the warning colour, not that of danger, even within a panel whose tone is
 * `danger`.
 */
const stepLooks = { done: 'text-success', failed: 'text-warning', pending: 'text-ink-faint' }

/**
 * Labels serve as keys and must differ within one list. A short line precedes each step but the
 * first, so three steps get two lines. Done and failed steps have an icon, while a pending one is
 * told apart by its faint text alone.
 */
const Steps = ({ steps }: { steps: NonNullable<SessionErrorView['steps']> }) => (
  <ol aria-label="Processing progress" className="mb-3 flex items-center gap-2 text-xs font-medium">
    {steps.map(({ label, state }, index) => (
      <li key={label} className={cn('flex items-center gap-1', stepLooks[state])}>
        {index > 0 && <span aria-hidden className="mr-1 w-5 border-t" />}
        {state === 'done' && <Check aria-hidden className="size-3.5" />}
        {state === 'failed' && <CircleDashed aria-hidden className="size-3.5" />}
        {label}
      </li>
    ))}
  </ol>
)
