/*
 * Compares, offers and labels ranges of days for a filter, where a missing end leaves that side
 * open.
 */
import { addDays } from '@/features/queue'

/** Days as local midnights in epoch milliseconds, both included. Empty means no filter. */
export interface DayRange {
  from?: number | undefined
  to?: number | undefined
}

export const isSameRange = (a: DayRange, b: DayRange) => a.from === b.from && a.to === b.to

/**
 * An end that is missing equals one set to undefined, so both count as no filter.
 */
export const isRangeSet = (range: DayRange) => !isSameRange(range, {})

/**
 * Both ends are included, so seven days start six days before today.
 */
export const rangePresets = (today: number) => [
  { key: 'today', label: 'Today', range: { from: today, to: today } },
  { key: 'yesterday', label: 'Yesterday', range: { from: addDays(today, -1), to: addDays(today, -1) } },
  { key: 'last_7_days', label: 'Last 7 days', range: { from: addDays(today, -6), to: today } },
]

function dayText(day: number): string {
  const isThisYear = new Date(day).getFullYear() === new Date().getFullYear()
  // With undefined, the year is left out of the text.
  const year = isThisYear ? undefined : 'numeric'
  return new Date(day).toLocaleDateString('en-GB', { day: 'numeric', month: 'short', year })
}

export function rangeLabel({ from, to }: DayRange): string {
  if (from && to) return from === to ? dayText(from) : `${dayText(from)} – ${dayText(to)}`
  return from ? `From ${dayText(from)}` : to ? `Until ${dayText(to)}` : ''
}
