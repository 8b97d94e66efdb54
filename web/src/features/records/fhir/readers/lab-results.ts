/*
 * Turns one laboratory observation into a row of the results table. The name is built from the
 * code, the body site and any unusual specimen, and the same combined concept supplies the codes.
 * The value is looked for in several places in turn, from the measured value down to the note, and
 * the remark takes what the value has not used. Reference ranges become one text, with labels if
 * there are several. Values, units and dates come from shared helpers, and the reading of
 * components and interpretations is shared with the observations reader.
 */
import type { Observation, ObservationReferenceRange } from 'fhir/r4'
import { unusualSpecimenOf, type BundledNames } from '../referred-names'
import type { SectionRow } from '../types'
import {
  annotationText,
  atSite,
  conceptCodes,
  conceptText,
  mdbCodeOf,
  quantityValue,
} from '../values/concepts'
import { observedValue, rangeUnit, rangeValue } from '../values/observed-value'
import { filledFields, joinFilled, objectsOf, trimmed } from '../values/plain'
import { effectiveDateOf } from '../values/since'
import { componentFields, fieldText, interpretationText } from './observations'

function rangeText(range: ObservationReferenceRange): string {
  const [low, high] = [quantityValue(range.low), quantityValue(range.high)]
  // Limits of 4 and 11 give "4 - 11", even if the range also has a text. With only one limit the
  // text is preferred, and "> 4" or "< 11" is the last resort.
  if (low && high) return `${low} - ${high}`
  return trimmed(range.text) || (low && `> ${low}`) || (high && `< ${high}`)
}

/** Several ranges are named by what or whom they are for. */
function referenceRangeText({ referenceRange }: Observation): string {
  const ranges = objectsOf(referenceRange)
  // A single range is shown without its labels, even if it has a type or an age.
  if (ranges.length === 1) return rangeText(ranges[0]!)
  return joinFilled(
    ranges.map((range) => {
      // Two ranges may read "Female: 12 - 16; Male: 13 - 17", with the age after the other labels
      // if there is one.
      const labels = [range.type, ...objectsOf(range.appliesTo)].map(conceptText)
      const age = joinFilled([rangeValue(range.age), rangeUnit(range.age)], ' ')
      return joinFilled([joinFilled([...labels, age && `age ${age}`], ', '), rangeText(range)], ': ')
    }),
    '; ',
  )
}

/** Null without a name or a result. An antibiotic's may be only "Resistant", and a biopsy's only a note. */
export function toLabResultRow(observation: Observation, names: BundledNames): SectionRow | null {
  const atBodySite = atSite(observation.code, observation.bodySite)
  const concept = atSite(atBodySite, unusualSpecimenOf(observation, names))
  const test_name = conceptText(concept)
  const own = observedValue(observation)
  const components = componentFields(observation).map(fieldText).join(', ')
  // The observation's own value comes first, then its components, then the reason why there is
  // none. When there is an own value as well, the components go into the remark.
  const measured = own.value || components || conceptText(observation.dataAbsentReason)
  const out_of_range = interpretationText(observation)
  const note = annotationText(observation.note)
  // The note stands in as the value only if there is neither a measurement nor an interpretation.
  // The remark then leaves it out, so it isn't shown twice.
  const value = measured || (out_of_range ? '' : note)
  if (!test_name || !(value || out_of_range)) return null
  const stage = observation.status === 'preliminary' ? 'Preliminary' : ''
  return {
    test_name,
    value,
    unit: own.unit,
    reference_range: referenceRangeText(observation),
    out_of_range,
    remark: joinFilled([stage, own.value && components, value === note ? '' : note], '\n'),
    ...filledFields({ date: effectiveDateOf(observation) }),
    nalvoId: mdbCodeOf(concept),
    ...conceptCodes(concept),
  }
}
