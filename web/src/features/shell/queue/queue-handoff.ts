/*
 * Turns an appointment and its patient into the data from which a new session is made. The doctor
 * and clinic are resolved from the clinics passed in, and the patient's fields are renamed to the
 * session's.
 */
import type { PendingQueueHandoff } from '@/core/store'
import type { Clinic, PatientSummary, QueueAppointment } from '@/features/queue'
import { doctorAndClinicOf } from './queue-selection'

/** An appointment with its patient, once the directory has responded. */
export interface QueueItem extends QueueAppointment {
  /**
   * If undefined, handoffOf passes on a null patient, even when the appointment has a patient ID.
   */
  patientInfo: PatientSummary | undefined
}

/**
 * Returns an empty text for a nameless patient, so that callers can add their own placeholder.
 */
export const patientNameOf = (patient: PatientSummary | undefined) =>
  patient?.fullName || patient?.firstName || ''

/** What the appointment's new session gets. */
export const handoffOf = (item: QueueItem, clinics: Clinic[]): PendingQueueHandoff => ({
  appointmentId: item.id,
  encounterId: item.encounter_id,
  ...doctorAndClinicOf(item.doctor_oid, clinics),
  patient: item.patientInfo
    ? {
        oid: item.patient_oid,
        username: patientNameOf(item.patientInfo),
        age: item.patientInfo.age,
        biologicalSex: item.patientInfo.gender ?? '',
        mobile: item.patientInfo.mobile,
      }
    : null,
  teleLink: item.tele_link,
  partnerSource: item.partner_meta?.source ?? null,
  partnerConversationId: item.partner_meta?.conversation_id ?? null,
})
