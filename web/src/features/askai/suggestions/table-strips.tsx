import { X } from 'lucide-react'
import type { CSSProperties, MouseEvent } from 'react'
import { cn } from '@/core/ui'
import type { OrderedColumn } from '@/features/note/blocks'
import { suggestionBox } from './suggestion-box'
import { SuggestionHeader } from './suggestion-header'
import type { SuggestedRowView } from './types'

/** Not part of the note: never edited or printed, and a press leaves the caret and the focus where they are. */
const outsideNote = {
  ...suggestionBox,
  contentEditable: false,
  'data-no-print': '',
  onMouseDown(event: MouseEvent) {
    event.preventDefault()
    event.stopPropagation()
  },
}

const tint = 'bg-[color-mix(in_srgb,var(--color-primary)_5%,var(--color-surface))]'
const chip =
  'min-w-0 rounded-sm border border-dashed border-primary/50 bg-surface px-1.5 py-0.5 text-left text-xs [unicode-bidi:plaintext]'

interface SuggestedValuesStripProps {
  columns: readonly OrderedColumn[]
  pending: Readonly<Record<string, string>>
  /** Identifies the strip of a suggested row, so that the focus can move to it. */
  suggestionId?: string
  heading?: string
  acceptAllLabel?: string
  dismissAllLabel?: string
  className?: string | undefined
  style?: CSSProperties | undefined
  disabled?: boolean | undefined
  onAcceptAll: () => void
  onDismissAll: () => void
  /** With both of these, each value can be accepted or dismissed on its own. */
  onAccept?: (key: string) => void
  onDismiss?: (key: string) => void
}

/** Suggested values under their columns. It must be a child of the table's grid or of a row. */
export function SuggestedValuesStrip({
  columns,
  pending,
  suggestionId,
  heading = 'Suggested values',
  className,
  style,
  disabled,
  onAccept,
  onDismiss,
  ...all
}: SuggestedValuesStripProps) {
  const values = new Map(Object.entries(pending))
  // The first column is in view whenever the buttons are. The isolates keep "650 mg" together in Arabic and Urdu.
  const laterValues = columns
    .slice(1)
    .flatMap(({ key, column }) =>
      values.has(key) ? `${column.label}: \u2068${values.get(key) || '—'}\u2069` : [],
    )

  function chipOf(key: string) {
    const value = values.get(key)
    if (value === undefined) return null
    // Ask AI can suggest emptying a cell
    const text = value || '—'
    if (!onAccept || !onDismiss)
      return (
        <span className={cn(chip, 'max-w-full')} title={value}>
          {text}
        </span>
      )
    return (
      <span className="flex max-w-full items-center">
        <button
          type="button"
          className={cn(
            chip,
            'not-disabled:hover:border-solid not-disabled:hover:text-foreground-primary-default',
          )}
          title={value}
          disabled={disabled}
          onClick={() => onAccept(key)}
        >
          {text}
        </button>
        <button
          type="button"
          className="shrink-0 rounded-sm p-1 text-ink-faint not-disabled:hover:text-ink"
          aria-label={`Dismiss ${text}`}
          disabled={disabled}
          onClick={() => onDismiss(key)}
        >
          <X className="size-3" />
        </button>
      </span>
    )
  }

  return (
    <div
      {...outsideNote}
      data-suggested-values-strip=""
      data-ask-ai-suggestion={suggestionId}
      className={cn('col-span-full grid grid-cols-subgrid', tint, className)}
      style={style}
    >
      {columns.map(({ key }, index) => (
        <div
          key={key}
          className={cn(
            'flex min-w-0 flex-col items-start justify-end gap-1 px-2 py-1.5',
            index === 0 && ['left-0 in-[.has-pinned-column]:sticky', tint],
          )}
        >
          {index === 0 && (
            <SuggestionHeader
              // In a very narrow column, its links would lie over the next one's values
              className="max-w-full"
              label={heading}
              acceptLabel={all.acceptAllLabel}
              dismissLabel={all.dismissAllLabel}
              disabled={disabled}
              onAccept={all.onAcceptAll}
              onDismiss={all.onDismissAll}
            />
          )}
          {chipOf(key)}
        </div>
      ))}
      <div className={cn('sticky right-0', tint)} />
      {/* In a table that scrolls sideways, nobody should accept a value that is out of view */}
      {laterValues.length > 0 && (
        <div
          aria-hidden
          className="sticky left-0 z-1 col-span-full hidden w-fit max-w-[min(25rem,var(--visible-width))] px-2 pb-1.5 text-xs text-ink-soft in-[.is-overflowing]:block"
        >
          {laterValues.join(' · ')}
        </div>
      )}
    </div>
  )
}

export function RowAdditionSuggestionStrip({
  views,
  rowNoun,
  className,
  onAdd,
  onDismiss,
  ...strip
}: Pick<SuggestedValuesStripProps, 'columns' | 'disabled' | 'className' | 'style'> & {
  views: readonly (SuggestedRowView & { id: string })[]
  rowNoun: string
  onAdd: (index: number) => void
  onDismiss: (index: number) => void
}) {
  return views.map(({ id, values }, index) => (
    <SuggestedValuesStrip
      key={id}
      suggestionId={id}
      {...strip}
      className={cn('border-t', className)}
      pending={values}
      heading={`Suggested ${rowNoun}`}
      acceptAllLabel="Add"
      dismissAllLabel="Dismiss"
      onAcceptAll={() => onAdd(index)}
      onDismissAll={() => onDismiss(index)}
    />
  ))
}

export function RowRemovalStrip(props: { disabled?: boolean; onAccept: () => void; onDismiss: () => void }) {
  return (
    <div {...outsideNote} data-ask-ai-remove-row-strip="" className={cn('col-span-full', tint)}>
      <SuggestionHeader
        {...props}
        className="sticky left-0 w-fit px-2 py-1.5"
        label="Suggested removal"
        acceptLabel="Accept"
        dismissLabel="Dismiss"
      />
    </div>
  )
}

export function BulkSuggestionBar(props: {
  label: string
  disabled?: boolean
  onAcceptAll: () => void
  onDismissAll: () => void
}) {
  return (
    <div {...outsideNote} className="mt-1">
      <SuggestionHeader
        label={props.label}
        disabled={props.disabled}
        onAccept={props.onAcceptAll}
        onDismiss={props.onDismissAll}
      />
    </div>
  )
}
