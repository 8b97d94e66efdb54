import { SHORT_MONTHS, startOfDay } from '@common/local-day.ts'

const weekdays = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat']

const isoForm = /^(\d{4})-(\d\d)-(\d\d)(?:[T ](\d\d:\d\d)(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:?\d\d)?)?$/i

/** The day, unless it does not exist: JavaScript reads 31 June as 1 July. */
export function calendarDay(year: number, monthIndex: number, day: number): Date | undefined {
  const date = new Date(year, monthIndex, day)
  return year >= 1000 && date.getMonth() === monthIndex && date.getDate() === day ? date : undefined
}

/** Local time. A day stamped with midnight is that day, whatever the time zone. */
export function parseIsoDate(text: string): Date | undefined {
  const [stamp, year, month, day, time = '00:00'] = isoForm.exec(text.trim()) ?? []
  const date = stamp ? calendarDay(Number(year), Number(month) - 1, Number(day)) : undefined
  if (!date || time === '00:00') return date
  const moment = new Date(stamp!)
  return Number.isNaN(moment.getTime()) ? undefined : moment
}

export function hasTimePart(text: string): boolean {
  const date = /[T ]\d\d:\d\d/i.test(text) ? parseIsoDate(text) : undefined
  return !!date && date > startOfDay(date)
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
