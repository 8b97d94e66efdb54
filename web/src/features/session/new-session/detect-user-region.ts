/*
 * Tries three sources in a fixed order: two HTTP geolocation services, then the browser's own time
 * zone. A source returns null when it has no answer, and one that throws is logged and passed over
 * in the same way. The first region found ends the search, and if there is none, the caller gets a
 * fixed 'Unknown' region.
 */
import { settings } from '@/core/settings'
import type { UserRegion } from '@/core/store'

/**
 * Applies to each request separately, so two silent services can delay the time zone check by
 * about 20 seconds.
 */
const TIMEOUT_MS = 10_000
const indianZones = ['Asia/Kolkata', 'Asia/Calcutta', 'Indian/']

/** Uses the page's own `fetch`: the geolocation services must not learn who is asking. */
async function ask(url: string): Promise<Record<string, string> | null> {
  const response = await fetch(url, {
    headers: { Accept: 'application/json' },
    credentials: 'omit',
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  return response.ok ? ((await response.json()) as Record<string, string>) : null
}

async function fromPrimaryService(): Promise<UserRegion | null> {
  const place = await ask(`${settings.geolocation.primary}/json/`)
  if (!place?.country_code) return null
  // An empty region or region_code leaves its key out of the result, while a missing country name
  // becomes an empty string.
  const { country_code: countryCode, country_name: country = '', region, region_code: regionCode } = place
  return {
    isIndia: countryCode.toUpperCase() === 'IN',
    country,
    countryCode,
    ...(region && { region }),
    ...(regionCode && { regionCode }),
  }
}

async function fromFallbackService(): Promise<UserRegion | null> {
  const country = (await ask(`${settings.geolocation.fallback}/`))?.country
  return country ? { isIndia: country === 'IN', country, countryCode: country } : null
}

/**
 * Can only confirm India: with 'Europe/Paris' it returns null, and the caller falls through to
 * 'Unknown'.
 */
async function fromTimeZone(): Promise<UserRegion | null> {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions()
  const isIndia = indianZones.some((zone) => timeZone.includes(zone))
  return isIndia ? { isIndia, country: 'India', countryCode: 'IN' } : null
}

const sources = [
  { find: fromPrimaryService, failure: 'Primary geolocation API failed:' },
  { find: fromFallbackService, failure: 'Fallback geolocation API failed:' },
  { find: fromTimeZone, failure: 'Timezone detection failed:' },
]

/** A best guess at the doctor's region. Never rejects. */
export async function detectUserRegion(): Promise<UserRegion> {
  for (const { find, failure } of sources) {
    try {
      const region = await find()
      if (region) return region
    } catch (error) {
      console.error(failure, error)
    }
  }
  return { isIndia: false, country: 'Unknown', countryCode: 'Unknown' }
}
