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

/** Such as "05 Sep 2026". */
export const dayMonthYear = (date: Date) =>
  `${String(date.getDate()).padStart(2, '0')} ${SHORT_MONTHS[date.getMonth()]} ${date.getFullYear()}`

const LABEL_MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'June', 'July', 'Aug', 'Sept', 'Oct', 'Nov', 'Dec']

/** Such as "05 Sept 26". */
export function localDayLabel(date: Date): string {
  const [year = '', month, day] = localDayText(date).split('-')
  return `${day} ${LABEL_MONTHS[Number(month) - 1]} ${year.slice(-2)}`
}

const DAY_ONLY = /^(\d{4})-(\d{2})-(\d{2})$/

/** "YYYY-MM-DD" is that day in local time. Null for anything that is not a date. */
export function parseLocalDate(value: string | number | Date | null | undefined): Date | null {
  if (!value) return null
  if (typeof value === 'string') {
    const [year, month, day] = DAY_ONLY.exec(value)?.slice(1).map(Number) ?? []
    if (year !== undefined && month !== undefined) {
      const date = new Date(year, month - 1, day)
      return date.getMonth() === month - 1 ? date : null
    }
    // Require a year, or `new Date` would accept "Day 5".
    if (!/\d{4}/.test(value)) return null
  }
  const date = new Date(value)
  return Number.isNaN(date.getTime()) ? null : date
}

/** Reads a day as reports write it ("05 Sept 26", "5 September 2026") into "2026-09-05". Other text stays as it is. */
export function comparableDay(text: string): string {
  const [, day = '', month = '', year = ''] =
    /^\s*(\d{1,2})\s+([a-z]{3})[a-z]*[\s,]+((?:\d\d)?\d\d)\s*$/i.exec(text) ?? []
  const monthIndex = SHORT_MONTHS.findIndex((name) => name.toLowerCase() === month.toLowerCase())
  if (monthIndex < 0) return text.trim()
  return `20${year.slice(-2)}-${String(monthIndex + 1).padStart(2, '0')}-${day.padStart(2, '0')}`
}

export const startOfDay = (date = new Date()) => new Date(date.getFullYear(), date.getMonth(), date.getDate())
