// Dates and times in words and numbers, as the doctor types them or the note agent writes them.

import { startOfDay } from '@common/local-day.ts'
import {
  calendarDay,
  formatTime12h,
  hasTimePart,
  parseIsoDate,
  toIsoDate,
  toIsoDateTime,
  withTimeOf,
} from './dates'

const monthNames =
  'january february march april may june july august september october november december'.split(' ')

const day = String.raw`(?<day>\d\d?)(?:st|nd|rd|th)?`
const monthWord = String.raw`(?<month>[a-z]{3,9})`
const optionalYear = String.raw`(?:[\s-]+(?<year>\d\d|\d{4}))?`
const unambiguousForms = [
  /^(?<year>\d{4})[/-](?<month>\d\d?)[/-](?<day>\d\d?)$/,
  new RegExp(`^${day}[\\s-]+${monthWord}${optionalYear}$`),
  new RegExp(`^${monthWord}\\s+${day}${optionalYear}$`),
]
const dayFirst = /^(?<day>\d\d?)[/.-](?<month>\d\d?)[/.-](?<year>\d\d|\d{4})$/

/** What says nothing beyond the date, as in "On 5 Jan. 2027 (Tuesday)." */
const fillers = /\b(?:on|(?:sun|mon|tue|wed|thu|fri|sat)(?:r?s?|[a-z]*day))\b|[(),]|\.(?!\w)/gi

const withoutFillers = (text: string) => text.replace(fillers, ' ').replace(/\s+/g, ' ').trim()

/** Only the whole text counts: "Not on 12 March" is no date. */
function readDay(text: string, forms: readonly RegExp[]) {
  const words = withoutFillers(text).toLowerCase()
  const parts = forms.map((form) => form.exec(words)?.groups).find(Boolean)
  if (!parts) return undefined
  const { day, month = '', year } = parts
  const monthIndex = /\d/.test(month)
    ? Number(month) - 1
    : monthNames.findIndex((name) => name.startsWith(month))
  return {
    year: Number(year?.length === 2 ? `20${year}` : (year ?? 0)),
    inYear: (fullYear: number) => calendarDay(fullYear, monthIndex, Number(day)),
  }
}

/** Numbers are read day first: 5/3/24 is in March. Without a year, it is the next such day. */
export function parseTypedDate(text: string, today = new Date()): Date | undefined {
  const read = readDay(text, [...unambiguousForms, dayFirst])
  if (!read || read.year) return read?.inYear(read.year)
  const thisYear = read.inYear(today.getFullYear())
  return thisYear && thisYear >= startOfDay(today) ? thisYear : read.inYear(today.getFullYear() + 1)
}

/** A generated date must name its year. Empty for any other text, which is kept as it is. */
export function isoFromGeneratedDate(text: string): string {
  const trimmed = text.trim()
  if (parseIsoDate(trimmed)) return trimmed
  const isoOf = (words: string) => {
    const read = readDay(words, unambiguousForms)
    const date = read?.year ? read.inYear(read.year) : undefined
    return date ? toIsoDate(date) : ''
  }
  const [, day = '', time = ''] =
    /^(.+?) (?:at )?(\d\d?(?::\d\d)?(?: ?[ap]\.?m)?)$/i.exec(withoutFillers(trimmed)) ?? []
  const { date, unparsedTime } = combineDateAndTime(isoOf(day), time)
  return isoOf(trimmed) || (unparsedTime ? '' : date)
}

export function isoFromTypedDate(previousIso: string, text: string): string {
  const date = parseTypedDate(text)
  return date ? withTimeOf(previousIso, date) : ''
}

/** A bare "4" is not a time: it needs minutes, or am or pm. */
function parseTypedTime(text: string): [hours: number, minutes: number] | undefined {
  const [, hourText, minuteText, half] = /^(\d\d?)(?::([0-5]\d))?\s*(?:([ap])\.?m?\.?)?$/i.exec(text) ?? []
  if (!minuteText && !half) return undefined
  const hours = Number(hourText)
  const minutes = Number(minuteText ?? 0)
  if (!half) return hours <= 23 ? [hours, minutes] : undefined
  if (hours < 1 || hours > 12) return undefined
  return [(hours % 12) + (half.toLowerCase() === 'p' ? 12 : 0), minutes]
}

/** Puts a typed time into an ISO date. A time that can't be read, or has no date, comes back as text. */
export function combineDateAndTime(iso: string, timeText: string): { date: string; unparsedTime: string } {
  const date = parseIsoDate(iso)
  const typed = timeText.trim()
  if (!date) return { date: '', unparsedTime: typed }
  if (hasTimePart(iso) && typed === formatTime12h(date)) return { date: iso, unparsedTime: '' }
  const time = parseTypedTime(typed)
  return time
    ? { date: toIsoDateTime(date, ...time), unparsedTime: '' }
    : { date: toIsoDate(date), unparsedTime: typed }
}
