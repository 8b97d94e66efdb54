/*
 * Lays out the chat as a scroll area above a dock that stays in place, with a round button to jump
 * to the latest message. It keeps no scroll state: the parent passes the refs and handlers and
 * says when the button is due.
 */
import { ArrowDown } from 'lucide-react'
import type { ReactNode, Ref, UIEventHandler, WheelEventHandler } from 'react'
import { AskAiIconButton, LabelTooltip } from './controls'

interface AskAiThreadProps {
  /** Shown in place of the children. */
  empty?: ReactNode
  children?: ReactNode
  dock: ReactNode
  isAwayFromBottom?: boolean
  onJumpToLatest?: () => void
  scrollRef?: Ref<HTMLDivElement>
  /**
   * Attached to the list of messages, which is not rendered while `empty` is shown, so the ref is
   * first set when the messages take its place.
   */
  threadRef?: Ref<HTMLDivElement>
  onScroll?: UIEventHandler
  onWheel?: WheelEventHandler
}

export function AskAiThread(props: AskAiThreadProps) {
  const { empty, children, dock, isAwayFromBottom, onJumpToLatest, scrollRef, threadRef, onScroll, onWheel } =
    props
  // The `min-h-0` classes let the scroll area shrink below its content; without them a long chat
  // would push the dock out of the panel.
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div
        ref={scrollRef}
        className="flex min-h-0 flex-1 flex-col overflow-y-auto overscroll-contain p-4"
        onScroll={onScroll}
        onWheel={onWheel}
      >
        {empty || (
          // The margin keeps a short conversation at the bottom, next to the composer
          <div ref={threadRef} className="mt-auto flex flex-col gap-2">
            {children}
          </div>
        )}
      </div>
      <div className="relative shrink-0 px-3 pb-3">
        {isAwayFromBottom && (
          <LabelTooltip label="Scroll to bottom" side="top">
            <AskAiIconButton
              variant="outline"
              aria-label="Scroll to bottom"
              className="absolute -top-10 left-1/2 -translate-x-1/2 rounded-full"
              onClick={onJumpToLatest}
            >
              <ArrowDown />
            </AskAiIconButton>
          </LabelTooltip>
        )}
        {dock}
      </div>
    </div>
  )
}
