/*
 * Counts the rows that the calendar renders for a short and a long month.
 */
import { render, screen } from '@testing-library/react'
import { expect, it } from 'vitest'
import { DatePickerCalendar } from './date-picker-calendar'

it('is as high in every month, so that its buttons stay under the pointer', () => {
  // Months count from 0. Unmounting keeps the rows of one calendar out of the next count.
  const weeksOf = (month: number) => {
    const { unmount } = render(<DatePickerCalendar month={new Date(2026, month)} />)
    const rows = screen.getAllByRole('row').length
    unmount()
    return rows
  }
  // February has four weeks, and May six
  expect(weeksOf(1)).toBe(weeksOf(4))
})
