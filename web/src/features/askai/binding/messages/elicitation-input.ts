/** A doctor card arrives in several updates, each of which adds to the last. */
import { TIRSA_COMPONENTS, TIRSA_TOOL_FORMATS } from '@/features/agent'
import type { Fields } from '../store/types'

interface Day {
  date?: string
  slots?: unknown[]
}

interface Doctor {
  doctor_id?: string
  availability?: Day[]
  start_date?: string
  end_date?: string
  preferred_date?: string
}

const DAY_MS = 86_400_000
const FEW_DAYS = 3
const MONTH_OF_DAYS = 31

/**
 * Keeps a spread from erasing known values: an update with name null leaves the earlier name 'A'
 * as it was.
 */
const presentFields = <T extends object>(item: T) =>
  Object.fromEntries(Object.entries(item).filter(([, value]) => value !== undefined && value !== null)) as T

/** Items with a known key are merged in place; the others are appended. */
function mergeByKey<T>(earlier: T[], newer: T[], key: keyof T, merge: (earlier: T, newer: T) => T): T[] {
  const merged = [...earlier]
  for (const item of newer) {
    // Items without a key are never matched, so they stay separate. The search covers items just
    // appended too, so a key repeated within newer is merged.
    const index = item[key] ? merged.findIndex((other) => other[key] === item[key]) : -1
    if (index < 0) merged.push(item)
    else merged[index] = merge(merged[index]!, item)
  }
  return merged
}

function emptyDays(start = '', end = '', format: unknown): Day[] {
  const first = Date.parse(start)
  const span = Math.round((Date.parse(end) - first) / DAY_MS)
  const usualLength = format === TIRSA_TOOL_FORMATS.DEFAULT ? MONTH_OF_DAYS : FEW_DAYS
  // Both ends count: 2025-03-30 to 2025-04-01 is a span of 2 and gives 3 days. A missing or
  // unreadable date makes the span NaN and gives the usual length, and an end before the start
  // gives FEW_DAYS.
  const length = Number.isNaN(span) ? usualLength : span < 0 ? FEW_DAYS : span + 1
  const from = Number.isNaN(first) ? Date.now() : first
  return Array.from({ length }, (_, i) => ({
    date: new Date(from + i * DAY_MS).toISOString().slice(0, 10),
    slots: [],
  }))
}

function mergeAvailability(earlier: Doctor, newer: Doctor, format: unknown): Day[] {
  // An empty slots list does not count as news, so the slots already known for that date survive.
  const days = mergeByKey(earlier.availability ?? [], newer.availability ?? [], 'date', (old, day) => ({
    ...old,
    ...presentFields(day),
    slots: day.slots?.length ? day.slots : old.slots,
  }))
  if (days.length > 0) return days
  // Reached when neither side lists a day. A start_date from either side wins over a
  // preferred_date, and the earlier side wins within each pair.
  const start = earlier.start_date ?? newer.start_date ?? earlier.preferred_date ?? newer.preferred_date
  return emptyDays(start, earlier.end_date ?? newer.end_date, format)
}

export function mergeElicitationInput(
  earlier?: Fields,
  newer?: Fields,
  component?: string,
): Fields | undefined {
  if (!earlier || !newer) return newer ?? earlier
  if (component !== TIRSA_COMPONENTS.DOCTOR_CARD) return newer
  // An update without a doctors list leaves the card as it is, and the same object is returned.
  if (!Array.isArray(earlier['doctors']) || !Array.isArray(newer['doctors'])) return earlier
  const format = earlier['format'] ?? newer['format']
  const doctors = mergeByKey(
    earlier['doctors'] as Doctor[],
    newer['doctors'] as Doctor[],
    'doctor_id',
    (old, doctor) => ({
      ...old,
      ...presentFields(doctor),
      availability: mergeAvailability(old, doctor, format),
    }),
  )
  const doctor_details = { ...(earlier['doctor_details'] as Fields), ...(newer['doctor_details'] as Fields) }
  return { ...newer, doctors, doctor_details }
}
