/*
 * Builds the short display texts for a patient or a visit, with fallbacks for missing input.
 */
import { SHORT_MONTHS } from '@common/local-day.ts'
import { parseServiceTime } from '@common/service-time.ts'
import type { PatientRecord } from '@/core/store'

export const fullNameOf = ({ fln, fn, mn, ln }: Partial<PatientRecord>): string =>
  fln || [fn, mn, ln].filter(Boolean).join(' ')

/** Two letters for an avatar; empty for an empty name. */
export function nameInitials(name: string): string {
  // Array.from splits by code point, so a character stored as a surrogate pair is not cut in half.
  const [first = [], second] = name
    .trim()
    .split(/\s+/)
    .map((word) => Array.from(word))
  // "alpha beta gamma" gives "AB" and the single word "delta" gives "DE".
  return (second ? [first[0], second[0]] : first.slice(0, 2)).join('').toUpperCase()
}

/**
 * A name of spaces only is truthy, so it gives an empty text and not the dash.
 */
export const patientInitials = (name: string | null | undefined): string => (name ? nameInitials(name) : '–')

export const genderLetter = (gender: string | undefined): string =>
  !gender ? '' : gender === 'M' || gender === 'F' ? gender : 'O'

/** "Visit on 5 Mar 2026, 9:05 AM", in local time. */
export function formatVisitLabel(when: string | number | null | undefined): string {
  const date = parseServiceTime(when)
  if (!date) return 'Linked session'
  const hours = date.getHours()
  // Midnight and noon both leave 0 after the modulo, hence the 12.
  const time = `${hours % 12 || 12}:${String(date.getMinutes()).padStart(2, '0')} ${hours < 12 ? 'AM' : 'PM'}`
  return `Visit on ${date.getDate()} ${SHORT_MONTHS[date.getMonth()]} ${date.getFullYear()}, ${time}`
}
