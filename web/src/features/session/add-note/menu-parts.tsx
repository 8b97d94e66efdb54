/*
 * Supplies the parts that the add-note menu and its sub-views are built from: rows, headings,
 * scrolling lists and the flyout around them. A list is drawn from its status and items together,
 * and asks its owner for more when scrolled near the end. The flyout measures itself once it is in
 * the page and then picks its side and height, so its parent must be the menu entry it belongs to.
 */
import { ArrowLeft } from 'lucide-react'
import { useLayoutEffect, useRef, type ReactNode } from 'react'
import { pressHandlers } from '@/core/input'
import { Spinner } from '@/core/ui'
import { askAiPanelWidth } from '@/features/askai'
import type { LoadedList } from './use-past-session-notes'

/**
 * The outline is drawn inside the row, as a scrolling list would cut off one drawn around it.
 */
export const rowLook =
  'flex w-full items-center gap-2.5 rounded-sm px-2 py-1.5 text-left hover:bg-ink/10 focus-visible:-outline-offset-2'

/** Acts on the press, before the popover can lose the focus. */
export function MenuRow({ title, detail, onPick }: { title: string; detail?: string; onPick: () => void }) {
  return (
    <button type="button" className={rowLook} {...pressHandlers(onPick)}>
      <span className="min-w-0">
        <span className="block truncate">{title}</span>
        {detail && <span className="block text-xs text-ink-faint">{detail}</span>}
      </span>
    </button>
  )
}

/**
 * With `onBack` the whole heading is the back button, not just the arrow.
 */
export function MenuHeading({ title, onBack }: { title: string; onBack?: (() => void) | undefined }) {
  if (!onBack) return <h3 className="px-2 py-1.5 text-xs font-medium text-ink-faint">{title}</h3>
  return (
    <button type="button" className={`${rowLook} text-xs font-medium`} onClick={onBack}>
      <ArrowLeft aria-label="Back" className="size-3.5 shrink-0" />
      {title}
    </button>
  )
}

interface MenuListProps<T> {
  list: LoadedList<T>
  emptyText: string
  renderRow: (item: T) => ReactNode
  /**
   * May be called many times during one scroll, so the owner has to ignore calls while a page is
   * loading.
   */
  onNearEnd?: () => void
}

/**
 * With 400 px of content in a 240 px list, the end counts as near from a scroll position of 120,
 * as 400 - 120 - 240 = 40.
 */
const NEAR_END_PX = 40

/**
 * The items are drawn whatever the status is. Rows already loaded therefore stay while more are
 * fetched or after that fails, with the spinner or the error below them.
 */
export function MenuList<T>({ list: { status, items }, emptyText, renderRow, onNearEnd }: MenuListProps<T>) {
  return (
    <div
      className="max-h-60 overflow-y-auto overscroll-contain"
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        if (scrollHeight - scrollTop - clientHeight <= NEAR_END_PX) onNearEnd?.()
      }}
    >
      {items.map(renderRow)}
      {status.startsWith('loading') && <Spinner className="mx-auto my-3 text-ink-faint" />}
      {status === 'ready' && items.length === 0 && <p className="px-2 py-3 text-ink-soft">{emptyText}</p>}
      {status === 'failed' && (
        <p className="px-2 py-3 text-danger">Could not load this list. Please try again.</p>
      )}
    </div>
  )
}

/** To the right of the menu, or to its left where the window's edge or the assistant's panel is in the way. */
export function Flyout({ children }: { children: ReactNode }) {
  const element = useRef<HTMLDivElement>(null)
  // A layout effect runs before the browser paints, so the flyout isn't seen jumping from one side
  // to the other.
  useLayoutEffect(() => {
    const flyout = element.current
    const entry = flyout?.parentElement?.getBoundingClientRect()
    if (!flyout || !entry) return
    const { width, right, bottom } = flyout.getBoundingClientRect()
    // It moves left only if it fits there. In a 1280 px window without the panel, a 272 px flyout
    // ending at 1400 moves if its entry starts at 808, as 808 - 272 = 536. With too little room on
    // the left it stays on the right.
    if (right > window.innerWidth - askAiPanelWidth() && entry.left - width >= 0)
      flyout.dataset['side'] = 'left'
    // Lifts the flyout by what hangs below the window: a bottom edge at 860 in an 800 px window
    // gives -60px, one at 700 gives 0.
    flyout.style.marginTop = `${Math.min(0, window.innerHeight - bottom)}px`
  }, [])
  // The padding bridges the gap to the menu, so that the pointer can cross it.
  return (
    <div
      ref={element}
      className="absolute top-0 left-full px-2 data-[side=left]:right-full data-[side=left]:left-auto"
    >
      <div className="w-64 rounded-lg border bg-raised p-1 shadow-overlay">{children}</div>
    </div>
  )
}
