/*
 * Checks how stored numbers are split for the form and formatted for display, and how the country
 * search ranks its matches, all against the real number metadata.
 */
import { expect, it } from 'vitest'
import { searchCountries } from './countries'
import { formatPhone, splitPhone, toInternational } from './phone-number'

// The hard rows have digits that may or may not be a dial code: 9112345678 would be too short for
// India without its 91, so it stays whole.
it.each([
  [undefined, undefined, 'in', ''],
  ['98765 43210', undefined, 'in', '9876543210'],
  ['2025550123', '1', 'us', '2025550123'],
  ['+442079460123', '+91', 'gb', '2079460123'],
  ['442079460123', '+44', 'gb', '2079460123'],
  ['919876543210', undefined, 'in', '9876543210'],
  ['9112345678', undefined, 'in', '9112345678'],
  ['4915123456789', '+49', 'de', '15123456789'],
  ['628123456789', '+62', 'id', '8123456789'],
  ['4941123456', '+49', 'de', '4941123456'],
  ['5550123', '+1876', 'jm', '5550123'],
])('splits %s with dial code %s into country and digits', (mobile, ccd, country, digits) => {
  expect(splitPhone(mobile, ccd)).toEqual({ country, digits })
})

it('keeps the dial code of a country that the picker does not list', () => {
  // The picker has no entry for these islands, so the split falls back to the main country of +61.
  // The country changes, but the rebuilt number must not.
  const cocosIslands = '+61891621234'
  expect(searchCountries('cocos')).toEqual([])
  expect(toInternational(splitPhone(cocosIslands))).toBe(cocosIslands)
})

it.each([
  ['9876543210', '91', '+91 9876543210'],
  ['+442079460123', '+91', '+44 2079460123'],
  ['1', '+999', '+999 1'],
  ['98765 43210', undefined, '98765 43210'],
  [undefined, '+91', ''],
])('formats %s with dial code %s', (mobile, ccd, text) => {
  expect(formatPhone(mobile, ccd)).toBe(text)
})

it('finds countries by part of their name or dial code', () => {
  expect(searchCountries(' +97').map(({ name }) => name)).toContain('Nepal')
  expect(searchCountries('ZEAL').map(({ name }) => name)).toEqual(['New Zealand'])
  // "ger" also occurs inside "Algeria", but a name that starts with the text, or an equal dial
  // code, ranks first. An empty text matches everything and keeps the picker's order.
  expect(['', '+1', '65', 'ger'].map((text) => searchCountries(text)[0]?.name)).toEqual([
    'India',
    'Canada',
    'Singapore',
    'Germany',
  ])
})
