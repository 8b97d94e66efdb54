/*
 * Lays out an icon, a heading, a text and optional buttons in a fixed layer over the whole
 * viewport. It keeps no state, so the screens that use it own the actions they pass as children.
 */
import type { ReactNode } from 'react'
import { cn } from '../ui/cn'

interface FullPageNoticeProps {
  /**
   * Hidden from screen readers, so the title and text have to carry the meaning alone.
   */
  icon: ReactNode
  /**
   * Changes only the colours of the icon's circle; both tones have the alert role.
   */
  tone?: 'neutral' | 'danger'
  title: string
  text: ReactNode
  /** Action buttons. */
  children?: ReactNode
}

/** A message that replaces the whole application. */
export function FullPageNotice({ icon, tone = 'neutral', title, text, children }: FullPageNoticeProps) {
  return (
    <main role="alert" className="fixed inset-0 z-40 grid place-items-center overflow-auto bg-canvas p-6">
      <div className="flex max-w-md flex-col items-center text-center">
        <span
          aria-hidden
          className={cn(
            'mb-5 grid size-14 place-items-center rounded-full border [&_svg]:size-6',
            tone === 'danger'
              ? 'border-danger-line bg-danger-soft text-danger'
              : 'border-line bg-surface text-ink-soft',
          )}
        >
          {icon}
        </span>
        <h1 className="text-lg font-semibold text-balance">{title}</h1>
        <p className="mt-1.5 text-pretty text-ink-soft">{text}</p>
        <div className="mt-6 flex flex-wrap justify-center gap-2">{children}</div>
      </div>
    </main>
  )
}
