import type { VitalStatus } from './types'

export const isOutOfRange = ({ status }: { status: string }): boolean => status === 'high' || status === 'low'

/** Matches whole words where a substring would mislead: "Yellow" is not low, and "Abnormal" is not normal. */
export function statusFromFlag(flag: string | null | undefined): VitalStatus {
  const words = (flag ?? '')
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .replace(/[^a-z]+/g, ' ')
    .trim()
  if (/\b(not|non)\b/.test(words)) return 'unknown'
  if (/\b(high|above)|^h$/.test(words)) return 'high'
  if (/\b(low(er|est)?|below)\b|^l$/.test(words)) return 'low'
  if (/\b(out|outside|(ab|sub) normal)\b/.test(words)) return 'unknown'
  return /\bnormal|in range|^(n|ok)$/.test(words) ? 'normal' : 'unknown'
}

/** Both bounds count as inside. */
export function statusFromBounds(value: number, low?: number | null, high?: number | null): VitalStatus {
  const hasLow = typeof low === 'number'
  const hasHigh = typeof high === 'number'
  if (hasLow && value < low) return 'low'
  if (hasHigh && value > high) return 'high'
  return hasLow || hasHigh ? 'normal' : 'unknown'
}

const NUMBER = String.raw`(-?\d+(?:\.\d+)?)`
const BETWEEN = new RegExp(String.raw`${NUMBER}\s*(?:-|–|to)\s*${NUMBER}`)
const AT_MOST = new RegExp(String.raw`(?:<=?|up to|below)\s*${NUMBER}`)
const AT_LEAST = new RegExp(String.raw`(?:>=?|above)\s*${NUMBER}`)
/** A blood pressure, a titre or a span such as 4-6: its first number alone says nothing. */
const TWO_NUMBERS = /^\s*-?[\d.]+\s*[/:–-]\s*\d/

/** Classifies a value such as "12.5 mg" by a range such as "12 - 16", "< 5" or "above 40". */
export function statusFromRange(valueText: string, rangeText: string): VitalStatus {
  const [plain, range] = [valueText.replaceAll(',', ''), rangeText.toLowerCase().replaceAll(',', '')]
  const value = Number.parseFloat(plain)
  if (Number.isNaN(value) || TWO_NUMBERS.test(plain)) return 'unknown'
  const between = BETWEEN.exec(range)
  if (between) return statusFromBounds(value, Number(between[1]), Number(between[2]))
  const atMost = AT_MOST.exec(range)
  if (atMost) return statusFromBounds(value, null, Number(atMost[1]))
  const atLeast = AT_LEAST.exec(range)
  return atLeast ? statusFromBounds(value, Number(atLeast[1])) : 'unknown'
}
