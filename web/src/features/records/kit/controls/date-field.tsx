/*
 * Lets a user pick a day from a month grid, either directly in Calendar or through DateField, a
 * field that opens the grid in a popover. Calendar works with Date objects at local midnight,
 * while DateField takes and reports text and converts at its edges. The chosen value belongs to
 * the caller; only the shown month and the open state are kept here.
 */
import { CalendarDays } from 'lucide-react'
import { memo, useState } from 'react'
import { startOfDay } from '@common/local-day.ts'
import { Button, DatePickerCalendar, Popover, PopoverContent } from '@/core/ui'
import { formatRecordDate, parseDateText, toDateText } from '../model/dates'
import { FieldButton } from './floating-list'

interface CalendarProps {
  value?: Date
  /** The first and the last day that can be chosen. */
  min?: Date
  max?: Date
  /** Receives the day at local midnight. */
  onSelect: (day: Date) => void
  /**
   * Without it the Clear button is left out.
   */
  onClear?: () => void
}

const labels = { labelPrevious: () => 'Previous month', labelNext: () => 'Next month' }
/**
 * getDay counts from Sunday as 0, so a Tuesday gives index 2 and "T".
 */
const formatters = { formatWeekdayName: (day: Date) => 'SMTWTFS'[day.getDay()]! }

export const Calendar = memo(function Calendar({ value, min, max, onSelect, onClear }: CalendarProps) {
  // Read once on mount, so it stays the same day for as long as this calendar is mounted.
  const [today] = useState(() => startOfDay(new Date()))
  // The value only sets the first month shown; a later change of it does not move the grid.
  const [month, setMonth] = useState(value ?? today)
  function chooseToday() {
    setMonth(today)
    onSelect(today)
  }
  // The limits exclude the days strictly before and after them, so the limits themselves can be
  // chosen. A missing one adds no rule.
  return (
    <div className="w-fit">
      <DatePickerCalendar
        mode="single"
        required
        fixedWeeks
        selected={value}
        onSelect={(day) => onSelect(startOfDay(day))}
        month={month}
        onMonthChange={setMonth}
        today={today}
        disabled={[...(min ? [{ before: min }] : []), ...(max ? [{ after: max }] : [])]}
        labels={labels}
        formatters={formatters}
      />
      <div className="mt-2 flex border-t pt-2">
        {onClear && (
          <Button variant="quiet" size="sm" onClick={onClear}>
            Clear
          </Button>
        )}
        <Button variant="quiet" size="sm" className="ml-auto" onClick={chooseToday}>
          Today
        </Button>
      </div>
    </div>
  )
})

/** Dates are "YYYY-MM-DD"; an empty value is no date. */
interface DateFieldProps {
  label: string
  value: string
  min?: string
  max?: string
  /**
   * Receives an empty string when the date is cleared.
   */
  onChange: (value: string) => void
}

/**
 * Text that gives no date becomes undefined: as a value it shows the placeholder, and as a limit
 * it leaves that side open.
 */
function toDate(text = ''): Date | undefined {
  const time = parseDateText(text)
  return time === null ? undefined : new Date(time)
}

export const DateField = memo(function DateField({ label, value, min, max, onChange }: DateFieldProps) {
  const [open, setOpen] = useState(false)
  const date = toDate(value)
  // Both a chosen day and Clear end here, so either one closes the popover.
  function choose(text: string) {
    onChange(text)
    setOpen(false)
  }
  // Escape still closes the popover, but stopping the event keeps it from also reaching a dialog
  // around the field.
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <FieldButton
        aria-label={label}
        aria-haspopup="dialog"
        text={date && formatRecordDate(date.getTime())}
        placeholder="Select date"
        trailing={<CalendarDays aria-hidden />}
      />
      <PopoverContent
        data-mr-portal
        align="start"
        aria-label={`${label} date`}
        onEscapeKeyDown={(event) => event.stopPropagation()}
      >
        <Calendar
          value={date}
          min={toDate(min)}
          max={toDate(max)}
          onSelect={(day) => choose(toDateText(day.getTime()))}
          onClear={() => choose('')}
        />
      </PopoverContent>
    </Popover>
  )
})
