/*
 * Lets the doctor narrow the session list by date, from a popover in the toolbar or a chip that
 * names the range and clears it. Both log the request first and then hand the new range to the
 * parent, which holds it. The popover also closes itself after each choice.
 */
import { CalendarRange, X } from 'lucide-react'
import { telemetry } from '@/core/telemetry'
import { Badge, onDemand } from '@/core/ui'
import { ToolPopover } from '../controls/tool-popover'
import { isRangeSet, rangeLabel, type DayRange } from './date-range'

/**
 * The chooser is imported dynamically, so that its calendar is fetched apart from this module. A
 * static import of it here would undo that.
 */
const RangeChooser = onDemand(async () => (await import('./range-chooser')).RangeChooser)

interface DateFilterProps {
  dateRange: DayRange
  onDateRangeChange: (range: DayRange) => void
}

function logRequest(source: string, { from, to }: DayRange): void {
  // The Swedish locale writes a local date as year-month-day. Converting to UTC instead could name
  // the wrong day: local midnight on 5 March at UTC+1 is still 4 March in UTC. A missing bound is
  // logged as null.
  const isoDay = (day?: number) => (day ? new Date(day).toLocaleDateString('sv-SE') : null)
  const properties = { source, from: isoDay(from), to: isoDay(to) }
  telemetry.log({ name: 'session_date_filter_requested', properties })
}

export function SessionDateFilter({ dateRange, onDateRangeChange }: DateFilterProps) {
  return (
    <ToolPopover label="Filter sessions by date" icon={<CalendarRange />} isActive={isRangeSet(dateRange)}>
      {(close) => (
        <RangeChooser
          current={dateRange}
          onApply={(range, source) => {
            logRequest(source, range)
            onDateRangeChange(range)
            close()
          }}
        />
      )}
    </ToolPopover>
  )
}

export function DateRangeChip({ dateRange, onDateRangeChange }: DateFilterProps) {
  const clear = () => {
    logRequest('chip_clear', {})
    onDateRangeChange({})
  }
  return (
    <Badge tone="primary" className="mx-3 h-6 shrink-0 self-start rounded-full pr-0.5 pl-2.5">
      {rangeLabel(dateRange)}
      <button
        type="button"
        aria-label="Clear date filter"
        onClick={clear}
        className="grid size-5 place-items-center rounded-full hover:bg-primary/15"
      >
        <X />
      </button>
    </Badge>
  )
}
