import { parsePhoneNumberFromString } from 'libphonenumber-js'
import { hasOwnDialCode } from '@/features/patient/phone'

/**
 * A patient's stored number, prefixed with its country code if known. The host reads ten bare digits as an
 * Indian number, so a foreign one without its code could reach a stranger.
 */
export function withCountryCode({ mobile = '', ccd }: { mobile?: string; ccd?: string }): string {
  const digits = mobile.replace(/\D/g, '')
  // Ten equal digits, such as 9999999999, are entered for a patient without a phone
  if (!digits || /(\d)\1{9}$/.test(digits)) return ''
  const dialCode = ccd?.replace(/\D/g, '')
  if (mobile.trim().startsWith('+') || hasOwnDialCode(mobile, ccd)) return `+${digits}`
  if (!dialCode) return digits
  // A leading zero is only dialled at home in most countries, and part of the number in others
  const parsed = parsePhoneNumberFromString(`+${dialCode}${digits}`)
  return parsed?.isValid() ? parsed.number : `+${dialCode}${digits.replace(/^0+/, '')}`
}
