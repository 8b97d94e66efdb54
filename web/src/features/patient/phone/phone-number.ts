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

/** The number to send to: it drops the trunk prefix of "098…", which validation accepts. */
export const toE164 = (phone: PhoneValue): string =>
  parsePhoneNumberFromString(toInternational(phone))?.number ?? toInternational(phone)

/**
 * The national number to store, without a trunk prefix or a dial code that was typed too. A zero that is part of the
 * number, as in Italy, stays.
 */
export function nationalDigits(phone: PhoneValue): string {
  const { country, digits } = phone
  const { dialCode } = countryByIso2(country)
  if (hasOwnDialCode(digits, dialCode)) return digits.slice(dialCode.length)
  const international = digits.startsWith('0') ? splitInternational(toInternational(phone)) : null
  const hasSameCode = international && countryByIso2(international.country).dialCode === dialCode
  return hasSameCode ? international.digits : digits
}

export const isValidPhone = (phone: PhoneValue) => isValidPhoneNumber(toInternational(phone))

const withPlus = (ccd = '') => (!ccd || ccd.startsWith('+') ? ccd : `+${ccd}`)

/** Whether a stored number begins with its dial code, although without "+". */
export function hasOwnDialCode(mobile: string, ccd: string | undefined): boolean {
  const [digits, dialCode] = [digitsOf(mobile), digitsOf(ccd ?? '') || '91']
  const isValid = (number: string) => isValidPhoneNumber(`+${number}`)
  if (!digits.startsWith(dialCode) || !isValid(digits)) return false
  // Germany and Indonesia have no fixed length, so that the dial code could be part of a number, but not of one this long
  return digits.length >= 12 || !isValid(dialCode + digits)
}

function withDialCode(mobile: string, ccd: string | undefined): string {
  if (mobile.startsWith('+')) return mobile
  return hasOwnDialCode(mobile, ccd) ? `+${mobile}` : withPlus(ccd) + mobile
}

/** Null unless the text starts with "+" and names a country. */
export function splitInternational(text: string): PhoneValue | null {
  const parsed = parsePhoneNumberFromString(text)
  if (!parsed) return null
  // Some of the picker's dial codes include an area code, such as Jamaica's 1876.
  const matching = PICKER_COUNTRIES.filter(({ dialCode }) => parsed.number.startsWith(`+${dialCode}`))
  const country =
    matching.find(({ iso2 }) => iso2 === parsed.country?.toLowerCase()) ??
    matching.find(({ dialCode, priority }) => dialCode === parsed.countryCallingCode && !priority)
  return country ? { country: country.iso2, digits: parsed.number.slice(country.dialCode.length + 1) } : null
}

/** A stored number, for a form. One without a dial code counts as Indian. */
export function splitPhone(mobile = '', ccd?: string): PhoneValue {
  return (
    splitInternational(withDialCode(mobile, ccd)) ?? { country: DEFAULT_COUNTRY, digits: digitsOf(mobile) }
  )
}

/** A stored number, for display: "+91 9876543210". */
export function formatPhone(mobile: string | undefined, ccd?: string): string {
  if (!mobile) return ''
  const parsed = parsePhoneNumberFromString(withDialCode(mobile, ccd))
  if (parsed) return `+${parsed.countryCallingCode} ${parsed.nationalNumber}`
  return ccd && !mobile.startsWith('+') ? `${withPlus(ccd)} ${mobile}` : mobile
}

/** Parses free text into a dial code and a national number. Defaults to India. */
export function parsePhone(text: string): { ccd: string; mobile: string } | null {
  const parsed = parsePhoneNumberFromString(text, 'IN')
  return parsed ? { ccd: `+${parsed.countryCallingCode}`, mobile: parsed.nationalNumber } : null
}
