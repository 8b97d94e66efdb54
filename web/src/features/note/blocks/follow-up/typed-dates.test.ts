/*
 * Checks with tables of examples how typed dates and times are read and which follow-up dates are
 * offered. Dates are compared as ISO days, and an empty string stands for text that is no date.
 */
import { expect, it } from 'vitest'
import { followUpOptionsFor } from './date-options'
import { toIsoDate } from './dates'
import { combineDateAndTime, isoFromTypedDate, parseTypedDate } from './typed-dates'

/**
 * 31 January 2024, 15:00, as months count from 0. On this day "5 jan" is already past and moves to
 * 2025, and a month later has to be cut to 29 February.
 */
const today = new Date(2024, 0, 31, 15)

it.each([
  ['5/3/24', '2024-03-05'],
  ['05.03.2025', '2025-03-05'],
  ['Tue, 5 Mar 24', '2024-03-05'],
  ['5th March', '2024-03-05'],
  ['5 jan', '2025-01-05'],
  ['Sept. 5, 2026', '2026-09-05'],
  ['2024-02-29', '2024-02-29'],
  ...['31/2/24', '2023-02-29', '5/13/24', '5 ju', '5 days', 'Day 5', '2/7', '1/1/0024'].map((text) => [
    text,
    '',
  ]),
])('reads the typed date "%s" as "%s"', (text, iso) => {
  const date = parseTypedDate(text, today)
  expect(date ? toIsoDate(date) : '').toBe(iso)
})

it('keeps the time of day when another date is typed', () => {
  expect(isoFromTypedDate('2024-03-05T15:30:00', '9/3/24')).toBe('2024-03-09T15:30:00')
})

// "3:30 PM" equals the time already shown, so the ISO text comes back untouched with its 45
// seconds.
it.each([
  ['2024-03-05', '4 pm', '2024-03-05T16:00:00', ''],
  ['2024-03-05', '12:05 a.m.', '2024-03-05T00:05:00', ''],
  ['2024-03-05T15:30:45', '3:30 PM', '2024-03-05T15:30:45', ''],
  ['2024-03-05T15:30:00', '', '2024-03-05', ''],
  ['2024-03-05', '4', '2024-03-05', '4'],
  ['2024-03-05', '13 pm', '2024-03-05', '13 pm'],
  ['', '4 pm', '', '4 pm'],
])('combines "%s" and "%s"', (iso, time, date, unparsedTime) => {
  expect(combineDateAndTime(iso, time)).toEqual({ date, unparsedTime })
})

// Ten digits as a count lead to no valid date in any unit, so only the text is left.
it.each([
  ['', ['Tomorrow 2024-02-01', 'Day After Tomorrow 2024-02-02']],
  ['1', ['After 1 Day 2024-02-01', 'After 1 Week 2024-02-07', 'After 1 Month 2024-02-29', '1']],
  ['after 3 w', ['After 3 Weeks 2024-02-21', 'after 3 w']],
  ['to', ['Today 2024-01-31', 'Tomorrow 2024-02-01', 'to']],
  ['9000000001', ['9000000001']],
])('offers dates for "%s"', (text, expected) => {
  const options = followUpOptionsFor(text, today)
  expect(options.map((o) => ('text' in o ? o.text : `${o.label} ${toIsoDate(o.date)}`))).toEqual(expected)
})
