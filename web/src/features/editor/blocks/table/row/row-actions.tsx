/*
 * Shows the buttons of a table row: the trend popover if there are readings, and the delete button
 * if the row is editable. The popover keeps its own open state and closes when something outside
 * its list scrolls or the window is resized.
 */
import { ChartNoAxesCombined, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { Popover, PopoverContent, PopoverTrigger } from '@/core/ui'
import { cellText, recordOrEmpty } from '@/features/note/blocks'

interface RowActionsProps {
  editable: boolean
  alwaysShowDelete: boolean
  trend: readonly unknown[]
  onDelete: () => void
}

/**
 * `alwaysShowDelete` only changes the value of `data-row-delete`. The button is rendered either
 * way, and showing it on hover is left to the styles.
 */
export function RowActions({ editable, alwaysShowDelete, trend, onDelete }: RowActionsProps) {
  return (
    <div data-row-actions="" className="scribe-table-actions">
      {trend.length > 0 && <TrendPopover trend={trend} />}
      {editable && (
        <button
          type="button"
          title="Delete row"
          data-row-delete={alwaysShowDelete ? 'always' : 'on-hover'}
          className="block-remove"
          onClick={onDelete}
        >
          <X />
        </button>
      )}
    </div>
  )
}

/** Opening one closes another row's, as any press or focus outside a popover does. */
function TrendPopover({ trend }: { trend: readonly unknown[] }) {
  const [open, setOpen] = useState(false)
  const listRef = useRef<HTMLUListElement>(null)
  // The window listeners exist only while the popover is open. The cleanup runs when it closes and
  // when the row is unmounted.
  useEffect(() => {
    if (!open) return
    // Scrolling the list of readings has the list itself as its target and must not close the
    // popover. A resize has the window as its target, so it closes.
    const close = ({ target }: Event) => target !== listRef.current && setOpen(false)
    // Scroll events of inner elements don't bubble to the window, so they are caught in the
    // capture phase. The removal has to pass the same `true`, or the listener would stay.
    window.addEventListener('scroll', close, true)
    window.addEventListener('resize', close)
    return () => {
      window.removeEventListener('scroll', close, true)
      window.removeEventListener('resize', close)
    }
  }, [open])

  // Readings arrive untyped, so each is read as a record and its fields as text. The value 138
  // with the unit "g/L" shows as "138 g/L", and a blank unit leaves no trailing space.
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger
        title="Trend"
        className="grid size-5 place-items-center rounded-sm text-primary hover:bg-hover"
      >
        <ChartNoAxesCombined className="size-3.5" />
      </PopoverTrigger>
      <PopoverContent data-editor-popup align="end" aria-label="Trend" className="w-56 p-0">
        <div className="flex items-center gap-1.5 border-b px-3 py-2 text-xs font-medium">
          <ChartNoAxesCombined className="size-3.5 text-primary" />
          Trend
        </div>
        <ul ref={listRef} className="max-h-48 overflow-y-auto overscroll-contain px-3 py-1.5">
          {trend.map(recordOrEmpty).map(({ value, unit, date }, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- readings have no id
            <li key={index} className="flex items-baseline justify-between gap-3 py-0.5 tabular-nums">
              {[value, unit].map(cellText).filter(Boolean).join(' ')}
              <span className="shrink-0 text-xs text-ink-soft">{cellText(date)}</span>
            </li>
          ))}
        </ul>
      </PopoverContent>
    </Popover>
  )
}
