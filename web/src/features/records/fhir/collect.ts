// Reads each resource into the list of its section.
import type { Encounter, FhirResource } from 'fhir/r4'
import type { BucketResources, ResourceBucket } from './classify'
import { customSectionItems, customSectionTitle, planTexts } from './readers/care-plans'
import {
  toAllergyRow,
  toConditionRow,
  toDiagnosisRow,
  toFamilyHistoryRows,
  toPastProcedureRow,
} from './readers/history'
import { toLabResultRow } from './readers/lab-results'
import { toExaminationRow, toLifestyleRow, toSurveyNote, toSymptomItem } from './readers/observations'
import {
  toCurrentMedicationRow,
  toFollowUp,
  toLabInvestigationRow,
  toMedicationRow,
  toProcedureRow,
  toReferralRow,
} from './readers/orders'
import { toVitalRow } from './readers/vitals'
import type { BundledNames } from './referred-names'
import type { CustomSection, FollowUpPayload, SectionRow, SurveyNote, SymptomItem } from './types'
import { annotationText, findExtension } from './values/concepts'
import { calendarDaysBetween } from './values/dates'
import { trimmed } from './values/plain'

/**
 * Gives new lists at each call, so that two conversions share no rows. Most collectors take hold
 * of these arrays when they are created, so add to the arrays in place: an array that is replaced
 * later would miss their rows.
 */
export const nothingCollected = () => ({
  symptoms: [] as SymptomItem[],
  vitals: [] as SectionRow[],
  examination: [] as SectionRow[],
  diagnosis: [] as SectionRow[],
  history: [] as SectionRow[],
  medications: [] as SectionRow[],
  currentMedications: [] as SectionRow[],
  labInvestigations: [] as SectionRow[],
  labResults: [] as SectionRow[],
  procedures: [] as SectionRow[],
  referrals: [] as SectionRow[],
  advice: [] as string[],
  clinicalNotes: [] as string[],
  surveyNotes: [] as SurveyNote[],
  customSections: [] as CustomSection[],
  followUps: [] as FollowUpPayload[],
  /** One for each in-patient encounter or admission request, even if it is empty. */
  ipNotes: [] as string[],
  hasPlannedProcedures: false,
})

export type Collected = ReturnType<typeof nothingCollected>

interface CollectOptions {
  /**
   * The date from the header, or null if there is none. Vitals and follow-ups are read in relation
   * to it.
   */
  prescribedOn: string | null
  specialties: Map<string, string>
  names: BundledNames
  showCustomSections: boolean
}

/** Each returns the reason if the resource added nothing. */
type Collectors = { [Bucket in ResourceBucket]: (resource: BucketResources[Bucket]) => string | undefined }

/**
 * Turns "nothing to add" into a diagnostic: two values are appended and give undefined, while an
 * empty list leaves the target as it was and gives the reason.
 */
function addAll<T>(list: T[], values: T[], reason: string): string | undefined {
  list.push(...values)
  return values.length > 0 ? undefined : reason
}

/**
 * For readers that give one value or null.
 */
const add = <T>(list: T[], value: T | null, reason: string) => addAll(list, value ? [value] : [], reason)

/**
 * Takes the list and the reader now and the resource later, which gives a function of the shape
 * that Collectors needs. A null from the reader is reported as, for example, "Condition has no
 * display name".
 */
const named =
  <Resource extends FhirResource, T>(list: T[], read: (resource: Resource) => T | null) =>
  (resource: Resource) =>
    add(list, read(resource), `${resource.resourceType} has no display name`)

/**
 * The history bucket takes three types. What is neither a condition nor a procedure is an
 * observation, put there by its social-history category.
 */
function toHistoryRow(resource: BucketResources['history']): SectionRow | null {
  if (resource.resourceType === 'Condition') return toConditionRow(resource)
  return resource.resourceType === 'Procedure' ? toPastProcedureRow(resource) : toLifestyleRow(resource)
}

