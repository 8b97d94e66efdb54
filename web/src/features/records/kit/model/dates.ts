/** Times are epoch milliseconds, and days are local. */
import { localDayLabel, localDayText } from '@common/local-day.ts'
import { DATE_PRESETS } from './tables'

/** Such as "05 June 24"; empty for an undated record, whose time is 0. */
export function formatRecordDate(time: number): string {
  return time ? localDayLabel(new Date(time)) : ''
}

/** "YYYY-MM-DD", as date fields hold it. */
export const toDateText = (time: number | null): string => (time === null ? '' : localDayText(new Date(time)))

export const todayIsoDate = (): string => toDateText(Date.now())

/** The start of the day that "YYYY-MM-DD" names. */
export function parseDateText(text: string): number | null {
  // Missing parts end up undefined, NaN or 0, all of which give null: "2025-03" has no day, and ""
  // has only a zero year.
  const [year, month, day] = text.split('-').map(Number)
  // Built from parts because `new Date("2024-06-05")` would mean midnight in UTC, not local
  // midnight.
  return year && month && day ? new Date(year, month - 1, day).getTime() : null
}

export const endOfDay = (time: number): number => new Date(time).setHours(23, 59, 59, 999)

const presetSpans = new Map([
  ['last30', { years: 0, months: 0, days: 30 }],
  ['last6m', { years: 0, months: 6, days: 0 }],
  ['lastYear', { years: 1, months: 0, days: 0 }],
])

/**
 * A preset without a span, such as "anytime" or "custom", leaves both ends open.
 */
export function presetToRange(preset: string, now = Date.now()): { from: number | null; to: number | null } {
  const span = presetSpans.get(preset)
  if (!span) return { from: null, to: null }
  const today = new Date(now)
  // Date carries parts that are out of range: six months before 31 August 2025 is 31 February,
  // which becomes 3 March. Leaving out the time gives the start of the day.
  const from = new Date(
    today.getFullYear() - span.years,
    today.getMonth() - span.months,
    today.getDate() - span.days,
  )
  return { from: from.getTime(), to: null }
}

export const presetLabel = (preset: string): string =>
  DATE_PRESETS.find(({ value }) => value === preset)?.label ?? preset

export function customRangeLabel(from: number | null, to: number | null): string {
  // An end that is null or 0 counts as open.
  if (from && to) return `${formatRecordDate(from)} – ${formatRecordDate(to)}`
  if (from) return `From ${formatRecordDate(from)}`
  return to ? `Until ${formatRecordDate(to)}` : presetLabel('custom')
}
