import { X } from 'lucide-react'
import { useEffect, type ReactNode } from 'react'
import { Button } from './button'
import { cn } from './cn'
import { NumberedList } from './numbered-list'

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
  /** Must keep its identity: a new function restarts the timer. */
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
  useEffect(() => {
    if (!autoCloseMs || !onClose) return undefined
    const timer = setTimeout(onClose, autoCloseMs)
    return () => clearTimeout(timer)
  }, [autoCloseMs, onClose])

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
      {icon && (
        <span aria-hidden className="mt-0.5 shrink-0 [&_svg]:size-4">
          {icon}
        </span>
      )}
      <div className="min-w-0 flex-1">
        {title && <p className="font-medium">{title}</p>}
        {description && <p>{description}</p>}
        <NumberedList items={listItems} />
        {actionComponent && <div className="mt-2">{actionComponent}</div>}
      </div>
      {onClose && (
        <Button variant="quiet" size="icon-sm" aria-label="Dismiss" className="-my-1 -mr-1" onClick={onClose}>
          <X />
        </Button>
      )}
    </div>
  )
}
