// Medicines, requests and the follow-up. Each reader returns null for a resource without a name.
import type {
  Appointment,
  CodeableConcept,
  Dosage,
  MedicationRequest,
  MedicationStatement,
  ServiceRequest,
} from 'fhir/r4'
import { counted } from '@common/counted.ts'
import type { MedicationCells } from '../columns'
import { medicineOf, type BundledNames } from '../referred-names'
import type { FollowUpPayload, SectionRow } from '../types'
import {
  annotationText,
  atSite,
  conceptCodes,
  conceptDisplay,
  conceptText,
  mdbCodeOf,
  qualified,
  quantityText,
} from '../values/concepts'
import { calendarDaysBetween, formatFhirDate } from '../values/dates'
import { dosageFields, dosageLine, dosageSteps } from '../values/dosage'
import { filledFields, joinFilled, listOf, objectsOf, trimmed } from '../values/plain'
import { effectiveDateOf } from '../values/since'

/**
 * One map serves the medication and the service request readers, so its keys mix the status codes
 * of several resource types. A status without an entry, such as "active", adds nothing to the
 * name.
 */
const INACTIVE_STATUS_LABELS = new Map([
  ['stopped', 'stopped'],
  ['cancelled', 'cancelled'],
  ['revoked', 'cancelled'],
  ['on-hold', 'on hold'],
  ['not-taken', 'not taken'],
  ['draft', 'draft'],
  ['intended', 'planned'],
])

/**
 * For a name that is already plain text, where orderedItem needs a concept: "Cardiology" with the
 * status "revoked" becomes "Cardiology (cancelled)".
 */
const withStatus = (name: string, status: string) =>
  INACTIVE_STATUS_LABELS.has(status) ? `${name} (${INACTIVE_STATUS_LABELS.get(status)})` : name

/** What was ordered. An order that is not in force says so in its name. */
const orderedItem = (concept: CodeableConcept | undefined, status: string): CodeableConcept | undefined =>
  qualified(concept, INACTIVE_STATUS_LABELS.get(status) ?? '')

/**
 * The site is joined to the code first, so that the status qualifies the item together with its
 * site.
 */
const orderedAtSite = ({ code, bodySite, status }: ServiceRequest) =>
  orderedItem(atSite(code, bodySite), status)

const drugFields = (drug: CodeableConcept | undefined) => ({
  drug_name: conceptText(drug),
  medication_id: mdbCodeOf(drug),
  ...conceptCodes(drug),
})

/** Each text once: the notes often repeat the instruction. */
const notesOf = (texts: (string | undefined)[], further: Dosage[]) =>
  joinFilled([...new Set(texts.map(trimmed)), ...further.map(dosageLine)], '\n')

/**
 * Returns a row even when the drug can't be named, unlike the readers of service requests below:
 * medicineOf then supplies "Unknown medicine".
 */
export function toMedicationRow(
  request: MedicationRequest,
  names: BundledNames,
): SectionRow & MedicationCells {
  // The first step fills the dosage columns of the row. Further steps have no columns of their
  // own, so notesOf writes each as a line of the notes. Without any step `first` is undefined,
  // hence the optional chaining.
  const [first, ...further] = dosageSteps(request.dosageInstruction)
  return {
    ...drugFields(orderedItem(medicineOf(request, names), request.status)),
    ...dosageFields(first),
    quantity: quantityText(request.dispenseRequest?.quantity),
    notes: notesOf([first?.text, first?.patientInstruction, annotationText(request.note)], further),
  }
}

export function toCurrentMedicationRow(
  statement: MedicationStatement,
  names: BundledNames,
): SectionRow & MedicationCells {
  // "completed" is labelled here and not in INACTIVE_STATUS_LABELS, because the other readers
  // share that map and would then mark their completed orders too.
  const { status } = statement
  const drug = medicineOf(statement, names)
  const [first, ...further] = dosageSteps(statement.dosage)
  const text = trimmed(first?.text)
  const dosage = dosageFields(first, text)
  const notes = [annotationText(statement.note), first?.patientInstruction]
  // The instruction text goes into the notes only if the frequency doesn't already begin with it;
  // otherwise the row would say it twice. An empty text counts as already shown, since every
  // string starts with the empty one. A statement has no dispense request to take a quantity from.
  return {
    ...drugFields(status === 'completed' ? qualified(drug, 'completed') : orderedItem(drug, status)),
    ...dosage,
    quantity: '',
    notes: notesOf(dosage.frequency.startsWith(text) ? notes : [text, ...notes], further),
    ...filledFields({ since: effectiveDateOf(statement) }),
  }
}

