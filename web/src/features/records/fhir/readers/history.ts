// Diagnoses and the rows of the medical history. Each reader returns null for a resource without a name.
import type { AllergyIntolerance, Condition, FamilyMemberHistory, Procedure } from 'fhir/r4'
import type { SectionRow } from '../types'
import {
  annotationText,
  conceptCodes,
  conceptDisplay,
  firstCodeOf,
  mdbCodeOf,
  quantityText,
  snomedCodeOf,
} from '../values/concepts'
import { formatFhirDate } from '../values/dates'
import { capitalised, filledFields, joinFilled, listOf, objectsOf, trimmed } from '../values/plain'
import { effectiveDateOf } from './observations'

const SEVERITY_BY_SNOMED_CODE = new Map([
  ['24484000', 'Severe'],
  ['6736007', 'Moderate'],
  ['255604002', 'Mild'],
])

const ALLERGY_CATEGORY_LABELS = new Map([
  ['food', 'Food'],
  ['environment', 'Environment'],
  ['biologic', 'Biologic'],
])

const CRITICALITY_LABELS = new Map([
  ['high', 'High'],
  ['low', 'Low'],
  ['unable-to-assess', 'Unable to assess'],
])

const onsetText = (condition: Condition) =>
  formatFhirDate(condition.onsetDateTime) ||
  formatFhirDate(condition.onsetPeriod?.start) ||
  quantityText(condition.onsetAge) ||
  trimmed(condition.onsetString) ||
  effectiveDateOf(condition)

function conditionPresence({ clinicalStatus, verificationStatus }: Condition | AllergyIntolerance): string {
  const verification = firstCodeOf(verificationStatus)
  if (verification === 'refuted') return 'no'
  const isActive = ['active', 'recurrence', 'relapse'].includes(firstCodeOf(clinicalStatus))
  return isActive || verification === 'confirmed' ? 'yes' : ''
}

export function toDiagnosisRow(condition: Condition): SectionRow | null {
  const { code, severity, verificationStatus, clinicalStatus } = condition
  const diagnosis = conceptDisplay(code)
  if (!diagnosis) return null
  // A status often has a code only, and a refuted diagnosis must never read as active.
  const refuted = firstCodeOf(verificationStatus) === 'refuted' ? 'refuted' : ''
  return {
    diagnosis,
    diagnosis_id: mdbCodeOf(code),
    nalvo_code: mdbCodeOf(code),
    icd10_code: '',
    icd10_name: '',
    snomed_code: snomedCodeOf(code),
    status: capitalised(conceptDisplay(verificationStatus) || refuted || conceptDisplay(clinicalStatus)),
    ...filledFields({
      since: onsetText(condition),
      severity: SEVERITY_BY_SNOMED_CODE.get(snomedCodeOf(severity)) ?? conceptDisplay(severity),
      notes: annotationText(condition.note),
    }),
  }
}

export function toConditionRow(resource: Condition): SectionRow | null {
  const condition = conceptDisplay(resource.code)
  if (!condition) return null
  return {
    condition,
    category: 'condition',
    status: conditionPresence(resource),
    since: onsetText(resource),
    note: annotationText(resource.note),
    diagnosis_id: mdbCodeOf(resource.code),
    ...conceptCodes(resource.code),
  }
}

export function toPastProcedureRow(procedure: Procedure): SectionRow | null {
  const condition = conceptDisplay(procedure.code)
  if (!condition) return null
  return {
    condition,
    category: 'past_procedure',
    status: '',
    since: formatFhirDate(procedure.performedDateTime ?? procedure.performedPeriod?.start),
    note: annotationText(procedure.note),
    procedure_id: mdbCodeOf(procedure.code),
    ...conceptCodes(procedure.code),
  }
}

export function toAllergyRow(allergy: AllergyIntolerance): SectionRow | null {
  const condition = conceptDisplay(allergy.code)
  if (!condition) return null
  const categories = listOf(allergy.category)
  const isDrug = categories.includes('medication')
  const criticality = trimmed(allergy.criticality)
  const reactions = objectsOf(allergy.reaction).map(({ manifestation, description, severity }) => {
    const text = joinFilled(objectsOf(manifestation).map(conceptDisplay), ', ') || trimmed(description)
    return text && trimmed(severity) ? `${text} (${trimmed(severity)})` : text
  })
  return {
    condition,
    category: isDrug ? 'drug_allergy' : 'other_allergy',
    status: conditionPresence(allergy),
    reaction: joinFilled(reactions, '; '),
    criticality: CRITICALITY_LABELS.get(criticality) ?? criticality,
    allergen_type: joinFilled(
      categories.map((category) => ALLERGY_CATEGORY_LABELS.get(category)),
      ', ',
    ),
    since: formatFhirDate(allergy.onsetDateTime) || trimmed(allergy.onsetString),
    note: annotationText(allergy.note),
    [isDrug ? 'medication_id' : 'allergy_id']: mdbCodeOf(allergy.code),
    ...conceptCodes(allergy.code),
  }
}

/** One row for each named condition of the relative. */
export const toFamilyHistoryRows = (history: FamilyMemberHistory): SectionRow[] =>
  objectsOf(history.condition)
    .filter(({ code }) => conceptDisplay(code))
    .map(({ code, outcome, onsetAge, onsetPeriod, onsetString, note }) => ({
      condition: conceptDisplay(code),
      category: 'family_history',
      relation: conceptDisplay(history.relationship),
      status: conceptDisplay(outcome),
      since: quantityText(onsetAge) || formatFhirDate(onsetPeriod?.start) || trimmed(onsetString),
      note: joinFilled([annotationText(note), annotationText(history.note)], '. '),
      diagnosis_id: mdbCodeOf(code),
      ...conceptCodes(code),
    }))
