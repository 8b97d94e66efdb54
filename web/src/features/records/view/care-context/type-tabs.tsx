/*
 * Shows the tabs that the parent passes in and reports the chosen type back; which one is active
 * is the parent's state. The only state here is whether the tabs are wider than the strip. A
 * resize observer sets it, and it adds the two scroll buttons and narrows the side padding.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { Button, cn } from '@/core/ui'
import { FilterChip } from '../../kit'

export interface TypeTab {
  /** Null for the tab of all records. */
  typeCode: string | null
  /**
   * Shown on the chip beside the count.
   */
  label: string
  count: number
}

interface TypeTabsProps {
  tabs: TypeTab[]
  active: string | null
  onSelect: (typeCode: string | null) => void
}

/**
 * Pixels that one press of a scroll button moves the strip.
 */
const SCROLL_STEP = 120

/** One line of tabs, with scroll buttons while they don't fit. */
export function TypeTabs({ tabs, active, onSelect }: TypeTabsProps) {
  const strip = useRef<HTMLDivElement>(null)
  const [overflows, setOverflows] = useState(false)
  // An observer reports once when it starts to watch an element, so this also makes the first
  // measurement. 500 px of tabs in a strip of 400 px sets the flag; when they fit, both widths are
  // equal and it clears.
  useEffect(() => {
    const element = strip.current!
    const resizes = new ResizeObserver(() => setOverflows(element.scrollWidth > element.clientWidth))
    // The strip changes size with the pane, its child with the tabs and their counts, so both are
    // watched. The child is one group that stays mounted while tabs come and go, which is why
    // running this once is enough.
    for (const box of [element, ...element.children]) resizes.observe(box)
    return () => resizes.disconnect()
  }, [])
  const scroll = (left: number) => strip.current?.scrollBy({ left, behavior: 'smooth' })

  return (
    <div className={cn('flex shrink-0 items-center gap-1 py-2', overflows ? 'px-1' : 'px-3')}>
      {overflows && (
        <Button
          variant="quiet"
          size="icon-sm"
          data-repeats
          aria-label="Scroll left"
          onClick={() => scroll(-SCROLL_STEP)}
        >
          <ChevronLeft />
        </Button>
      )}
      <div ref={strip} className="min-w-0 flex-1 overflow-x-auto [scrollbar-width:none]">
        <div role="group" aria-label="Record types" className="flex w-max gap-1.5 p-1">
          {tabs.map(({ typeCode, label, count }) => (
            <FilterChip
              key={typeCode}
              id={typeCode ?? ''}
              label={label}
              count={count}
              active={typeCode === active}
              onSelect={() => onSelect(typeCode)}
            />
          ))}
        </div>
      </div>
      {overflows && (
        <Button
          variant="quiet"
          size="icon-sm"
          data-repeats
          aria-label="Scroll right"
          onClick={() => scroll(SCROLL_STEP)}
        >
          <ChevronRight />
        </Button>
      )}
    </div>
  )
}
