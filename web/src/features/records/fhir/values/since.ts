// When something began.
import type { AllergyIntolerance, Condition, FamilyMemberHistoryCondition, Observation } from 'fhir/r4'
import { formatFhirDate } from './dates'
import { rangeUnit, rangeValue } from './observed-value'
import { joinFilled, trimmed } from './plain'
import { durationText } from './timing'

/** A period that has ended names its end too. */
export function effectiveDateOf(resource: object): string {
  const { effectiveDateTime, effectiveInstant, effectivePeriod } = resource as Pick<
    Observation,
    'effectiveDateTime' | 'effectiveInstant' | 'effectivePeriod'
  >
  const end = formatFhirDate(effectivePeriod?.end)
  // A single moment wins over a period. A period from 2024-03-05 to 2024-03-09 gives "05 Mar 2024
  // until 09 Mar 2024". The result is empty without any date text, which `withVisitDates` takes as
  // undated.
  return (
    formatFhirDate(effectiveDateTime ?? effectiveInstant) ||
    joinFilled([formatFhirDate(effectivePeriod?.start), end && `until ${end}`], ' ')
  )
}

/** An age says so, or "Since: 5 years" would be a duration. */
export function onsetText(resource: AllergyIntolerance | Condition | FamilyMemberHistoryCondition): string {
  const { onsetPeriod, onsetAge, onsetRange, onsetString } = resource
  // An age of 5 with the unit code "a" becomes "5 years" here and "age 5 years" below.
  const age = durationText(onsetAge) || joinFilled([rangeValue(onsetRange), rangeUnit(onsetRange)], ' ')
  // A calendar date wins over an age, and an age over free text. Where `onsetDateTime` is absent,
  // the `in` test gives false, which `formatFhirDate` turns into an empty string.
  return (
    formatFhirDate('onsetDateTime' in resource && resource.onsetDateTime) ||
    formatFhirDate(onsetPeriod?.start) ||
    (age && `age ${age}`) ||
    trimmed(onsetString) ||
    effectiveDateOf(resource)
  )
}
