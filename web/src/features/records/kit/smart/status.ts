import type { VitalStatus } from './types'

export const isOutOfRange = ({ status }: { status: string }): boolean => status === 'high' || status === 'low'

/** Matches whole words where a substring would mislead: "Yellow" is not low, and "Abnormal" is not normal. */
export function statusFromFlag(flag: string | null | undefined): VitalStatus {
  const words = (flag ?? '')
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .replace(/[^a-z]+/g, ' ')
    .trim()
  if (/\b(not|non|risk)\b/.test(words)) return 'unknown'
  if (/\b(high|above)|^hh?$/.test(words)) return 'high'
  if (/\b(low(er|est)?|below)\b|^ll?$/.test(words)) return 'low'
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

const NUMBER = String.raw`(-?\d*\.?\d+)`
const SPAN = String.raw`${NUMBER}\s*(?:-|–|—|to)\s*${NUMBER}`
const AT_MOST = String.raw`(?:<=?|≤|up ?to|below|less than)\s*${NUMBER}`
const AT_LEAST = String.raw`(?:>=?|≥|above|more than)\s*${NUMBER}`
const VALUE_RANGE = new RegExp(`${SPAN}|${AT_MOST}|${AT_LEAST}`, 'g')

const AGE = String.raw`(?:${SPAN}|${AT_MOST}|${AT_LEAST}|${NUMBER})`
/** Such as "18-60 yrs", "> 12 months" or "Age 18-60": for whom a range holds. */
const AGE_RANGE = new RegExp(
  String.raw`\bage[ds]?\b\W*${AGE}|${AGE}\s*(?:y|yrs?|years?|months?|mths?|weeks?|days?)\b`,
  'g',
)
/** "Diabetic: > 126" is no range of normal values. */
const NAMES_ABNORMAL_VALUES =
  /\b(not|low|high|elevated|borderline|abnormal|critical|toxic|deficien\w*|insufficien\w*|(pre-?)?diabet\w*|risk|(?<!non[- ]?)reactive|positive)\b/

/** "1.5 - 4.5 lakhs" or "4 - 11 x 10^3", beside which a report may print the count in full. */
const IN_MULTIPLES = /\b(lakhs?|lacs?|mill(ions?)?|thousands?)\b|10 ?[\^*³⁶⁹]/

/** A blood pressure, a titre or a span such as 4-6: its first number alone says nothing. */
const TWO_NUMBERS = /^\s*-?[\d.]+\s*[/:–-]\s*\d/

/** A value beyond what was measured: ">300" is above 30, but ">60" may be above or below 90. */
const BEYOND = /^\s*(?:([>≥])|[<≤])=?/

/** Removes the commas of "1,250" and "1,50,000". */
const withoutGrouping = (text: string) => text.replace(/(?<=\d),(?=(?:\d\d,)*\d{3}(?!\d))/g, '')
const DECIMAL_COMMA = /\d,\d/

/** Classifies a value such as "12.5 mg" by a text with exactly one range, such as "12 - 16", "< 5" or "above 40". */
export function statusFromRange(valueText: string, rangeText: string): VitalStatus {
  const [plain, range] = [withoutGrouping(valueText), withoutGrouping(rangeText.toLowerCase())]
  const beyond = BEYOND.exec(plain)
  const number = plain.replace(BEYOND, '')
  const value = Number.parseFloat(number)
  if (
    Number.isNaN(value) ||
    TWO_NUMBERS.test(number) ||
    (value >= 1000 && IN_MULTIPLES.test(range)) ||
    [plain, range].some((text) => DECIMAL_COMMA.test(text))
  )
    return 'unknown'
  const [only, another] = range.replace(AGE_RANGE, ' ').matchAll(VALUE_RANGE)
  if (!only || another || NAMES_ABNORMAL_VALUES.test(range)) return 'unknown'
  const [low, high, atMost, atLeast] = only.slice(1).map((bound) => (bound ? Number(bound) : null))
  const status = statusFromBounds(value, low ?? atLeast, high ?? atMost)
  return beyond && status !== (beyond[1] ? 'high' : 'low') ? 'unknown' : status
}
