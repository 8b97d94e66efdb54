/*
 * Turns the observation of a vital sign into a table row. The name comes from the code and the
 * body site, and without one there is no row. readingOf then settles the value: the observation's
 * own, else a blood pressure put together from two components, else all components as text. What
 * the value leaves out travels on as `others` and ends up in the notes, next to the annotations
 * and a differing date.
 */
import type { Observation, ObservationComponent } from 'fhir/r4'
import type { SectionRow } from '../types'
import {
  annotationText,
  atSite,
  codingsOf,
  conceptCodes,
  conceptText,
  quantityUnit,
  quantityValue,
} from '../values/concepts'
import { formatFhirDate } from '../values/dates'
import { observedValue } from '../values/observed-value'
import { joinFilled, objectsOf } from '../values/plain'
import { effectiveDateOf } from '../values/since'
import { componentFields, fieldText } from './observations'

/**
 * The name has to be in lower case, because isPart looks for it in lower-cased text.
 */
const SYSTOLIC = { name: 'systolic', codes: ['8480-6', '271649006'] }
const DIASTOLIC = { name: 'diastolic', codes: ['8462-4', '271650006'] }

/**
 * A matching code is enough, whatever its system. Otherwise the text decides, so an uncoded
 * "Systolic BP" counts too.
 */
const isPart = ({ code }: ObservationComponent, { name, codes }: typeof SYSTOLIC) =>
  codingsOf(code).some((coding) => codes.includes(coding.code ?? '')) ||
  conceptText(code).toLowerCase().includes(name)

/** Its own value comes first: the components of an oxygen saturation say how much oxygen was given. */
function readingOf(observation: Observation) {
  const fieldsOf = (component: ObservationComponent[]) =>
    componentFields({ ...observation, component })
      .map(fieldText)
      .join(', ')
  const components = objectsOf(observation.component)
  const own = observedValue(observation)
  if (own.value) return { ...own, others: fieldsOf(components) }

  // A bundle may list them in any order.
  const pressures = [SYSTOLIC, DIASTOLIC].map((part) => components.find((one) => isPart(one, part)))
  const values = pressures.map((one) => quantityValue(one?.valueQuantity))
  // Both pressures or neither: a systolic 120 alone must not become "120/", so the components are
  // written out as text instead. `others` stays empty, as the value already holds them all.
  if (!values.every(Boolean)) {
    const value = fieldsOf(components) || conceptText(observation.dataAbsentReason)
    return { value, unit: '', others: '' }
  }
  // The order of `pressures` is fixed, so 80 listed before 120 still gives "120/80". The unit of
  // the systolic value stands for both.
  return {
    value: values.join('/'),
    unit: quantityUnit(pressures[0]?.valueQuantity),
    others: fieldsOf(components.filter((one) => !pressures.includes(one))),
  }
}

/** Null without a name. Says when it was measured, unless that was on the day of the record. */
export function toVitalRow(observation: Observation, recordedOn: string | null): SectionRow | null {
  const concept = atSite(observation.code, observation.bodySite)
  const vital_name = conceptText(concept)
  if (!vital_name) return null
  const { value, unit, others } = readingOf(observation)
  const date = effectiveDateOf(observation)
  const otherDate = date === formatFhirDate(recordedOn) ? '' : date
  return {
    vital_name,
    value,
    unit,
    normal_range: '',
    notes: joinFilled([others, annotationText(observation.note), otherDate], '\n'),
    ...conceptCodes(concept),
  }
}
