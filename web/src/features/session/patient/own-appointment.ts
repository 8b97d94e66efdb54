import { fieldText } from '@common/outside-data.ts'
import { withAuthRetry } from '@/core/request'
import { changeSession, sessionOf, useAppStore } from '@/core/store'
import { readWaitingAppointments } from '@/features/queue'
import {
  getAppointmentIdForSession,
  linkSessionToAppointment,
  markSessionCompleted,
  scribeService,
  unlinkSessionFromAppointment,
} from '@/features/recording/engine'

/**
 * Call when a patient has been linked to a session. If its appointment is somebody else's and the patient has one of
 * their own, the session moves there. Call with `isNewVisit` when the session replaces one of an earlier day, whose
 * appointment may have passed.
 */
export async function moveToOwnAppointment(
  sessionId: string,
  patientOid: string,
  isNewVisit = false,
): Promise<void> {
  const openedId = getAppointmentIdForSession(sessionId)
  if (!openedId) return
  try {
    // The opened appointment may be from a colleague's queue
    const doctor = fieldText(sessionOf(sessionId)?.additional_data['doctor_id'])
    const waiting = await readWaitingAppointments(openedId, doctor)
    const opened = waiting.find(({ id }) => id === openedId)
    const allOwn = waiting.filter(({ patient_oid }) => patient_oid === patientOid)
    // A patient with two visits on a day: the first one's appointment has a session already
    const own = allOwn.find(({ scribe_sessions }) => scribe_sessions.length === 0) ?? allOwn[0]
    const session = sessionOf(sessionId)
    const isOthers = opened ? opened.patient_oid !== patientOid : isNewVisit
    if (!own || !isOthers) return
    if (session?.patient_details?.oid !== patientOid) return

    const additional_data = { ...session.additional_data, a_id: own.id, encounter_id: own.encounter_id }
    changeSession(sessionId, { additional_data, tele_link: own.tele_link })
    const store = useAppStore.getState()
    if (store.queueRecordingAppointmentId === openedId) store.setQueueRecordingAppointmentId(own.id)
    await Promise.all([
      unlinkSessionFromAppointment(openedId, sessionId),
      linkSessionToAppointment(own.id, sessionId),
      withAuthRetry(
        () => scribeService.patchSessionStatus({ additional_data }, sessionId),
        'patch appointment',
      ),
    ])
    if (sessionOf(sessionId)?.phase === 'output') await markSessionCompleted(own.id, sessionId)
  } catch (error) {
    console.error("Failed to move the session to the patient's own appointment:", error)
  }
}
