/*
 * Checks the relative, formatted and day texts against a clock frozen at `now`. Most cases use the
 * computer's own time zone; the last two stub `TZ` and undo it at their end.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { dayLabel, formatDateTime, formatRelativeTime } from './time-texts'

/**
 * Months count from 0, so this is 21 December 2026, 3:05 PM local time.
 */
const now = new Date(2026, 11, 21, 15, 5)
const second = 1
const minute = 60 * second
const hour = 60 * minute
const day = 24 * hour
const secondsAgo = (seconds: number) => now.getTime() / 1000 - seconds

beforeEach(() => void vi.useFakeTimers({ now }))
afterEach(() => void vi.useRealTimers())

// The cases sit at the edges between units. 29 days is still no full month of 30, so it reads as 4
// weeks; 362 days is 12 such months but not yet a year of 365. A time in the future reads "Just
// now".
test.each([
  [-hour, 'Just now'],
  [59 * second, 'Just now'],
  [60 * second, '1m ago'],
  [day - minute, '23h ago'],
  [6 * day, '6d ago'],
  [7 * day, '1w ago'],
  [29 * day, '4w ago'],
  [35 * day, '1mo ago'],
  [362 * day, '12mo ago'],
  [400 * day, '1y ago'],
])('%i seconds ago reads "%s"', (seconds, text) => {
  expect(formatRelativeTime(secondsAgo(seconds))).toBe(text)
})

test('formats epoch seconds, a numeric string and a date string alike', () => {
  const expected = { date: '21 Dec 26', time: '3:05 PM', relativeTime: 'Just now' }
  expect(formatDateTime(secondsAgo(0))).toEqual(expected)
  expect(formatDateTime(String(secondsAgo(0)))).toEqual(expected)
  expect(formatDateTime(now.toISOString())).toEqual(expected)
})

test('returns empty strings for an invalid time', () => {
  expect(formatDateTime('soon')).toEqual({ date: '', time: '', relativeTime: '' })
})

test('labels today and yesterday', () => {
  expect(['21 Dec 26', '20 Dec 26', '19 Dec 26'].map(dayLabel)).toEqual(['Today', 'Yesterday', null])
})

test('labels yesterday in the first hour after a day of 23 hours', () => {
  // Set before the date below is built, since its parts are read in the current zone. At 00:30 on
  // 9 March, 24 hours earlier is 23:30 on 7 March, which would miss the 8th.
  vi.stubEnv('TZ', 'America/New_York')
  vi.setSystemTime(new Date(2026, 2, 9, 0, 30))
  expect(dayLabel('8 Mar 26')).toBe('Yesterday')
  vi.unstubAllEnvs()
})

// Both calls format the same instant, so the second fails if a formatter made for the first zone
// is reused.
test('follows the computer into another time zone', () => {
  const formatIn = (zone: string) => {
    vi.stubEnv('TZ', zone)
    return formatDateTime('2026-12-28T04:00:00Z')
  }
  expect(formatIn('America/Los_Angeles')).toMatchObject({ date: '27 Dec 26', time: '8:00 PM' })
  expect(formatIn('Asia/Kolkata')).toMatchObject({ date: '28 Dec 26', time: '9:30 AM' })
  vi.unstubAllEnvs()
})
