import { localDayText, parseLocalDate } from '@common/local-day.ts'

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
  const born = new Date(today.getFullYear() - age, today.getMonth(), today.getDate())
  // 29 February becomes 1 March in other years, and the person a year younger
  if (born.getMonth() !== today.getMonth()) born.setDate(0)
  return localDayText(born)
}
