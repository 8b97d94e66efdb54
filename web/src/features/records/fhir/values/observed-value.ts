// The value of an observation, or of one of its components, in any of FHIR's types.
import type { Observation, ObservationComponent, Quantity, Range, Ratio } from 'fhir/r4'
import { conceptText, quantityText, quantityUnit, quantityValue } from './concepts'
import { formatFhirDate } from './dates'
import { joinFilled, trimmed } from './plain'

interface ObservedValue {
  value: string
  /** Empty if the value has none, or names it itself. */
  unit: string
}

/** "4-6", or ">=4" without an upper bound. The unit is the same for both. */
export function rangeValue(range: Range | undefined): string {
  const [low, high] = [quantityValue(range?.low), quantityValue(range?.high)]
  if (low && high) return low === high ? low : `${low}-${high}`
  return (low && `>=${low}`) || (high && `<=${high}`)
}

export const rangeUnit = (range: Range | undefined): string =>
  quantityUnit(range?.low) || quantityUnit(range?.high)

const hasUnit = (quantity: Quantity | undefined) => Boolean(quantityUnit(quantity))

/** "1:160", or "5 mg/1 mL" with units. */
export function ratioText({ numerator, denominator }: Ratio): string {
  const separator = hasUnit(numerator) || hasUnit(denominator) ? '/' : ':'
  return joinFilled([quantityText(numerator), quantityText(denominator)], separator)
}

const yesOrNo = (value: unknown) => (typeof value === 'boolean' ? (value ? 'Yes' : 'No') : '')

export function observedValue(source: Observation | ObservationComponent): ObservedValue {
  const { valueQuantity, valueRange, valueRatio, valueInteger, valuePeriod } = source
  const amount = quantityValue(valueQuantity)
  if (amount) return { value: amount, unit: quantityUnit(valueQuantity) }
  const range = rangeValue(valueRange)
  if (range) return { value: range, unit: rangeUnit(valueRange) }
  const value =
    trimmed(source.valueString) ||
    conceptText(source.valueCodeableConcept) ||
    (valueRatio ? ratioText(valueRatio) : '') ||
    quantityValue({ value: valueInteger }) ||
    yesOrNo(source.valueBoolean) ||
    formatFhirDate(source.valueDateTime) ||
    trimmed(source.valueTime) ||
    joinFilled([formatFhirDate(valuePeriod?.start), formatFhirDate(valuePeriod?.end)], ' to ')
  return { value, unit: '' }
}

export const observedText = (source: Observation | ObservationComponent): string =>
  joinFilled(Object.values(observedValue(source)), ' ')
