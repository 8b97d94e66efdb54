/*
 * Draws one line with a label and two buttons, and keeps no state of its own. A click goes
 * straight to the caller's callback without an argument, so the caller decides what is settled.
 * One disabled flag switches off both buttons together.
 */
import { cn, SparkleIcon } from '@/core/ui'

interface SuggestionHeaderProps {
  label: string
  /**
   * The defaults suit a group of suggestions, and an explicit undefined also gets them. A caller
   * that offers a single suggestion passes its own wording.
   */
  acceptLabel?: string | undefined
  dismissLabel?: string | undefined
  disabled?: boolean | undefined
  className?: string
  onAccept: () => void
  onDismiss: () => void
}

/**
 * The underline is tied to the enabled state, so a disabled button fades and does not react to the
 * mouse.
 */
const link = 'rounded-xs font-medium not-disabled:hover:underline disabled:opacity-50'

/** What is suggested, with the links that accept or dismiss it. */
export function SuggestionHeader({
  label,
  acceptLabel = 'Accept all',
  dismissLabel = 'Dismiss all',
  disabled,
  className,
  onAccept,
  onDismiss,
}: SuggestionHeaderProps) {
  return (
    <div className={cn('flex flex-wrap items-center gap-x-3 text-xs leading-5 select-none', className)}>
      <span className="flex items-center gap-1.5 text-[11px] font-semibold tracking-wide text-foreground-primary-default uppercase">
        <SparkleIcon className="size-3" />
        {label}
      </span>
      <span className="flex flex-wrap items-center gap-x-1.5 text-ink-faint">
        <button
          type="button"
          className={cn(link, 'text-foreground-primary-default')}
          disabled={disabled}
          onClick={onAccept}
        >
          {acceptLabel}
        </button>
        <span aria-hidden>·</span>
        <button type="button" className={cn(link, 'text-ink-soft')} disabled={disabled} onClick={onDismiss}>
          {dismissLabel}
        </button>
      </span>
    </div>
  )
}
