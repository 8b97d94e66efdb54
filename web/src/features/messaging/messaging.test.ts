/*
 * Pins down the small rules behind a WhatsApp message: how a number gets its country code, what
 * the caption leaves out, how a visit date reads, and when a stored count no longer applies.
 */
import { expect, it } from 'vitest'
import { buildPrescriptionCaption, formatVisitDate } from './caption'
import { getWhatsAppDailyCount } from './daily-counter'
import { withCountryCode } from './patient-number'

// Length tells a country code from an equal start: twelve digits from 91 already have it, while
// the ten of 9100000001 still need it. The zero of 07700 is dropped, but that of the +225 number
// belongs to it and stays.
it.each([
  ['9175550123', '+1', '+19175550123'],
  ['07700 900123', '44', '+447700900123'],
  ['+65 6123 4567', '+91', '+6561234567'],
  ['919000000001', undefined, '+919000000001'],
  ['919000000001', '+91', '+919000000001'],
  ['442079460123', '+44', '+442079460123'],
  ['9100000001', '+91', '+919100000001'],
  ['9000000001', undefined, '9000000001'],
  [undefined, '+91', ''],
  ['9999999999', '+91', ''],
  ['0123456789', '+225', '+2250123456789'],
])('addresses %s with the dial code %s as "%s"', (mobile, ccd, number) => {
  expect(withCountryCode({ mobile, ccd })).toBe(number)
})

it('omits unknown details and stray blanks from the caption', () => {
  expect(buildPrescriptionCaption({ patientName: 'Ravi Sample ' })).toMatch(/^Hi \*Ravi Sample\*,/)
  expect(buildPrescriptionCaption({}).split('\n')).toEqual(['Hi,', '', expect.stringMatching(/^Your \*Pres/)])
})

// The first value is in seconds, not milliseconds. Text that is no date comes back unchanged.
it.each([
  [String(new Date(2026, 2, 5, 12).getTime() / 1000), '05 Mar 2026'],
  ['2026-03-05', '05 Mar 2026'],
  ['Day 5', 'Day 5'],
])('formats the visit date %s as %s', (value, text) => {
  expect(formatVisitDate(value)).toBe(text)
})

// A past day fails the date check, while the other two values throw and are caught.
it.each(['{"date":"2020-01-01","count":20}', 'null', 'not json'])(
  'counts 0 for the stored value %s',
  (value) => {
    localStorage.setItem('whatsapp_rx_daily_sends:default', value)
    expect(getWhatsAppDailyCount()).toBe(0)
  },
)
