/*
 * Checks ages, dates of birth, visit labels, initials and session patients at a fixed local time,
 * as results here depend on the clock and the time zone.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ageFromDob, dobFromAge, formatVisitLabel, patientInitials, toSessionPatient } from '.'

beforeEach(() => {
  // West of UTC, where a date read as UTC falls on the day before.
  vi.stubEnv('TZ', 'America/Los_Angeles')
  // Months count from 0, so today is 29 February 2028. Someone born on 1 March 1998 is a day short
  // of 30, and 30 years back lands on 28 February, because 1998 has no 29th.
  vi.useFakeTimers({ now: new Date(2028, 1, 29, 10) })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

it.each([
  ['1998-03-01', 29],
  ['1996-02-29', 32],
  ['2030-01-01', 0],
  ['1998-02-31', 0],
  ['Day 5', 0],
  [undefined, 0],
])('someone born on %s is %i', (dob, age) => {
  expect(ageFromDob(dob)).toBe(age)
})

it('counts the year only from the birthday on', () => {
  vi.setSystemTime(new Date(2028, 1, 28, 10))
  expect(['1996-02-28', '1996-02-29'].map(ageFromDob)).toEqual([32, 31])
})

it.each([
  [0, '2028-02-29'],
  [30, '1998-02-28'],
  [2.5, ''],
  [-1, ''],
])('the age %d gives the date of birth "%s"', (age, dob) => {
  expect(dobFromAge(age)).toBe(dob)
})

// Hours 0 and 12 must both read as 12. The numeric row is in seconds, and its -07:00 is the summer
// offset of the stubbed zone.
it.each([
  ['2026-03-05T00:07:00', 'Visit on 5 Mar 2026, 12:07 AM'],
  ['2026-09-15T12:30:00', 'Visit on 15 Sep 2026, 12:30 PM'],
  [Date.parse('2026-09-15T12:30:00-07:00') / 1000, 'Visit on 15 Sep 2026, 12:30 PM'],
  ['soon', 'Linked session'],
])('labels the visit at %s', (time, label) => {
  expect(formatVisitLabel(time)).toBe(label)
})

it('makes initials', () => {
  expect(['alpha  beta gamma', 'delta', 'x', '', ' '].map(patientInitials)).toEqual([
    'AB',
    'DE',
    'X',
    '–',
    '',
  ])
})

it("reads a session's patient whatever types the service used", () => {
  expect(toSessionPatient({ oid: '1', name: 'Ravi', age: '42', gender: 'M', mobile: 98 })).toEqual({
    oid: '1',
    username: 'Ravi',
    age: 42,
    biologicalSex: 'M',
    mobile: '98',
  })
  // Text that is no number becomes NaN, which falls back to 0.
  expect(toSessionPatient({ name: 'Ravi', age: 'unknown' })?.age).toBe(0)
  expect(toSessionPatient({ oid: '1' })).toBeNull()
})
