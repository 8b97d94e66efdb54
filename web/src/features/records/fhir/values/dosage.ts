import type { Dosage, Range, TimingRepeat } from 'fhir/r4'
import { conceptText, quantityText } from './concepts'
import { formatFhirDate } from './dates'
import { rangeUnit, rangeValue, ratioText } from './observed-value'
import { capitalised, joinFilled, objectsOf, trimmed } from './plain'
import { durations, durationText, frequencyText, whenText } from './timing'

const SAYS_AS_NEEDED = /\b(sos|prn|(as|if|when) (needed|required))\b/i

/** Without it, "4 times a day" would turn the limit of an as-needed drug into a regular dose. */
function withAsNeeded(frequency: string, { asNeededBoolean, asNeededCodeableConcept }: Dosage = {}): string {
  if (asNeededBoolean !== true && !asNeededCodeableConcept) return frequency
  const reason = conceptText(asNeededCodeableConcept)
  if (!reason && SAYS_AS_NEEDED.test(frequency)) return frequency
  const asNeeded = reason ? `as needed (${reason})` : 'as needed'
  return frequency ? `${frequency}, ${asNeeded}` : capitalised(asNeeded)
}

/** "1-0-1", "Twice daily" or "Take 1 tablet daily", but not "Check your blood sugar daily". */
const SAYS_HOW_OFTEN =
  /\d\s*-\s*\d\s*-\s*\d|^((take |apply )?(\d|one|two|half)\b.*)?\b(once|twice|thrice|\w+ times|daily|weekly)\b/i

/** An instruction may be about another drug, and must not turn a weekly dose into a daily one. */
const isRarerThanDaily = ({ dayOfWeek, period = 1, periodUnit = 'd' }: TimingRepeat = {}) =>
  Boolean(dayOfWeek) || ['wk', 'mo', 'a'].includes(periodUnit) || period > (periodUnit === 'h' ? 24 : 1)

/** An instruction such as "1-0-1" replaces the structured frequency. One such as "With food" is added to it. */
function frequencyWithInstructions({ additionalInstruction, timing }: Dosage): string {
  const instructions = objectsOf(additionalInstruction).map(conceptText)
  const isStated = !isRarerThanDaily(timing?.repeat) && instructions.some((text) => SAYS_HOW_OFTEN.test(text))
  return joinFilled([isStated ? '' : frequencyText(timing?.repeat), ...instructions], ', ')
}

function doseText(dosage: Dosage | undefined): string {
  const { doseQuantity, doseRange, rateQuantity, rateRange, rateRatio } =
    objectsOf(dosage?.doseAndRate)[0] ?? {}
  const rangeText = (range: Range | undefined) => joinFilled([rangeValue(range), rangeUnit(range)], ' ')
  const rate = quantityText(rateQuantity) || rangeText(rateRange) || (rateRatio ? ratioText(rateRatio) : '')
  return joinFilled([quantityText(doseQuantity) || rangeText(doseRange), rate && `at ${rate}`], ' ')
}

function limitText({ maxDosePerPeriod, maxDosePerAdministration }: Dosage): string {
  const atOnce = quantityText(maxDosePerAdministration)
  const limit = quantityText(maxDosePerPeriod?.numerator)
  const period = durationText(maxDosePerPeriod?.denominator)
  return joinFilled(
    [atOnce && `at most ${atOnce} at a time`, limit && joinFilled([`at most ${limit}`, period], ' in ')],
    ', ',
  )
}

export function dosageFields(dosage: Dosage = {}, fallbackFrequency = '') {
  const repeat = dosage.timing?.repeat ?? {}
  const { course, session } = durations(repeat)
  const frequency = frequencyWithInstructions(dosage) || fallbackFrequency
  const [code, when] = [conceptText(dosage.timing?.code), whenText(repeat)]
  return {
    dosage: doseText(dosage),
    frequency: withAsNeeded(joinFilled([frequency, session, limitText(dosage)], ', '), dosage),
    // A code such as "After meal" says the same, one such as "BD" doesn't.
    timing: when.toLowerCase().includes(code.toLowerCase()) ? when : joinFilled([code, when], ', '),
    duration: course,
    route: joinFilled([conceptText(dosage.route), conceptText(dosage.site)], ', '),
  }
}

/** In the order in which they are taken. */
export const dosageSteps = (dosages: Dosage[] | undefined): Dosage[] =>
  objectsOf(dosages).toSorted((a, b) => (a.sequence ?? 0) - (b.sequence ?? 0))

/** A later step, such as of a taper, on one line: a row has no cells for it. Without its start, two steps would overlap. */
export function dosageLine(dosage: Dosage): string {
  const start = formatFhirDate(dosage.timing?.repeat?.boundsPeriod?.start)
  const fields = joinFilled([start && `from ${start}`, ...Object.values(dosageFields(dosage))], ', ')
  return joinFilled([fields, trimmed(dosage.text) || trimmed(dosage.patientInstruction)], ' — ')
}
