import { CalendarRange, X } from 'lucide-react'
import { useState } from 'react'
import type { DateRange } from 'react-day-picker'
import { telemetry } from '@/core/telemetry'
import { Badge, Button, DatePickerCalendar } from '@/core/ui'
import { startOfDay, useToday } from '@/features/queue'
import { ToolChoice, ToolPopover } from '../controls/tool-popover'
import { isRangeSet, isSameRange, rangeLabel, rangePresets, type DayRange } from './date-range'

interface DateFilterProps {
  dateRange: DayRange
  onDateRangeChange: (range: DayRange) => void
}

function logRequest(source: string, { from, to }: DayRange): void {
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

function RangeChooser({
  current,
  onApply,
}: {
  current: DayRange
  onApply: (range: DayRange, source: string) => void
}) {
  const today = useToday()
  const [pending, setPending] = useState<DateRange | undefined>(() =>
    current.from ? { from: new Date(current.from), to: new Date(current.to ?? current.from) } : undefined,
  )
  const from = pending?.from
  return (
    <div className="flex">
      <div className="w-32 border-r pr-1">
        {rangePresets(today).map(({ key, label, range }) => (
          <ToolChoice key={key} isChosen={isSameRange(range, current)} onClick={() => onApply(range, key)}>
            {label}
          </ToolChoice>
        ))}
      </div>
      <div className="p-2 pl-3">
        <p className="text-xs font-medium text-ink-soft">Custom range</p>
        <DatePickerCalendar
          mode="range"
          selected={pending}
          onSelect={setPending}
          defaultMonth={from}
          disabled={{ after: new Date(today) }}
        />
        <div className="mt-2 flex justify-end gap-2">
          <Button
            variant="quiet"
            size="sm"
            disabled={!isRangeSet(current)}
            onClick={() => onApply({}, 'clear')}
          >
            Clear
          </Button>
          <Button
            size="sm"
            disabled={!from}
            onClick={() =>
              from && onApply({ from: startOfDay(from), to: startOfDay(pending.to ?? from) }, 'custom')
            }
          >
            Apply
          </Button>
        </div>
      </div>
    </div>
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
