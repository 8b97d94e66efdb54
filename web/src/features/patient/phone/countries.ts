import { defaultCountries, parseCountry } from 'react-international-phone'

export interface Country {
  /** Two lower-case letters. */
  iso2: string
  name: string
  /** Digits, without "+". */
  dialCode: string
  /** Above 0 when the dial code mainly belongs to another country. */
  priority?: number | undefined
}

const all: Country[] = defaultCountries.map(parseCountry)

export const DEFAULT_COUNTRY = 'in'

/** India first, then all others. */
export const PICKER_COUNTRIES = [
  ...all.filter(({ iso2 }) => iso2 === DEFAULT_COUNTRY),
  ...all.filter(({ iso2 }) => iso2 !== DEFAULT_COUNTRY),
]

export const countryByIso2 = (code: string): Country =>
  PICKER_COUNTRIES.find(({ iso2 }) => iso2 === code) ?? PICKER_COUNTRIES[0]!

/** The first is what Enter takes: "+1" is not India, whose code only contains it. */
export function searchCountries(text: string): Country[] {
  const query = text.trim().toLowerCase().replace(/^\+/, '')
  const isMeant = ({ name, dialCode }: Country) => dialCode === query || name.toLowerCase().startsWith(query)
  return PICKER_COUNTRIES.filter(
    ({ name, dialCode }) => name.toLowerCase().includes(query) || dialCode.includes(query),
  ).sort((a, b) => Number(isMeant(b)) - Number(isMeant(a)))
}
