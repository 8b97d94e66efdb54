/*
 * Renders a bordered message whose tone picks the icon, the colours and the ARIA role. Danger is
 * an alert, which screen readers announce at once, while the other tones are a status, which waits
 * its turn. It keeps no state of its own.
 */
import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from './button'
import { cn } from './cn'

const tones = {
  info: { icon: Info, look: 'border-info-line bg-info-soft text-info-strong' },
  success: { icon: CircleCheck, look: 'border-success-line bg-success-soft text-success-strong' },
  warning: { icon: TriangleAlert, look: 'border-warning-line bg-warning-soft text-warning-strong' },
  danger: { icon: CircleAlert, look: 'border-danger-line bg-danger-soft text-danger-strong' },
}

interface NoticeProps {
  tone?: keyof typeof tones
  title: ReactNode
  children?: ReactNode
  /** Action buttons, shown on the right. */
  action?: ReactNode
  /**
   * The dismiss button appears only when this is given. The caller must then stop rendering the
   * notice, as it does not hide itself.
   */
  onDismiss?: () => void
  className?: string
}

/** An inline message, for a condition that lasts until it is dealt with. */
export function Notice({ tone = 'info', title, children, action, onDismiss, className }: NoticeProps) {
  const { icon: Icon, look } = tones[tone]
  // A title alone is centred on the icon. With children, everything aligns to the top and the icon
  // gets a small margin to meet the first line.
  const isOneLine = !children
  return (
    <div
      role={tone === 'danger' ? 'alert' : 'status'}
      className={cn(
        'flex gap-2.5 rounded-lg border px-3 py-2.5',
        isOneLine ? 'items-center' : 'items-start',
        look,
        className,
      )}
    >
      <Icon aria-hidden className={cn('size-4 shrink-0', !isOneLine && 'mt-0.5')} />
      <div className="min-w-0 flex-1">
        <p className="font-medium">{title}</p>
        {children && <div className="text-ink-soft">{children}</div>}
      </div>
      {action && <div className="flex shrink-0 gap-2 self-center">{action}</div>}
      {onDismiss && (
        <Button
          variant="quiet"
          size="icon-sm"
          aria-label="Dismiss"
          className="-my-1 -mr-1"
          onClick={onDismiss}
        >
          <X />
        </Button>
      )}
    </div>
  )
}
