/*
 * Lays out a status message in one column: a picture, optional progress steps, a title, a
 * description and actions. Explicit props take precedence, then the first error, then the
 * defaults. The section has the status role, so screen readers can announce changes, while the
 * picture is hidden from them.
 */
import { Check, CircleDashed, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn, Spinner } from '@/core/ui'

export interface ProcessingStep {
  label: string
  state: 'done' | 'failed' | 'pending'
}

/**
 * The keys are the permitted variants, so an entry added here becomes a valid prop value.
 */
const tiles = {
  error: { look: 'border-danger-line bg-danger-soft text-danger', glyph: <TriangleAlert /> },
  warning: { look: 'border-warning-line bg-warning-soft text-warning', glyph: <TriangleAlert /> },
  'in-progress': { look: 'bg-sunken text-ink-soft', glyph: <CircleDashed /> },
  loading: { look: 'border-primary/20 bg-background-primary-subtle text-primary', glyph: <Spinner /> },
}

/**
 * Used only when there is neither a description nor a first error.
 */
const DEFAULT_DESCRIPTION =
  "Please try changing template, and if it persists, contact support. We're here to help promptly."

export interface StatusPanelProps {
  title: string
  description?: string
  /** The first one determines the variant and the description, unless those are given. */
  errors?: readonly { type: string; msg: string }[]
  variant?: keyof typeof tiles
  /** Inside the variant's tile. */
  icon?: ReactNode
  /** In place of the tile. */
  illustration?: ReactNode
  steps?: readonly ProcessingStep[]
  /**
   * A component that renders nothing leaves its wrapper empty, and the wrapper then hides along
   * with its margin.
   */
  actions?: ReactNode
}

/** Centres itself in a flex container. */
export function StatusPanel({
  title,
  description,
  errors,
  variant,
  icon,
  illustration,
  steps,
  actions,
}: StatusPanelProps) {
  // Later errors are not shown.
  const first = errors?.[0]
  // Without a variant, only a first error of type 'error' gives the red tile. Any other type, or
  // no errors at all, gives the warning tile.
  const tile = tiles[variant ?? (first?.type === 'error' ? 'error' : 'warning')]
  return (
    <section
      role="status"
      data-no-print
      className="m-auto flex max-w-xl flex-col items-center px-6 py-8 text-center"
    >
      <div aria-hidden className="mb-4">
        {illustration ?? (
          <span className={cn('grid size-16 place-items-center rounded-xl border [&_svg]:size-7', tile.look)}>
            {icon ?? tile.glyph}
          </span>
        )}
      </div>
      {!!steps?.length && <ProcessingSteps steps={steps} />}
      <h2 className="text-lg font-semibold text-balance">{title}</h2>
      <p className="mt-1 max-w-md text-pretty text-ink-soft">
        {description ?? first?.msg ?? DEFAULT_DESCRIPTION}
      </p>
      <div className="mt-5 empty:hidden">{actions}</div>
    </section>
  )
}

/**
 * A failed step has the warning colour, not the danger one.
 */
const stepLooks = { done: 'text-success', failed: 'text-warning', pending: 'text-ink-faint' }

/**
 * Labels serve as React keys, so they must differ within a list. The connecting line is drawn
 * before each step but the first. Done and failed steps have an icon with a spoken label, since
 * colour alone would not reach a screen reader, while a pending step shows only its text.
 */
export function ProcessingSteps({ steps }: { steps: readonly ProcessingStep[] }) {
  return (
    <ol aria-label="Processing progress" className="mb-3 flex items-center gap-2 text-xs font-medium">
      {steps.map(({ label, state }, index) => (
        <li key={label} className={cn('flex items-center gap-1', stepLooks[state])}>
          {index > 0 && <span aria-hidden className="mr-1 w-5 border-t" />}
          {state === 'done' && <Check role="img" aria-label="Done" className="size-3.5" />}
          {state === 'failed' && <CircleDashed role="img" aria-label="Failed" className="size-3.5" />}
          {label}
        </li>
      ))}
    </ol>
  )
}
