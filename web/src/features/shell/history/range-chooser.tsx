/*
 * Offers preset ranges beside a calendar for choosing a custom one. A preset is reported at once
 * under its own key, while calendar clicks only change the local draft until Apply reports it.
 * Clear reports an empty range, so the parent sees one callback for all three and owns the range
 * in force.
 */
import { useState } from 'react'
import type { DateRange } from 'react-day-picker'
import { startOfDay } from '@common/local-day.ts'
import { Button, DatePickerCalendar } from '@/core/ui'
import { useToday } from '@/features/queue'
import { ToolChoice } from '../controls/tool-popover'
import { isRangeSet, isSameRange, rangePresets, type DayRange } from './date-range'

export function RangeChooser({
  current,
  onApply,
}: {
  current: DayRange
  onApply: (range: DayRange, source: string) => void
}) {
  const today = useToday()
  // The initialiser runs on mount only, so a later change of the current range doesn't reach the
  // draft. A range without an end is drafted as a single day, because its end falls back to its
  // start.
  const [pending, setPending] = useState<DateRange | undefined>(() =>
    current.from ? { from: new Date(current.from), to: new Date(current.to ?? current.from) } : undefined,
  )
  // One click on a day is enough to apply. With no end picked, both bounds become the start of
  // that same day.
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
              from &&
              onApply(
                { from: startOfDay(from).getTime(), to: startOfDay(pending.to ?? from).getTime() },
                'custom',
              )
            }
          >
            Apply
          </Button>
        </div>
      </div>
    </div>
  )
}
