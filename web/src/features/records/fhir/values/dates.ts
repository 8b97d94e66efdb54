import { dayMonthYear, SHORT_MONTHS } from '@common/local-day.ts'
import { trimmed } from './plain'

const YEAR_AND_MONTH = /^(\d{4})-(0[1-9]|1[0-2])$/
const DAY_OR_INSTANT = /^(\d{4})-(\d\d)-(\d\d)(T\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:?\d\d)?)?$/
/** Written by systems that know only the day. West of Greenwich, the moment would be on the day before. */
const AT_MIDNIGHT = /^T00:00(:00(\.0+)?)?(Z|[+-]|$)/
const DAY_MS = 86_400_000

/** Parses a full FHIR date, in local time. `new Date` would also accept "Day 5". */
export function parseFhirDay(text: unknown): Date | null {
  const match = DAY_OR_INSTANT.exec(trimmed(text))
  if (!match) return null
  const [year, month, day] = [Number(match[1]), Number(match[2]) - 1, Number(match[3])]
  const localDay = new Date(year, month, day)
  // 30 February would roll over into March.
  if (localDay.getMonth() !== month) return null
  const date = match[4] && !AT_MIDNIGHT.test(match[4]) ? new Date(match[0]) : localDay
  return Number.isNaN(date.getTime()) ? null : date
}

/** "05 Mar 2024" or "Mar 2024". A year alone, and any other text, stays as it is. */
export function formatFhirDate(text: unknown): string {
  const date = parseFhirDay(text)
  if (date) return dayMonthYear(date)
  const month = YEAR_AND_MONTH.exec(trimmed(text))
  return month ? `${SHORT_MONTHS[Number(month[2]) - 1]} ${month[1]}` : trimmed(text)
}

/** Null unless both name a day. The time of day doesn't count. */
export function calendarDaysBetween(from: unknown, to: unknown): number | null {
  const [start, end] = [parseFhirDay(from), parseFhirDay(to)]
  const dayNumber = (date: Date) => Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / DAY_MS
  return start && end ? dayNumber(end) - dayNumber(start) : null
}
