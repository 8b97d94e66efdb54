/*
 * Lays out a header with a title, a line below it and optional controls, and puts the children
 * underneath. Controls appear only for the callbacks that the caller passes, so a panel without a
 * way back simply leaves that one out. The section and the children share a flex column in which
 * the header keeps its height, so a child that should scroll must bring its own flex and overflow
 * classes.
 */
import { ExternalLink } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '@/core/ui'
import { BackButton, Typography } from '../kit'

export interface PanelProps {
  title: string
  /** Shown after the title. */
  badge?: ReactNode
  /**
   * Required, but may be an empty string.
   */
  subLine: string
  /** At the right end of the header. */
  actions?: ReactNode
  onBack?: () => void
  onViewOriginal?: () => void
  children: ReactNode
}

/** The frame of whatever the main area shows: a header over a column that fills the rest. */
export function Panel({ title, badge, subLine, actions, onBack, onViewOriginal, children }: PanelProps) {
  // The title also names the section for screen readers. The header is a container, so the badge
  // and the button's text hide by the header's own width, not the window's.
  return (
    <section aria-label={title} className="flex min-h-0 min-w-0 flex-1 flex-col">
      <header className="@container flex min-h-13 shrink-0 items-center gap-2 border-b px-4 py-1.5">
        {onBack && <BackButton onClick={onBack} />}
        <div className="flex min-w-0 flex-1 flex-col">
          <div className="flex items-center gap-2">
            <Typography variant="subheading" as="h2" className="truncate">
              {title}
            </Typography>
            {badge && <span className="flex shrink-0 @max-xs:hidden">{badge}</span>}
          </div>
          <Typography variant="caption" className="truncate">
            {subLine}
          </Typography>
        </div>
        {actions}
        {onViewOriginal && (
          <Button variant="outline" size="sm" title="View original" onClick={() => onViewOriginal()}>
            <ExternalLink className="size-3.5" />
            <span className="@max-sm:sr-only">View original</span>
          </Button>
        )}
      </header>
      {children}
    </section>
  )
}
