/**
 * A patient's stored number, prefixed with its country code if known. The host reads ten bare digits as an
 * Indian number, so a foreign one without its code could reach a stranger.
 */
export function withCountryCode({ mobile = '', ccd }: { mobile?: string; ccd?: string }): string {
  const digits = mobile.replace(/\D/g, '')
  if (!digits) return ''
  const dialCode = ccd?.replace(/\D/g, '')
  const hasIndianPrefix = /^91\d{10}$/.test(digits) && (!dialCode || dialCode === '91')
  if (mobile.trim().startsWith('+') || hasIndianPrefix) return `+${digits}`
  return dialCode ? `+${dialCode}${digits.replace(/^0+/, '')}` : digits
}
