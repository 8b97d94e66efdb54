import { startOfDay } from '@common/local-day.ts'
import { fieldText } from '@common/outside-data.ts'
import { parseServiceTime } from '@common/service-time.ts'
import { withAuthRetry } from '@/core/request'
import { changeSession, sessionOf, useAppStore, type SessionPatient } from '@/core/store'
import { toast } from '@/core/ui'
import { readWaitingAppointments, type QueueAppointment } from '@/features/queue'
import {
  getAppointmentIdForSession,
  linkSessionToAppointment,
  loadSessionDetails,
  markSessionCompleted,
  scribeService,
  unlinkSessionFromAppointment,
} from '@/features/recording/engine'

/**
 * Call when a patient has been linked to a session. If it was opened from somebody else's queue card although the patient
 * waits in the queue too, that was the wrong card, and the session moves to the patient's own appointment. A patient
 * without one was booked under a relative's name. A session that was opened without a card stays without an appointment.
 */
export async function moveToOwnAppointment(sessionId: string, patientOid: string): Promise<void> {
  const openedId = getAppointmentIdForSession(sessionId)
  if (!openedId && !startedToday(sessionId)) return
  try {
    // It may be from a colleague's queue, while the patient waits there or in the doctor's own
    const doctor = fieldText(sessionOf(sessionId)?.additional_data['doctor_id'])
    const waiting = await readWaitingAppointments(openedId, doctor)
    const opened = waiting.find(({ id }) => id === openedId)
    const allOwn = waiting.filter(({ patient_oid }) => patient_oid === patientOid)
    // On a second visit of the day, the first has its session already
    const own = allOwn.find(({ scribe_sessions }) => scribe_sessions.length === 0) ?? allOwn[0]
    const session = sessionOf(sessionId)
    if (!own || session?.patient_details?.oid !== patientOid) return
    if (!openedId) return await warnOfPreparedSession(own, session.patient_details)
    if (!opened || opened.patient_oid === patientOid) return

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
    await warnOfPreparedSession(own, session.patient_details)
  } catch (error) {
    console.error("Failed to move the session to the patient's own appointment:", error)
  }
}

const startedToday = (sessionId: string) =>
  (parseServiceTime(sessionOf(sessionId)?.created_at) ?? new Date()) >= startOfDay()

/** A nurse may have prepared the visit on the patient's card, in a session that the doctor doesn't see now. */
async function warnOfPreparedSession(
  { scribe_sessions: [prepared] }: QueueAppointment,
  patient: SessionPatient,
) {
  if (!prepared || prepared.completed) return
  await loadSessionDetails(prepared.txn_id)
  const other = sessionOf(prepared.txn_id)
  // The front desk may have swapped two patients
  if (other?.patient_details?.oid !== patient.oid || other.context.length + other.documents.length === 0)
    return
  toast.warning(`${patient.username}'s visit was prepared in another session`, {
    id: `prepared-${prepared.txn_id}`,
    description: 'What was typed there is not shown here. You can read it under "Sessions".',
    untilDismissed: true,
  })
}
