import { ArrowDown, ArrowUp } from 'lucide-react'
import { useEffect, useState, type ReactNode } from 'react'
import { Button, Spinner } from '@/core/ui'
import { useInfiniteScroll } from './use-infinite-scroll'

interface ScrollListProps {
  /** The scroll area, which the owner keeps in state. */
  area: HTMLElement | null
  onArea: (area: HTMLElement | null) => void
  /** Set while there is more to load. */
  onReachEnd: (() => void) | undefined
  isLoadingMore: boolean
  /** Each search begins at the top: in a list that was scrolled, the newest matches would be out of sight above. */
  searchText: string
  children: ReactNode
}

/** A list's scroll area, which loads more at its end and offers a way back to the selected row. */
export function ScrollList(props: ScrollListProps) {
  const { area, onArea, onReachEnd, isLoadingMore, searchText, children } = props
  const { direction, jumpToSelected } = useJumpToSelected(area)
  const sentinel = useInfiniteScroll({
    root: area,
    rootMargin: '0px',
    enabled: !isLoadingMore,
    onIntersect: () => onReachEnd?.(),
  })
  return (
    <div className="@container relative flex min-h-0 flex-1 flex-col">
      <div
        key={searchText}
        ref={onArea}
        className="min-h-0 flex-1 overflow-x-hidden overflow-y-auto px-1.5 pb-1.5"
      >
        {children}
        {/* Its room stays once all is loaded: a list that got shorter would move its rows from under the pointer */}
        <div ref={onReachEnd && sentinel} className="grid h-8 place-items-center text-ink-faint">
          {onReachEnd && isLoadingMore && <Spinner />}
        </div>
      </div>
      {direction && (
        // The chip may appear under the pointer of somebody who goes on scrolling
        <div onWheel={({ deltaY }) => area?.scrollBy(0, deltaY)}>
          <JumpToSelectedChip direction={direction} onClick={jumpToSelected} />
        </div>
      )}
    </div>
  )
}

type Direction = 'up' | 'down'

const selectedRowIn = (area: HTMLElement | null) => area?.querySelector('[data-jump-active="true"]')

/** Where the selected row is while it is out of view, else null. */
function useJumpToSelected(area: HTMLElement | null) {
  const [direction, setDirection] = useState<Direction | null>(null)
  useEffect(() => {
    if (!area) return
    // The observers report after layout, so following the row costs no forced reflow.
    let row: Element | null | undefined
    const visibility = new IntersectionObserver(
      (entries) => {
        const { isIntersecting, boundingClientRect, rootBounds, target } = entries.at(-1)!
        if (target !== row) return
        setDirection(isIntersecting ? null : boundingClientRect.top < (rootBounds?.top ?? 0) ? 'up' : 'down')
      },
      { root: area },
    )
    const follow = () => {
      row = selectedRowIn(area)
      visibility.disconnect()
      if (row) visibility.observe(row)
      else setDirection(null)
    }
    const rows = new MutationObserver(follow)
    rows.observe(area, { subtree: true, childList: true, attributeFilter: ['data-jump-active'] })
    // A jump from above the row to below it crosses no threshold.
    area.addEventListener('scrollend', follow, { passive: true })
    follow()
    return () => {
      area.removeEventListener('scrollend', follow)
      rows.disconnect()
      visibility.disconnect()
    }
  }, [area])
  const jumpToSelected = () => selectedRowIn(area)?.scrollIntoView({ behavior: 'smooth', block: 'center' })
  return { direction, jumpToSelected }
}

function JumpToSelectedChip({ direction, onClick }: { direction: Direction; onClick: () => void }) {
  return (
    <Button
      size="sm"
      onClick={onClick}
      className={`absolute left-1/2 -translate-x-1/2 gap-1 rounded-full shadow-overlay ${direction === 'up' ? 'top-2' : 'bottom-2'}`}
    >
      {direction === 'up' ? <ArrowUp className="size-3.5" /> : <ArrowDown className="size-3.5" />}
      Jump to selected
    </Button>
  )
}
