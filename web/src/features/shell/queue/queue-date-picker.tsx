/*
 * Offers three neighbouring days as buttons, with arrows that move the visible days by one. The
 * arrows change only the local shift; the chosen day belongs to the parent and changes through
 * onDateChange.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { useState } from 'react'
import { Button, dateFormat } from '@/core/ui'
import { addDays } from '@/features/queue'

interface QueueDatePickerProps {
  /** Days are local midnights in epoch milliseconds. */
  selectedDate: number
  onDateChange: (day: number) => void
}

const weekday = dateFormat('en-US', { weekday: 'short' })
const monthAndDay = dateFormat('en-US', { month: 'short', day: 'numeric' })

export function QueueDatePicker({ selectedDate, onDateChange }: QueueDatePickerProps) {
  // Days from selectedDate to the middle button, negative for earlier ones.
  const [shift, setShift] = useState(0)
  return (
    <div className="p-1">
      <p className="px-1 pb-2 text-xs font-medium text-ink-soft">View queue for</p>
      <div className="flex items-center gap-1">
        <Button
          data-repeats
          variant="quiet"
          size="icon-sm"
          aria-label="Earlier days"
          onClick={() => setShift(shift - 1)}
        >
          <ChevronLeft />
        </Button>
        {[-1, 0, 1].map((offset) => {
          // With the 10th selected and a shift of 2, the buttons show the 11th, 12th and 13th.
          // Each value must be an exact local midnight, because the chosen day is found with ===.
          // Adding 24 hours would miss it across a clock change.
          const day = addDays(selectedDate, shift + offset)
          return (
            <Button
              key={day}
              variant={day === selectedDate ? 'primary' : 'outline'}
              aria-pressed={day === selectedDate}
              onClick={() => onDateChange(day)}
              className="h-12 w-16 flex-col gap-0 px-0"
            >
              <span className="text-xs font-normal">{weekday(day)}</span> {monthAndDay(day)}
            </Button>
          )
        })}
        <Button
          data-repeats
          variant="quiet"
          size="icon-sm"
          aria-label="Later days"
          onClick={() => setShift(shift + 1)}
        >
          <ChevronRight />
        </Button>
      </div>
    </div>
  )
}