export function toLabInvestigationRow(request: ServiceRequest): SectionRow | null {
  const test = orderedAtSite(request)
  const investigation = conceptText(test)
  if (!investigation) return null
  // Only a timing can list several events: the first is the day of the test, the second that of
  // its repeat, and later ones are not shown. A request with a single date or a period has no
  // events, so `testOn` is undefined and the fallbacks below apply.
  const [testOn, repeatOn] = listOf(request.occurrenceTiming?.event)
  return {
    investigation,
    investigationId: mdbCodeOf(test),
    nalvoId: mdbCodeOf(test),
    ...conceptCodes(test),
    test_on: formatFhirDate(testOn ?? request.occurrenceDateTime ?? request.occurrencePeriod?.start),
    repeat_on: formatFhirDate(repeatOn),
    remarks: annotationText(request.note),
  }
}

export function toProcedureRow(request: ServiceRequest): SectionRow | null {
  const procedure = orderedAtSite(request)
  const procedure_name = conceptText(procedure)
  if (!procedure_name) return null
  const { occurrenceDateTime, occurrenceTiming, occurrencePeriod } = request
  // The row has one date and no repeat, so only the first event of a timing counts.
  const date = occurrenceDateTime ?? listOf(occurrenceTiming?.event)[0] ?? occurrencePeriod?.start
  return {
    procedure_name,
    timing: '',
    note: annotationText(request.note),
    ...filledFields({ date: formatFhirDate(date) }),
    procedure_id: mdbCodeOf(procedure),
    ...conceptCodes(procedure),
  }
}

/**
 * Anchored at the start and needs at least one character of an id: "Practitioner/12" and
 * "PractitionerRole/7" match, "Organization/3" and a full URL don't.
 */
const PRACTITIONER_REFERENCE = /^Practitioner(Role)?\/./

/** `specialties` is keyed by the practitioner's reference. */
export function toReferralRow(request: ServiceRequest, specialties: Map<string, string>): SectionRow | null {
  const performers = objectsOf(request.performer)
  // A performer without a reference is accepted on its display name alone. One whose reference
  // points to something else, such as an organisation, is passed over, so that it isn't taken for
  // the doctor.
  const doctor = performers.find(
    ({ display, reference }) => trimmed(display) && (!reference || PRACTITIONER_REFERENCE.test(reference)),
  )
  // What is asked for comes before who is asked: the doctor's name is used only if the code has
  // neither text nor display. The status is added after the check for null, so that it can't stand
  // in for a missing name.
  const referred_to = trimmed(request.code?.text) || conceptDisplay(request.code) || trimmed(doctor?.display)
  if (!referred_to) return null
  // The specialty comes from the first performer that has one in the map, which need not be the
  // doctor found above.
  return {
    referred_to: withStatus(referred_to, request.status),
    specialty: performers.map(({ reference = '' }) => specialties.get(reference)).find(Boolean) ?? '',
    phone: '',
    hospital: '',
    notes: joinFilled(
      [...objectsOf(request.reasonCode).map(conceptText), annotationText(request.note)],
      '\n',
    ),
    ...conceptCodes(orderedItem(request.code, request.status)),
  }
}

/** Null without a date. */
export function toFollowUp(appointment: Appointment, prescribedOn: string | null): FollowUpPayload | null {
  const date = trimmed(appointment.start ?? appointment.requestedPeriod?.[0]?.start)
  if (!date) return null
  const description = trimmed(appointment.description)
  const days = calendarDaysBetween(prescribedOn, date) ?? 0
  // A follow-up on the day of the prescription or before it, or one whose distance is unknown,
  // gets no day count. Seven days later, the count is made from 7.
  const dayCount = days > 0 ? counted(days, 'day') : ''
  // A description that only repeats the date says nothing about the interval, so the day count
  // replaces it.
  const interval = description && description !== date ? description : dayCount
  return { date, interval, notes: trimmed(appointment.comment) }
}
