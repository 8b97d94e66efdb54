import { parseLocalDate } from './local-day.ts'

/** Epoch seconds stay below this until the year 5138; epoch milliseconds have been above it since 1973. */
const FIRST_TIME_IN_MS = 1e11

/**
 * A time as the services send it: epoch seconds or milliseconds, as a number or a string, or a date string. Null for
 * anything else.
 */
export function parseServiceTime(value: unknown): Date | null {
  const epoch = typeof value === 'number' ? value : typeof value === 'string' ? Number(value) : 0
  if (epoch > 0 && Number.isFinite(epoch)) return new Date(epoch < FIRST_TIME_IN_MS ? epoch * 1000 : epoch)
  return typeof value === 'string' ? parseLocalDate(value) : null
}

export function toEpochSeconds(value: unknown): number | undefined {
  const date = parseServiceTime(value)
  return date ? date.getTime() / 1000 : undefined
}
