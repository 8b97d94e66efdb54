import { useAppStore, type PendingQueueHandoff } from '@/core/store'
import type { Clinic, PatientSummary, QueueAppointment } from '@/features/queue'
import { doctorAndClinicOf } from './queue-selection'

/** An appointment with its patient, once the directory has responded. */
export interface QueueItem extends QueueAppointment {
  patientInfo: PatientSummary | undefined
}

export const patientNameOf = (patient: PatientSummary | undefined) =>
  patient?.fullName || patient?.firstName || ''

/** Leaves the current session, and passes the patient to the next one. */
export function handOff(item: QueueItem, clinics: Clinic[]): PendingQueueHandoff {
  const { patientInfo, partner_meta } = item
  const handoff: PendingQueueHandoff = {
    appointmentId: item.id,
    encounterId: item.encounter_id,
    ...doctorAndClinicOf(item.doctor_oid, clinics),
    patient: patientInfo
      ? {
          oid: item.patient_oid,
          username: patientNameOf(patientInfo),
          age: patientInfo.age,
          biologicalSex: patientInfo.gender ?? '',
          mobile: patientInfo.mobile,
        }
      : null,
    teleLink: item.tele_link,
    partnerSource: partner_meta?.source ?? null,
    partnerConversationId: partner_meta?.conversation_id ?? null,
  }
  const store = useAppStore.getState()
  store.setPendingQueueHandoff(handoff)
  store.setAutoStartRecording(false)
  store.clearStore()
  // After clearStore, which resets the tab.
  store.setSidebarActiveTab('my_queue')
  return handoff
}
