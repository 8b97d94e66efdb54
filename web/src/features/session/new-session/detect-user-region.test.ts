/*
 * Checks detectUserRegion with a mocked fetch and time zone: it takes the first usable answer,
 * copes with differently shaped bodies, and falls back to the time zone when each request fails.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { detectUserRegion } from './detect-user-region'

const request = vi.fn<typeof fetch>()
const json = (body: object, status = 200) => Response.json(body, { status })
/**
 * Replaces the whole formatter, so resolvedOptions is all that code under test can call on it.
 */
const timeZone = (name: string) =>
  vi.spyOn(Intl, 'DateTimeFormat').mockReturnValue({
    resolvedOptions: () => ({ timeZone: name }),
  } as Intl.DateTimeFormat)

beforeEach(() => {
  request.mockReset()
  vi.stubGlobal('fetch', request)
  vi.spyOn(console, 'error').mockReturnValue()
})
afterEach(() => {
  // Restoring mocks does not bring back the global fetch; the stub needs its own call.
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

test('uses the first service that responds', async () => {
  request.mockResolvedValueOnce(
    json({ country_code: 'in', country_name: 'India', region: 'Kerala', region_code: 'KL' }),
  )
  const india = { isIndia: true, country: 'India', countryCode: 'in', region: 'Kerala', regionCode: 'KL' }
  expect(await detectUserRegion()).toEqual(india)

  // The 429 is passed over although its body is valid JSON. The next body has only "SG", which
  // then serves as both name and code.
  request.mockResolvedValueOnce(json({}, 429)).mockResolvedValueOnce(json({ country: 'SG' }))
  expect(await detectUserRegion()).toEqual({ isIndia: false, country: 'SG', countryCode: 'SG' })
})

test.each([
  ['Indian/Maldives', { isIndia: true, country: 'India', countryCode: 'IN' }],
  ['Europe/Paris', { isIndia: false, country: 'Unknown', countryCode: 'Unknown' }],
])('without a service it falls back to the time zone %s', async (zone, region) => {
  request.mockRejectedValue(new TypeError('Failed to fetch'))
  timeZone(zone)
  expect(await detectUserRegion()).toEqual(region)
})
