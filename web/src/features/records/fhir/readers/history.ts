// Diagnoses and the rows of the medical history. Each reader returns null for a resource without a name.
import type { AllergyIntolerance, Condition, FamilyMemberHistory, Procedure } from 'fhir/r4'
import type { SectionRow } from '../types'
import {
  annotationText,
  atSite,
  conceptCodes,
  conceptText,
  firstCodeOf,
  mdbCodeOf,
  qualified,
  snomedCodeOf,
} from '../values/concepts'
import { formatFhirDate } from '../values/dates'
import { capitalised, filledFields, joinFilled, listOf, objectsOf, trimmed } from '../values/plain'
import { onsetText } from '../values/since'

/**
 * A severity with another code, or with none, is shown by its own text.
 */
const SEVERITY_BY_SNOMED_CODE = new Map([
  ['24484000', 'Severe'],
  ['6736007', 'Moderate'],
  ['255604002', 'Mild'],
])

/**
 * "medication" has no label here, because toAllergyRow expresses it through the row's category,
 * "drug_allergy".
 */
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

/** Not yet a diagnosis. */
const TENTATIVE = ['differential', 'provisional', 'unconfirmed']
const PAST = ['inactive', 'remission', 'resolved']

/**
 * The order of the checks decides. Doubt comes before activity, so a provisional condition that is
 * also active gives "Provisional" and not "yes". The result is empty if neither status says
 * anything usable.
 */
function conditionPresence({ clinicalStatus, verificationStatus }: Condition | AllergyIntolerance): string {
  const verification = firstCodeOf(verificationStatus)
  if (verification === 'refuted') return 'no'
  if (TENTATIVE.includes(verification)) return capitalised(conceptText(verificationStatus))
  const clinical = firstCodeOf(clinicalStatus)
  if (PAST.includes(clinical)) return capitalised(conceptText(clinicalStatus))
  const isActive = ['active', 'recurrence', 'relapse'].includes(clinical)
  // A confirmed condition without a clinical status counts as present. One that is confirmed but
  // resolved has already returned above.
  return isActive || verification === 'confirmed' ? 'yes' : ''
}

/** Such as "Differential" or "Confirmed, resolved". */
function diagnosisStatus({ verificationStatus, clinicalStatus }: Condition): string {
  const [verification, clinical] = [conceptText(verificationStatus), conceptText(clinicalStatus)]
  // The second test catches a status that is given only as text, without a code.
  const isActive = firstCodeOf(clinicalStatus) === 'active' || /^active$/i.test(clinical)
  const isRefuted = firstCodeOf(verificationStatus) === 'refuted'
  if (!verification) return capitalised(clinical)
  // "Confirmed" with "Resolved" gives "Confirmed, resolved", but with "Active" only "Confirmed",
  // as activity is taken for granted. A refuted diagnosis drops the clinical part, which would
  // contradict it.
  return capitalised(joinFilled([verification, isActive || isRefuted ? '' : clinical.toLowerCase()], ', '))
}

/**
 * Makes the row for the list of diagnoses, where the status is worded by diagnosisStatus. The
 * ICD-10 columns stay blank even if the resource has such a code.
 */
export function toDiagnosisRow(condition: Condition): SectionRow | null {
  const { severity } = condition
  // The site is part of the concept from here on, so the name and the codes below are both read
  // from the combined concept.
  const code = atSite(condition.code, condition.bodySite)
  const diagnosis = conceptText(code)
  if (!diagnosis) return null
  return {
    diagnosis,
    diagnosis_id: mdbCodeOf(code),
    nalvo_code: mdbCodeOf(code),
    icd10_code: '',
    icd10_name: '',
    snomed_code: snomedCodeOf(code),
    status: diagnosisStatus(condition),
    ...filledFields({
      since: onsetText(condition),
      severity: SEVERITY_BY_SNOMED_CODE.get(snomedCodeOf(severity)) ?? conceptText(severity),
      notes: annotationText(condition.note),
    }),
  }
}

