/*
 * Draws one toast as a coloured card with a message, an optional action and an optional dismiss
 * button. The card never hides itself: both the timer and the button only call `onClose`, and the
 * owner has to remove it. Destructive cards get the alert role, which screen readers announce at
 * once, and the others the politer status role.
 */
import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from './button'
import { cn } from './cn'
import { MessageBody } from './message-body'
import { useTimeout } from './use-timeout'

/**
 * The keys are also the allowed values of the `variant` prop, so a new entry here extends the
 * type.
 */
const TOAST_CARD_VARIANTS = {
  default: 'bg-raised text-ink',
  success: 'border-success-line bg-success-soft text-success-strong',
  warning: 'border-warning-line bg-warning-soft text-warning-strong',
  destructive: 'border-danger-line bg-raised text-danger-strong',
}

interface SessionToastCardProps {
  variant?: keyof typeof TOAST_CARD_VARIANTS
  icon?: ReactNode
  title?: ReactNode
  description?: ReactNode
  listItems?: readonly string[]
  actionComponent?: ReactNode
  onClose?: () => void
  /** 0 keeps the card until it is closed by hand. */
  autoCloseMs?: number
  className?: string
}

export function SessionToastCard({
  variant = 'default',
  icon,
  title,
  description,
  listItems,
  actionComponent,
  onClose,
  autoCloseMs = 2000,
  className,
}: SessionToastCardProps) {
  // Zero or less leaves the timer off. A new `onClose` on a later render doesn't restart the
  // countdown, but a changed `autoCloseMs` does.
  useTimeout(autoCloseMs > 0, autoCloseMs, () => onClose?.())
  return (
    <div
      role={variant === 'destructive' ? 'alert' : 'status'}
      data-no-print
      className={cn(
        'pointer-events-auto flex max-w-xl items-start gap-2.5 rounded-lg border px-3 py-2.5 shadow-overlay',
        TOAST_CARD_VARIANTS[variant],
        className,
      )}
    >
      <MessageBody
        icon={icon}
        title={title}
        description={description}
        listItems={listItems}
        action={actionComponent}
      />
      {onClose && (
        <Button
          data-close-button
          variant="quiet"
          size="icon-sm"
          aria-label="Dismiss"
          className="-my-1 -mr-1"
          onClick={onClose}
        >
          <X />
        </Button>
      )}
    </div>
  )
}
