import { SHORT_MONTHS, startOfDay } from '@common/local-day.ts'

const weekdays = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat']

const month = `(${SHORT_MONTHS.join('|')})[a-z]*\\.?`
/**
 * Matches only an unambiguous day, month and year. `new Date` accepts almost anything: it reads "Day 5" as 1
 * May 2001, and 05/03/2027 as a day in May.
 */
const wholeDate = new RegExp(
  `^\\d{4}[-/]\\d\\d?[-/]\\d|\\b\\d\\d?[ -]${month},?[ -](\\d\\d){1,2}\\b(?!:| ?[ap]m)|\\b${month} \\d\\d?,? \\d{4}\\b`,
  'i',
)

/** A date without a time is read in local time, not UTC. */
export function parseIsoDate(text: string): Date | undefined {
  const trimmed = text.trim()
  const day = /^(\d{4})-(\d\d)-(\d\d)$/.exec(trimmed)
  if (day) return new Date(Number(day[1]), Number(day[2]) - 1, Number(day[3]))
  if (!wholeDate.test(trimmed)) return undefined
  const date = new Date(trimmed)
  return Number.isNaN(date.getTime()) ? undefined : date
}

export function hasTimePart(text: string): boolean {
  return /T\d\d:\d\d/.test(text)
}

/** "Tue, 5 Mar 24" */
export function formatShortDate(date: Date): string {
  return `${weekdays[date.getDay()]}, ${date.getDate()} ${SHORT_MONTHS[date.getMonth()]} ${twoDigits(date.getFullYear() % 100)}`
}

/** "3:07 PM" */
export function formatTime12h(date: Date): string {
  const hours = date.getHours()
  return `${hours % 12 || 12}:${twoDigits(date.getMinutes())} ${hours < 12 ? 'AM' : 'PM'}`
}

/** Adds calendar days, since a day is not always 24 hours long. */
export function addDays(date: Date, days: number): Date {
  const result = startOfDay(date)
  result.setDate(result.getDate() + days)
  return result
}

/** 31 January plus a month is the last day of February. */
export function addMonths(date: Date, count: number): Date {
  const lastDay = new Date(date.getFullYear(), date.getMonth() + count + 1, 0)
  return new Date(lastDay.getFullYear(), lastDay.getMonth(), Math.min(date.getDate(), lastDay.getDate()))
}

export function toIsoDate(date: Date): string {
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`
}

export function toIsoDateTime(date: Date, hours: number, minutes: number): string {
  return `${toIsoDate(date)}T${twoDigits(hours)}:${twoDigits(minutes)}:00`
}

/** `date` as an ISO string, keeping the time of day of `previousIso`. */
export function withTimeOf(previousIso: string, date: Date): string {
  const previous = hasTimePart(previousIso) ? parseIsoDate(previousIso) : undefined
  return previous ? toIsoDateTime(date, previous.getHours(), previous.getMinutes()) : toIsoDate(date)
}

const twoDigits = (number: number) => String(number).padStart(2, '0')