/**
 * The same kind of resource as in toDiagnosisRow, but as a row of the history: its status answers
 * whether the patient has it, such as "yes", "no" or "Resolved".
 */
export function toConditionRow(resource: Condition): SectionRow | null {
  const code = atSite(resource.code, resource.bodySite)
  const condition = conceptText(code)
  if (!condition) return null
  return {
    condition,
    category: 'condition',
    status: conditionPresence(resource),
    since: onsetText(resource),
    note: annotationText(resource.note),
    diagnosis_id: mdbCodeOf(code),
    ...conceptCodes(code),
  }
}

/**
 * Statuses that must show, since the row would otherwise read as a procedure that was carried out.
 * "completed" is not listed and adds nothing to the name.
 */
const UNFINISHED_STATUS_LABELS = new Map<string, string>([
  ['preparation', 'planned'],
  ['in-progress', 'in progress'],
  ['on-hold', 'on hold'],
  ['stopped', 'stopped'],
])

/**
 * The state of an unfinished procedure goes into its name through `qualified`, and the status
 * column stays empty. The date is the exact one, else the start of the period, else the free text.
 */
export function toPastProcedureRow(procedure: Procedure): SectionRow | null {
  const status = UNFINISHED_STATUS_LABELS.get(procedure.status) ?? ''
  const code = qualified(atSite(procedure.code, procedure.bodySite), status)
  const condition = conceptText(code)
  if (!condition) return null
  return {
    condition,
    category: 'past_procedure',
    status: '',
    since:
      formatFhirDate(procedure.performedDateTime ?? procedure.performedPeriod?.start) ||
      trimmed(procedure.performedString),
    note: annotationText(procedure.note),
    procedure_id: mdbCodeOf(code),
    ...conceptCodes(code),
  }
}

export function toAllergyRow(allergy: AllergyIntolerance): SectionRow | null {
  // Some systems name the substance only in the reaction
  const { substance } = objectsOf(allergy.reaction).find((one) => one.substance) ?? {}
  // The code wins if it has any text. Otherwise the first substance found among the reactions
  // names the allergy, and its codes are used as well.
  const code = conceptText(allergy.code) ? allergy.code : substance
  const condition = conceptText(code)
  if (!condition) return null
  const categories = listOf(allergy.category)
  // One "medication" among several categories is enough. It decides both the category of the row
  // and whether the id is stored as `medication_id` or `allergy_id`.
  const isDrug = categories.includes('medication')
  // A value without a label in CRITICALITY_LABELS is shown as it came.
  const criticality = trimmed(allergy.criticality)
  const reactions = objectsOf(allergy.reaction).map(({ manifestation, description, severity }) => {
    const text = joinFilled(objectsOf(manifestation).map(conceptText), ', ') || trimmed(description)
    // "Rash" with the severity "mild" becomes "Rash (mild)". A severity without a manifestation or
    // description is dropped, as it would describe nothing.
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
    since: onsetText(allergy),
    note: annotationText(allergy.note),
    [isDrug ? 'medication_id' : 'allergy_id']: mdbCodeOf(code),
    ...conceptCodes(code),
  }
}

/** One row for each named condition of the relative, or one for what is only a note. */
export function toFamilyHistoryRows({ relationship, condition, note }: FamilyMemberHistory): SectionRow[] {
  // This note is about the relative as a whole. It is repeated in the row of each illness, after
  // the illness's own note.
  const text = annotationText(note)
  const common = { category: 'family_history', relation: conceptText(relationship) }
  const named = objectsOf(condition).filter(({ code }) => conceptText(code))
  // With no named illness, the note itself stands in the place of the condition. Without a note
  // either, the result is an empty list.
  if (named.length === 0 && text) return [{ condition: text, ...common }]
  return named.map((illness) => ({
    condition: conceptText(illness.code),
    ...common,
    status: conceptText(illness.outcome),
    since: onsetText(illness),
    note: joinFilled([annotationText(illness.note), text], '. '),
    diagnosis_id: mdbCodeOf(illness.code),
    ...conceptCodes(illness.code),
  }))
}
