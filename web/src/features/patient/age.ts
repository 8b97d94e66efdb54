import { localDayText } from '@common/local-day.ts'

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

/** Whole years; 0 for a missing, invalid or future date. */
export function ageFromDob(dob: string | Date | null | undefined): number {
  const born = parseLocalDate(dob)
  if (!born) return 0
  const today = new Date()
  const isBeforeBirthday = (today.getMonth() - born.getMonth() || today.getDate() - born.getDate()) < 0
  return Math.max(0, today.getFullYear() - born.getFullYear() - Number(isBeforeBirthday))
}

/** The date of birth of someone who turns this age today; empty unless the age is a whole number from 0 up. */
export function dobFromAge(age: number): string {
  if (!Number.isInteger(age) || age < 0) return ''
  const today = new Date()
  return localDayText(new Date(today.getFullYear() - age, today.getMonth(), today.getDate()))
}
