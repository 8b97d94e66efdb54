/*
 * Lays out the assistant's side panel: a sliding frame fixed to the right edge, and a header with
 * the logo and a collapse button. The parent owns the open state and the width. In wide windows an
 * empty spacer grows beside the page while the frame slides in; in narrow ones the frame covers
 * the page's full width below the top bar area.
 */
import { ChevronDown, PanelRightClose } from 'lucide-react'
import type { CSSProperties, ReactNode } from 'react'
import { cn } from '@/core/ui'
import './ask-ai.css'
import { AskAiChatIcon } from './chat-icon'
import { AskAiIconButton, LabelTooltip } from './controls'

interface AskAiPanelShellProps {
  isShown: boolean
  widthPx: number
  header: ReactNode
  children: ReactNode
}

/**
 * Shared by the spacer and the panel so that both move in step.
 */
const slide = 'duration-560 ease-[cubic-bezier(0.32,0.72,0,1)]'

/** A hidden panel stays mounted, so that a reply continues while it is closed. */
export function AskAiPanelShell({ isShown, widthPx, header, children }: AskAiPanelShellProps) {
  // Both elements read the width from this variable, 416 becoming "416px", but only from the `md`
  // breakpoint up. The cast is needed because `CSSProperties` does not know custom properties.
  const style = { '--panel-width': `${widthPx}px` } as CSSProperties
  return (
    <>
      {/* The panel itself is fixed; this makes room for it in the page */}
      <div
        style={style}
        className={cn('w-0 shrink-0 transition-[width]', slide, isShown && 'md:w-(--panel-width)')}
      />
      <aside
        aria-label="Ask AI"
        aria-hidden={!isShown}
        inert={!isShown}
        data-slot="ask-ai-panel"
        style={style}
        className={cn(
          'fixed top-14 right-0 bottom-0 z-30 flex w-full flex-col border-l bg-surface transition-[translate]',
          'md:top-0 md:w-(--panel-width)',
          slide,
          !isShown && 'translate-x-full',
        )}
      >
        {header}
        {children}
      </aside>
    </>
  )
}

interface AskAiPanelHeaderProps {
  isOnline: boolean
  shortcutLabel: string
  onCollapse: () => void
}

export function AskAiPanelHeader({ isOnline, shortcutLabel, onCollapse }: AskAiPanelHeaderProps) {
  // Both icons are rendered and CSS shows one: down in narrow windows, sideways in wide ones.
  return (
    <div className="flex h-12 shrink-0 items-center gap-2 border-b pr-2.5 pl-4">
      <AskAiChatIcon size={20} isOnline={isOnline} />
      <h2 className="flex-1 font-semibold">Ask AI</h2>
      <LabelTooltip label={`Collapse (${shortcutLabel})`}>
        <AskAiIconButton aria-label="Collapse Ask AI" onClick={onCollapse}>
          <ChevronDown className="md:hidden" />
          <PanelRightClose className="max-md:hidden" />
        </AskAiIconButton>
      </LabelTooltip>
    </div>
  )
}
