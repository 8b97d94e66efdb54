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
import type { FollowUpPayload, SectionRow } from '../types'
import { annotationText, conceptCodes, conceptDisplay, mdbCodeOf, quantityText } from '../values/concepts'
import { calendarDaysBetween, formatFhirDate } from '../values/dates'
import { dosageFields, dosageLine } from '../values/dosage'
import { filledFields, joinFilled, listOf, objectsOf, trimmed } from '../values/plain'
import { effectiveDateOf } from './observations'

const INACTIVE_STATUS_LABELS = new Map([
  ['stopped', 'stopped'],
  ['cancelled', 'cancelled'],
  ['revoked', 'cancelled'],
  ['on-hold', 'on hold'],
  ['not-taken', 'not taken'],
])

const withStatus = (name: string, status: string) =>
  name && INACTIVE_STATUS_LABELS.has(status) ? `${name} (${INACTIVE_STATUS_LABELS.get(status)})` : name

/**
 * What was ordered. An order that is not in force says so in its name and loses its codes: with them a note
 * would merge it into an active row, and publish it as a new order.
 */
const orderedItem = (concept: CodeableConcept | undefined, status: string): CodeableConcept | undefined =>
  INACTIVE_STATUS_LABELS.has(status) ? { text: withStatus(conceptDisplay(concept), status) } : concept

function drugFields({ medicationCodeableConcept, status }: MedicationRequest | MedicationStatement) {
  const drug = orderedItem(medicationCodeableConcept, status)
  const drug_name = conceptDisplay(drug)
  return drug_name ? { drug_name, medication_id: mdbCodeOf(drug), ...conceptCodes(drug) } : null
}

const withFurtherDosages = (notes: string, further: Dosage[]) =>
  joinFilled([notes, ...further.map(dosageLine)], '\n')

export function toMedicationRow(request: MedicationRequest): SectionRow | null {
  const drug = drugFields(request)
  if (!drug) return null
  const [first, ...further] = objectsOf(request.dosageInstruction)
  const notes = trimmed(first?.text ?? first?.patientInstruction ?? annotationText(request.note))
  return {
    ...drug,
    ...dosageFields(first),
    quantity: quantityText(request.dispenseRequest?.quantity),
    notes: withFurtherDosages(notes, further),
  }
}

export function toCurrentMedicationRow(statement: MedicationStatement): SectionRow | null {
  const drug = drugFields(statement)
  if (!drug) return null
  const [first, ...further] = objectsOf(statement.dosage)
  return {
    ...drug,
    ...dosageFields(first, trimmed(first?.text)),
    quantity: '',
    notes: withFurtherDosages(annotationText(statement.note) || trimmed(first?.patientInstruction), further),
    ...filledFields({ since: effectiveDateOf(statement) }),
  }
}

export function toLabInvestigationRow(request: ServiceRequest): SectionRow | null {
  const test = orderedItem(request.code, request.status)
  const investigation = conceptDisplay(test)
  if (!investigation) return null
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
  const procedure = orderedItem(request.code, request.status)
  const procedure_name = conceptDisplay(procedure)
  if (!procedure_name) return null
  const { occurrenceDateTime, occurrenceTiming, occurrencePeriod } = request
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

const PRACTITIONER_REFERENCE = /^Practitioner(Role)?\/./

/** `specialties` is keyed by the practitioner's reference. */
export function toReferralRow(request: ServiceRequest, specialties: Map<string, string>): SectionRow | null {
  const performers = objectsOf(request.performer)
  const doctor = performers.find(
    ({ display, reference }) => trimmed(display) && (!reference || PRACTITIONER_REFERENCE.test(reference)),
  )
  const referred_to = trimmed(request.code?.text) || conceptDisplay(request.code) || trimmed(doctor?.display)
  if (!referred_to) return null
  return {
    referred_to: withStatus(referred_to, request.status),
    specialty: performers.map(({ reference = '' }) => specialties.get(reference)).find(Boolean) ?? '',
    phone: '',
    hospital: '',
    notes: annotationText(request.note),
    ...conceptCodes(orderedItem(request.code, request.status)),
  }
}

/** Null without a date. */
export function toFollowUp(appointment: Appointment, prescribedOn: string | null): FollowUpPayload | null {
  const date = trimmed(appointment.start ?? appointment.requestedPeriod?.[0]?.start)
  if (!date) return null
  const description = trimmed(appointment.description)
  const days = calendarDaysBetween(prescribedOn, date) ?? 0
  const dayCount = days > 0 ? counted(days, 'day') : ''
  const interval = description && description !== date ? description : dayCount
  return { date, interval, notes: trimmed(appointment.comment) }
}
