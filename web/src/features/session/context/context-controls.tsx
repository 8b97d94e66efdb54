/*
 * Draws the toolbar controls and picker parts with which a session or an attachment is linked to a
 * context. Nothing here holds state: the parent passes in what is linked or open, and clicks go
 * back to it through callbacks. `kind` looks up icon and wording in one table, so a button and a
 * chip of the same kind match. The picker frame supplies the close button, and the header leaves
 * room for it.
 */
import { History, Paperclip, X, type LucideIcon } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { useReturnFocus } from '@/core/input'
import { Button, cn, PopoverClose, PopoverContent } from '@/core/ui'
import { WithTooltip } from '../with-tooltip'

/**
 * `noun` completes the chip's tooltips and the remove button's accessible name: kind `file` gives
 * "Replace attachment" and "Remove attachment".
 */
const KINDS = {
  session: { Icon: History, noun: 'session' },
  file: { Icon: Paperclip, noun: 'attachment' },
}

interface ContextControlProps {
  kind: keyof typeof KINDS
  label: string
  /** Its picker is open or about to open. */
  isActive: boolean
}

/**
 * The look of the open state hangs on `aria-expanded`, so what is announced and what is shown
 * cannot drift apart.
 */
export function ContextActionButton(
  props: ContextControlProps & { disabled?: boolean; tooltip?: string; onClick: () => void },
) {
  const { Icon } = KINDS[props.kind]
  return (
    <WithTooltip text={props.tooltip}>
      <Button
        variant="outline"
        size="sm"
        disabled={props.disabled}
        aria-expanded={props.isActive}
        className="aria-expanded:border-primary! aria-expanded:bg-background-primary-subtle"
        onClick={props.onClick}
      >
        <Icon className="size-3.5" />
        {props.label}
      </Button>
    </WithTooltip>
  )
}

/**
 * Replace and remove are siblings in a `span`, since HTML allows no button inside a button. A long
 * label is cut with an ellipsis, while the icon keeps its size.
 */
export function ContextChip(props: ContextControlProps & { onReplace: () => void; onRemove: () => void }) {
  const { Icon, noun } = KINDS[props.kind]
  return (
    <span
      className={cn(
        'flex h-7 min-w-0 items-center rounded-md border bg-background-primary-subtle text-xs font-medium text-foreground-primary-default',
        props.isActive ? 'border-primary' : 'border-primary/25',
      )}
    >
      <WithTooltip text={`Replace ${noun}`}>
        <button
          type="button"
          className="flex h-full min-w-0 items-center gap-2 rounded-md pl-2.5"
          onClick={props.onReplace}
        >
          <Icon aria-hidden className="size-3.5 shrink-0" />
          <span className="max-w-48 truncate">{props.label}</span>
        </button>
      </WithTooltip>
      <WithTooltip text={`Remove ${noun}`}>
        <button
          type="button"
          aria-label={`Remove ${noun}`}
          className="grid size-7 place-items-center rounded-md opacity-70 hover:opacity-100"
          onClick={props.onRemove}
        >
          <X className="size-3.5" />
        </button>
      </WithTooltip>
    </span>
  )
}

/** The frame of a picker under the toolbar. Goes inside a `Popover`. */
export function ContextPicker({ className, children, ...props }: ComponentProps<typeof PopoverContent>) {
  // `props` is spread last, so a caller can override `align`, and a prop that `useReturnFocus`
  // also supplies would replace the hook's. `className` is taken out first so that it is merged
  // instead. `relative` is what the close button's corner position refers to.
  return (
    <PopoverContent align="start" {...useReturnFocus()} className={cn('relative w-80', className)} {...props}>
      {children}
      <PopoverClose asChild>
        <Button variant="quiet" size="icon-sm" aria-label="Close" className="absolute top-2 right-2">
          <X />
        </Button>
      </PopoverClose>
    </PopoverContent>
  )
}

/**
 * `pr-8` keeps a long title out from under the frame's close button.
 */
export function ContextPickerHeader({ title }: { title: string }) {
  return (
    <header className="mb-2 pr-8">
      <h3 className="font-semibold">{title}</h3>
      <p className="text-xs text-ink-soft">Pick one. Choosing another replaces it.</p>
    </header>
  )
}

export function ContextPickerEmptyState(props: { Icon: LucideIcon; title: string; description: ReactNode }) {
  return (
    <div className="flex flex-col items-center px-3 py-4 text-center">
      <span className="mb-3 grid size-10 place-items-center rounded-full bg-sunken text-ink-soft">
        <props.Icon aria-hidden className="size-5" />
      </span>
      <h3 className="font-semibold">{props.title}</h3>
      <p className="mt-1 text-xs text-pretty text-ink-soft">{props.description}</p>
    </div>
  )
}

/** One option of a picker. Goes inside an element with the role "radiogroup". */
export function ContextPickerOption(props: {
  title: string
  detail: string
  /**
   * Drives the checked state, the thick ring and the word "Linked" together.
   */
  isLinked: boolean
  /**
   * Also called for a click on the option that is already linked, so the handler must cope with
   * that.
   */
  onSelect: () => void
}) {
  return (
    <button
      type="button"
      role="radio"
      aria-checked={props.isLinked}
      onClick={props.onSelect}
      className="flex w-full min-w-0 items-center gap-3 rounded-md px-2 py-1.5 text-left hover:bg-hover focus-visible:-outline-offset-2 aria-checked:bg-background-primary-subtle"
    >
      <span
        className={cn(
          'size-4 shrink-0 rounded-full',
          props.isLinked ? 'border-5 border-primary' : 'border border-line-strong',
        )}
      />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{props.title}</span>
        <span className="block text-xs text-ink-soft">{props.detail}</span>
      </span>
      {props.isLinked && <span className="text-xs font-medium text-foreground-primary-default">Linked</span>}
    </button>
  )
}
