/** The local date as "YYYY-MM-DD". `toISOString` would return the UTC date, which differs for part of each day. */
export function localDayText(date: Date): string {
  const pad = (value: number, length = 2) => String(value).padStart(length, '0')
  return `${pad(date.getFullYear(), 4)}-${pad(date.getMonth() + 1)}-${pad(date.getDate())}`
}

// Listed here because Intl's abbreviations differ between locales and browser versions.
export const SHORT_MONTHS = [
  'Jan',
  'Feb',
  'Mar',
  'Apr',
  'May',
  'Jun',
  'Jul',
  'Aug',
  'Sep',
  'Oct',
  'Nov',
  'Dec',
]
const LABEL_MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'June', 'July', 'Aug', 'Sept', 'Oct', 'Nov', 'Dec']

/** Such as "05 Sept 26". */
export function localDayLabel(date: Date): string {
  const [year = '', month, day] = localDayText(date).split('-')
  return `${day} ${LABEL_MONTHS[Number(month) - 1]} ${year.slice(-2)}`
}

export const startOfDay = (date = new Date()) => new Date(date.getFullYear(), date.getMonth(), date.getDate())
