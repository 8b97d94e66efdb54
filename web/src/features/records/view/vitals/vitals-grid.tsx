/*
 * Lays the vitals out as a table in its own scroll area, where a virtualizer decides which rows
 * exist in the DOM. The range it yields also goes to `trends.follow`, so scrolling steers both
 * drawing and fetching. Heights begin as an estimate and are corrected by measuring, since long
 * names wrap. Header and rows line up because both take their columns from the `--columns`
 * variable set on the table.
 */
import { measureElement, observeElementRect, useVirtualizer } from '@tanstack/react-virtual'
import { useEffect, useRef } from 'react'
import { cn } from '@/core/ui'
import { Typography, type SmartTableRow } from '../../kit'
import { RECENT_COUNT } from './vital-trends'
import { VitalsSummaryRow, type SharedRowProps } from './vitals-summary-row'

interface VitalsGridProps extends SharedRowProps {
  rows: readonly SmartTableRow[]
  /** The keys of the ticked rows. */
  selected: ReadonlySet<string>
}

/**
 * In pixels, equal to the row's `min-h-13` at Tailwind's default spacing (13 × 4).
 */
const ROW_HEIGHT = 52
/**
 * Extra rows on either side, which are followed too: with 20 to 30 in view, 12 to 38 are rendered
 * and get their trends.
 */
const OVERSCAN = 8

/** A narrow pane drops the recent readings, which stay one click away in the vital's history. */
const COLUMNS = {
  plain: '[--columns:minmax(140px,3fr)_minmax(68px,2fr)_36px]',
  withTrends: '@md/vitals:[--columns:minmax(140px,2fr)_repeat(4,minmax(68px,1fr))_36px]',
}

/** Renders only the rows in view, and fetches only their trends. */
export function VitalsGrid({ rows, selected, ...shared }: VitalsGridProps) {
  // `shared` is spread into each row, so the memoized row compares its members and not this new
  // object.
  const { trends, hasTrends } = shared
  const scroller = useRef<HTMLDivElement>(null)
  // oxlint-disable-next-line react/incompatible-library -- only matters to the React Compiler, which is not used
  const virtualizer = useVirtualizer<HTMLDivElement, HTMLDivElement>({
    count: rows.length,
    // A function, because the ref is still null during the first render.
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: OVERSCAN,
    initialRect: { width: 0, height: ROW_HEIGHT },
    // Behind another tab everything measures 0, which would render all rows at once.
    observeElementRect: (instance, report) =>
      observeElementRect(instance, (rect) => rect.width + rect.height > 0 && report(rect)),
    // A hidden row measures 0. `||` then keeps its last known size, or the estimate, so that the
    // total height doesn't collapse.
    measureElement: (row, entry, instance) =>
      measureElement(row, entry, instance) ||
      (instance.measurementsCache[instance.indexFromElement(row)]?.size ?? ROW_HEIGHT),
  })
  const items = virtualizer.getVirtualItems()
  // Without items this is 0 and -1, which makes the slice below empty.
  const [first, last] = [items[0]?.index ?? 0, items.at(-1)?.index ?? -1]
  // A moved range also retries failed rows in view, while waiting and loaded ones are skipped.
  useEffect(() => trends.follow(rows.slice(first, last + 1)), [trends, rows, first, last])

  // The row count includes the header and the rows that aren't in the DOM.
  return (
    <div ref={scroller} className="@container/vitals min-h-0 flex-1 overflow-auto">
      <div
        role="table"
        aria-label="Vitals"
        aria-rowcount={rows.length + 1}
        className={cn(COLUMNS.plain, hasTrends && COLUMNS.withTrends)}
      >
        <div role="row" className="sticky top-0 z-2 grid grid-cols-(--columns) border-y bg-sunken *:py-1.5">
          <Typography variant="eyebrow" role="columnheader" className="sticky left-0 bg-inherit pl-11">
            VITAL NAME
          </Typography>
          <Typography variant="eyebrow" role="columnheader">
            READING
          </Typography>
          {hasTrends && (
            <Typography
              variant="eyebrow"
              role="columnheader"
              aria-colspan={RECENT_COUNT}
              className="col-span-3 @max-md/vitals:hidden"
            >
              LAST 3 READINGS
            </Typography>
          )}
        </div>
        <div role="rowgroup" className="relative" style={{ height: virtualizer.getTotalSize() }}>
          {items.map(({ index, start }) => {
            // The indexes stay below `count`, which is this array's length.
            const row = rows[index]!
            return (
              <div
                key={row.key}
                ref={virtualizer.measureElement}
                data-index={index}
                className="absolute w-full"
                style={{ top: start }}
              >
                <VitalsSummaryRow row={row} selected={selected.has(row.key)} {...shared} />
              </div>
            )
          })}
        </div>
      </div>
    </div>
  )
}