/** The stay that a discharge summary is about. Any other in-patient encounter advises an admission. */
const isPastStay = ({ period, hospitalization }: Encounter) =>
  Boolean(hospitalization?.dischargeDisposition) || (calendarDaysBetween(period?.start, period?.end) ?? 0) > 0

/**
 * Ties each bucket to its list and its reader. Rows keep the order in which the caller passes the
 * resources. Allergies and family history have buckets of their own but share the history list.
 */
export const collectorsInto = (found: Collected, options: CollectOptions): Collectors => ({
  symptoms: named(found.symptoms, toSymptomItem),
  vitals: named(found.vitals, (observation) => toVitalRow(observation, options.prescribedOn)),
  examination: named(found.examination, toExaminationRow),
  diagnosis: named(found.diagnosis, toDiagnosisRow),
  history: named(found.history, toHistoryRow),
  allergies: named(found.history, toAllergyRow),
  medications: named(found.medications, (request) => toMedicationRow(request, options.names)),
  currentMedications: named(found.currentMedications, (statement) =>
    toCurrentMedicationRow(statement, options.names),
  ),
  labInvestigations: named(found.labInvestigations, toLabInvestigationRow),
  procedures: named(found.procedures, toProcedureRow),
  referral: named(found.referrals, (request) => toReferralRow(request, options.specialties)),
  // Has its own reason because a null from this reader means a missing value, not a missing name.
  labResults: (observation) =>
    add(
      found.labResults,
      toLabResultRow(observation, options.names),
      'Observation "laboratory" has no value to show as a lab result',
    ),
  // The caller later puts the written sections of the letters in front of these notes, in the same
  // array.
  notes: (observation) =>
    add(found.surveyNotes, toSurveyNote(observation), 'Observation "survey" has no text to show as a note'),
  advice: (plan) => addAll(found.advice, planTexts(plan), 'CarePlan advice has no text'),
  clinicalNote: (plan) => addAll(found.clinicalNotes, planTexts(plan), 'CarePlan clinical note has no text'),
  followUp: (appointment) =>
    add(found.followUps, toFollowUp(appointment, options.prescribedOn), 'Appointment has no start date'),

  // Classification lets a revoked request through, so it is stopped here. Otherwise the note is
  // added even without text, since the number of entries shows that an admission was advised.
  ipAdmission({ status, note }) {
    if (status === 'revoked') return 'ServiceRequest has the status "revoked"'
    found.ipNotes.push(annotationText(note))
    return undefined
  },
  // One resource can give several rows, one relative's conditions for example, so the reader
  // returns a list and only an empty one gives a reason.
  familyHistory(history) {
    const rows = toFamilyHistoryRows(history)
    found.history.push(...rows)
    return rows.length > 0 ? undefined : 'FamilyMemberHistory has no condition'
  },
  // The title is read before the option is tested because both reasons quote it. With custom
  // sections switched off, even a plan that has notes returns a reason, and the caller then counts
  // it as unread.
  customSection(plan) {
    const [title, items] = [customSectionTitle(plan), customSectionItems(plan)]
    if (!options.showCustomSections) return `custom section "${title}" is a doctor-tool section; not shown`
    return add(
      found.customSections,
      items.length > 0 ? { title, items } : null,
      `custom section "${title}" has no notes`,
    )
  },
  header(resource) {
    // Other header resources end here without a reason, so they cause no diagnostic.
    if (resource.resourceType !== 'Encounter' || resource.class?.code !== 'IMP') return undefined
    const notes = findExtension(resource, 'ipd_notes')
    const planned = findExtension(resource, 'planned_procedures')
    // A past stay is left out only if it has neither extension. A stay from 3 to 5 March spans two
    // calendar days and counts as past. One that starts and ends on the same day doesn't, unless
    // it has a discharge disposition.
    if (!notes && !planned && isPastStay(resource)) return undefined
    // Put at the front, so the encounter's note comes before those of admission requests,
    // whichever was read first. It is added even when blank.
    found.ipNotes.unshift(trimmed(notes?.valueString))
    found.hasPlannedProcedures = planned?.valueBoolean === true
    return undefined
  },
})
