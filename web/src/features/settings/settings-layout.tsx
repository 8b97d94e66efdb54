/*
 * Provides the layout of the settings pages: a page with an optional footer, and the titled cards
 * that fill its body. Both components are stateless.
 */
import type { ReactNode } from 'react'
import { cn } from '@/core/ui'

/** A page of the dialog: a scrolling body above a fixed footer. */
export function SettingsPage({
  footer,
  className,
  children,
}: {
  footer?: ReactNode
  className?: string
  children: ReactNode
}) {
  // A fragment rather than a wrapper, because the body's flex-1 and min-h-0 work only as a direct
  // child of the dialog's flex column. Inside a plain block, the body would not scroll and the
  // footer would not stay at the bottom.
  return (
    <>
      <div className={cn('relative min-h-0 flex-1 overflow-y-auto px-5 pt-1 pb-5', className)}>
        {children}
      </div>
      {footer && <footer className="flex items-center justify-end gap-2 border-t px-5 py-3">{footer}</footer>}
    </>
  )
}

interface SettingsCardProps {
  icon: ReactNode
  title: string
  description: string
  /** Shown beside the title, such as a switch. */
  action?: ReactNode
  children?: ReactNode
}

/**
 * The control is pushed to the bottom of the card, so in a grid row the controls line up even if
 * one description is longer.
 */
export function SettingsCard({ icon, title, description, action, children }: SettingsCardProps) {
  return (
    <section aria-label={title} className="flex flex-col rounded-lg border p-3.5">
      <div className="flex items-center gap-2 [&>svg]:size-4 [&>svg]:text-primary">
        {icon}
        <h3 className="mr-auto font-semibold">{title}</h3>
        {action}
      </div>
      <p className="mt-1 text-xs text-ink-soft">{description}</p>
      {children && <div className="mt-auto pt-2.5">{children}</div>}
    </section>
  )
}
