// Dates and times as the doctor types them. Generated text goes through `parseIsoDate` instead.

import { formatTime12h, hasTimePart, parseIsoDate, toIsoDate, toIsoDateTime, withTimeOf } from './dates'

const monthNames =
  'january february march april may june july august september october november december'.split(' ')

const day = String.raw`(?<day>\d\d?)(?:st|nd|rd|th)?`
const monthWord = String.raw`(?<month>[a-z]{3,9})\.?`
const optionalYear = String.raw`,?(?:\s+(?<year>\d\d|\d{4}))?`
const dateForms = [
  /^(?<year>\d{4})-(?<month>\d\d)-(?<day>\d\d)$/,
  /^(?<day>\d\d?)[/.-](?<month>\d\d?)[/.-](?<year>\d\d|\d{4})$/,
  new RegExp(`^${day}\\s+${monthWord}${optionalYear}$`),
  new RegExp(`^${monthWord}\\s+${day}${optionalYear}$`),
]

/** Numbers are read day first: 5/3/24 is in March. Undefined for a day that does not exist. */
export function parseTypedDate(text: string, today = new Date()): Date | undefined {
  const typed = text
    .trim()
    .toLowerCase()
    .replace(/^(sun|mon|tue|wed|thu|fri|sat)[a-z]*,?\s+/, '')
  const parts = dateForms.map((form) => form.exec(typed)?.groups).find(Boolean)
  if (!parts) return undefined
  const { day = '', month = '', year = String(today.getFullYear()) } = parts
  const monthIndex = /\d/.test(month)
    ? Number(month) - 1
    : monthNames.findIndex((name) => name.startsWith(month))
  const fullYear = Number(year.length === 2 ? `20${year}` : year)
  const date = new Date(fullYear, monthIndex, Number(day))
  return fullYear >= 1000 && date.getMonth() === monthIndex && date.getDate() === Number(day)
    ? date
    : undefined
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
