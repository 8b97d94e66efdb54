/** Phone numbers and their field. The number metadata and flags are large, so load this on demand. */
export { countryByIso2 } from './countries'
export { PhoneField, type PhoneFieldProps } from './phone-field'
export {
  formatPhone,
  hasOwnDialCode,
  isValidPhone,
  nationalDigits,
  parsePhone,
  splitPhone,
  toE164,
  toInternational,
  type PhoneValue,
} from './phone-number'
