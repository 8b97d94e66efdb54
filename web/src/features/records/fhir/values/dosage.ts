import type { Dosage, TimingRepeat } from 'fhir/r4'
import { conceptDisplay, quantityText } from './concepts'
import { capitalised, joinFilled, trimmed } from './plain'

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

/** "1", or "4-6" when there is an upper bound. */
const amountText = (amount: number, max: number | undefined) =>
  typeof max === 'number' && max > amount ? `${amount}-${max}` : String(amount)

const plural = (amount: string, word: string) => `${amount} ${word}${amount === '1' ? '' : 's'}`

function spanText(amount: string, unit: string | undefined): string {
  const word = DURATION_UNIT_WORDS.get(unit ?? '')
  return word ? plural(amount, word) : joinFilled([amount, trimmed(unit)], ' ')
}

/** "3 times a day", "1 time a week" or "1 time every 8 hours". */
function frequencyText({ frequency, frequencyMax, period, periodMax, periodUnit }: TimingRepeat): string {
  if (typeof frequency !== 'number' && typeof period !== 'number') return ''
  const times = plural(amountText(frequency ?? 1, frequencyMax), 'time')
  const every = amountText(period ?? 1, periodMax)
  const word = DURATION_UNIT_WORDS.get(periodUnit ?? 'd')
  if (every === '1' && word) return `${times} ${word === 'hour' ? 'an' : 'a'} ${word}`
  return `${times} every ${spanText(every, periodUnit)}`
}

const SAYS_AS_NEEDED = /\b(sos|prn|(as|if|when) (needed|required))\b/i

/** Without it, "4 times a day" would turn the limit of an as-needed drug into a regular dose. */
function withAsNeeded(frequency: string, { asNeededBoolean, asNeededCodeableConcept }: Dosage = {}): string {
  if (asNeededBoolean !== true && !asNeededCodeableConcept) return frequency
  const reason = conceptDisplay(asNeededCodeableConcept)
  if (!reason && SAYS_AS_NEEDED.test(frequency)) return frequency
  const asNeeded = reason ? `as needed (${reason})` : 'as needed'
  return frequency ? `${frequency}, ${asNeeded}` : capitalised(asNeeded)
}

export function dosageFields(dosage: Dosage | undefined, fallbackFrequency = '') {
  const repeat = dosage?.timing?.repeat ?? {}
  const { duration, durationMax, durationUnit } = repeat
  const frequency = conceptDisplay(dosage?.additionalInstruction?.[0]) || frequencyText(repeat)
  return {
    dosage: quantityText(dosage?.doseAndRate?.[0]?.doseQuantity),
    frequency: withAsNeeded(frequency || fallbackFrequency, dosage),
    timing: conceptDisplay(dosage?.timing?.code),
    duration: typeof duration === 'number' ? spanText(amountText(duration, durationMax), durationUnit) : '',
    route: conceptDisplay(dosage?.route),
  }
}

/** A whole instruction on one line, such as a later step of a taper, for which a row has no cells. */
export const dosageLine = (dosage: Dosage): string =>
  joinFilled(
    [
      joinFilled(Object.values(dosageFields(dosage)), ', '),
      trimmed(dosage.text) || trimmed(dosage.patientInstruction),
    ],
    ' — ',
  )
