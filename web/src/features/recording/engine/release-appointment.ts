import { fieldText } from '@common/outside-data.ts'
import { getFirestoreDb } from '@/core/realtime'
import { withAuthRetry } from '@/core/request'
import { changeSession, isRecordingEndable, sessionOf, useAppStore } from '@/core/store'
import { getAppointmentIdForSession, unlinkSessionFromAppointment } from './appointment-scribe-sessions'
import { scribeService } from './scribe-service'

/**
 * Clears the queue's appointment if its session never started recording. Otherwise it would block the queue's
 * record buttons, and be completed by the next patient's recording.
 */
export function releaseUnrecordedAppointment(sessionId: string): void {
  const { queueRecordingAppointmentId, setQueueRecordingAppointmentId } = useAppStore.getState()
  const isOwn = getAppointmentIdForSession(sessionId) === queueRecordingAppointmentId
  if (isOwn && !isRecordingEndable(sessionOf(sessionId))) setQueueRecordingAppointmentId(null)
}

/**
 * Call when a patient has been linked to a session. If it was opened from the queue card of somebody else, they are still
 * waiting: the session must neither complete their appointment nor belong to their encounter.
 */
export async function releaseAppointmentOfAnother(sessionId: string, patientOid: string): Promise<void> {
  const appointmentId = getAppointmentIdForSession(sessionId)
  if (!appointmentId) return
  try {
    const [db, { doc, getDoc }] = await Promise.all([getFirestoreDb(), import('firebase/firestore')])
    const expectedOid = fieldText((await getDoc(doc(db, 'appointments', appointmentId))).get('patient_oid'))
    const session = sessionOf(sessionId)
    if (!expectedOid || expectedOid === patientOid || session?.patient_details?.oid !== patientOid) return
    const additional_data = { ...session.additional_data, a_id: undefined, encounter_id: undefined }
    changeSession(sessionId, { additional_data })
    const store = useAppStore.getState()
    if (store.queueRecordingAppointmentId === appointmentId) store.setQueueRecordingAppointmentId(null)
    void unlinkSessionFromAppointment(appointmentId, sessionId)
    await withAuthRetry(
      () => scribeService.patchSessionStatus({ additional_data }, sessionId),
      'release appointment',
    )
  } catch (error) {
    console.error('Failed to release the appointment of another patient:', error)
  }
}
