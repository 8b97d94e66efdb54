import { isValidPhoneNumber, parsePhoneNumberFromString } from 'libphonenumber-js'
import { countryByIso2, DEFAULT_COUNTRY, PICKER_COUNTRIES } from './countries'

/** A phone number as a form holds it. */
export interface PhoneValue {
  /** The `iso2` of one of `PICKER_COUNTRIES`. */
  country: string
  /** The national number. */
  digits: string
}

export const digitsOf = (text: string) => text.replace(/\D/g, '')

/** "+", the dial code and the digits. */
export const toInternational = ({ country, digits }: PhoneValue) =>
  `+${countryByIso2(country).dialCode}${digits}`

export const isValidPhone = (phone: PhoneValue) => isValidPhoneNumber(toInternational(phone))

const withPlus = (ccd = '') => (!ccd || ccd.startsWith('+') ? ccd : `+${ccd}`)

function parseStored(mobile: string, ccd: string | undefined) {
  const full = mobile.startsWith('+') ? mobile : withPlus(ccd) + mobile
  return full.startsWith('+') ? parsePhoneNumberFromString(full) : undefined
}

/** A stored number, for a form. One without a dial code counts as Indian. */
export function splitPhone(mobile = '', ccd?: string): PhoneValue {
  const parsed = mobile ? parseStored(mobile, ccd) : undefined
  if (!parsed) return { country: DEFAULT_COUNTRY, digits: digitsOf(mobile) }
  const country =
    PICKER_COUNTRIES.find(({ iso2 }) => iso2 === parsed.country?.toLowerCase()) ??
    PICKER_COUNTRIES.find(({ dialCode }) => dialCode === parsed.countryCallingCode)
  return { country: country?.iso2 ?? DEFAULT_COUNTRY, digits: parsed.nationalNumber }
}

/** A stored number, for display: "+91 9876543210". */
export function formatPhone(mobile: string | undefined, ccd?: string): string {
  if (!mobile) return ''
  const parsed = parseStored(mobile, ccd)
  if (parsed) return `+${parsed.countryCallingCode} ${parsed.nationalNumber}`
  return ccd && !mobile.startsWith('+') ? `${withPlus(ccd)} ${mobile}` : mobile
}

/** Free text as a dial code and a national number; India is assumed where it names no country. */
export function parsePhone(text: string): { ccd: string; mobile: string } | null {
  const parsed = parsePhoneNumberFromString(text, 'IN')
  return parsed ? { ccd: `+${parsed.countryCallingCode}`, mobile: parsed.nationalNumber } : null
}
