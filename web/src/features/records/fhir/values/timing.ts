// When, how often and for how long a drug is taken.
import type { Quantity, TimingRepeat } from 'fhir/r4'
import { fieldNumber } from '@common/outside-data.ts'
import { quantityValue } from './concepts'
import { formatFhirDate } from './dates'
import { rangeUnit, rangeValue } from './observed-value'
import { capitalised, joinFilled, listOf, trimmed } from './plain'

/** By UCUM code. */
const DURATION_UNIT_WORDS = new Map([
  ['s', 'second'],
  ['min', 'minute'],
  ['h', 'hour'],
  ['d', 'day'],
  ['wk', 'week'],
  ['mo', 'month'],
  ['a', 'year'],
])

/** "1", or "4-6" when there is an upper bound. Empty for a damaged number. */
function amountText(amount: unknown, max?: unknown): string {
  const [low, high] = [fieldNumber(amount), fieldNumber(max)]
  if (low === undefined) return ''
  return high !== undefined && high > low ? `${low}-${high}` : String(low)
}

const plural = (amount: string, word: string) => `${amount} ${word}${amount === '1' ? '' : 's'}`

function spanText(amount: string, unit: string | undefined): string {
  const word = DURATION_UNIT_WORDS.get(unit ?? '')
  return amount && word ? plural(amount, word) : joinFilled([amount, amount && trimmed(unit)], ' ')
}

/** "5 days", also where the unit is only a code. */
export const durationText = (duration: Quantity | undefined): string =>
  spanText(quantityValue(duration), trimmed(duration?.unit) || trimmed(duration?.code))

const WEEKDAYS = new Map([
  ['mon', 'Monday'],
  ['tue', 'Tuesday'],
  ['wed', 'Wednesday'],
  ['thu', 'Thursday'],
  ['fri', 'Friday'],
  ['sat', 'Saturday'],
  ['sun', 'Sunday'],
])

/** "3 times a day", "1 time a week", "1 time every 8 hours" or "1 time every Monday". */
export function frequencyText(repeat: TimingRepeat = {}): string {
  const { frequency, frequencyMax, period, periodMax, periodUnit } = repeat
  const days = joinFilled(
    listOf(repeat.dayOfWeek).map((day) => WEEKDAYS.get(day) ?? trimmed(day)),
    ', ',
  )
  const [often, span] = [amountText(frequency, frequencyMax), amountText(period, periodMax)]
  if (!often && !span && !days) return ''
  const times = plural(often || '1', 'time')
  const every = span || '1'
  const word = DURATION_UNIT_WORDS.get(periodUnit ?? 'd')
  // Weekly methotrexate must never read as "1 time a day".
  if (days && every === '1' && word === 'day') return `${times} every ${days}`
  const rate =
    every === '1' && word
      ? `${times} ${word === 'hour' ? 'an' : 'a'} ${word}`
      : `${times} every ${spanText(every, periodUnit)}`
  return joinFilled([rate, days && `on ${days}`], ', ')
}

/** Of a course, days or longer. A shorter duration is that of one infusion or session. */
const COURSE_UNITS: (string | undefined)[] = ['d', 'wk', 'mo', 'a', undefined]

/** The length of the whole course, and of each session of it. */
export function durations(repeat: TimingRepeat) {
  const { duration, durationMax, durationUnit, boundsDuration, boundsRange, boundsPeriod, count, countMax } =
    repeat
  const own = spanText(amountText(duration, durationMax), durationUnit)
  const isCourse = COURSE_UNITS.includes(durationUnit)
  const end = formatFhirDate(boundsPeriod?.end)
  const doses = amountText(count, countMax)
  const course =
    durationText(boundsDuration) ||
    spanText(rangeValue(boundsRange), rangeUnit(boundsRange)) ||
    (end && `until ${end}`) ||
    (isCourse ? own : '') ||
    (doses && plural(doses, 'dose'))
  return { course, session: own && !isCourse ? `over ${own}` : '' }
}

/** By code of FHIR's event timing. */
const EVENT_WORDS = new Map([
  ['MORN', 'in the morning'],
  ['NOON', 'at noon'],
  ['AFT', 'in the afternoon'],
  ['EVE', 'in the evening'],
  ['NIGHT', 'at night'],
  ['HS', 'at bedtime'],
  ['WAKE', 'after waking'],
  ['C', 'with meal'],
  ['CM', 'with breakfast'],
  ['CD', 'with lunch'],
  ['CV', 'with dinner'],
  ['AC', 'before meal'],
  ['ACM', 'before breakfast'],
  ['ACD', 'before lunch'],
  ['ACV', 'before dinner'],
  ['PC', 'after meal'],
  ['PCM', 'after breakfast'],
  ['PCD', 'after lunch'],
  ['PCV', 'after dinner'],
])

export function whenText({ when, offset, timeOfDay }: TimingRepeat): string {
  const distance = offset ? durationText({ value: offset, unit: 'min' }) : ''
  const events = listOf(when).map((code) =>
    joinFilled([distance, EVENT_WORDS.get(code) ?? trimmed(code)], ' '),
  )
  const times = listOf(timeOfDay).map((time) => `at ${trimmed(time).replace(/(:\d\d):00$/, '$1')}`)
  return capitalised(joinFilled([...events, ...times], ', '))
}
