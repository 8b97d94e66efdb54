import { startOfDay } from '@common/local-day.ts'
import { parseServiceTime } from '@common/service-time.ts'
import { isBlankSession, mayBeInRecord, sessionOf, useAppStore, type SessionPatient } from '@/core/store'
import { toast } from '@/core/ui'
import { hasVisitEnded, readAppointment } from '@/features/queue'
import {
  getAppointmentIdForSession,
  loadSessionDetails,
  sessionsBeingDeleted,
} from '@/features/recording/engine'
import { fetchPatientSessions } from '../patient-sessions'
import { hasContextLinks } from './context-links'
import { readContext, underSessions } from './move-preparation'

const isSince = (day: Date, time: unknown) => (parseServiceTime(time) ?? new Date()) >= day
const isToday = (time: unknown) => isSince(startOfDay(), time)

const toastId = (preparedId: string) => `prepared-${preparedId}`

/** Call when the doctor sees what was typed in a session. */
export const dismissPrepared = (sessionId: string) => toast.dismiss(toastId(sessionId))

/** On Friday evening, a doctor may prepare Monday's visits. */
const DAYS_BEFORE = 3

/**
 * Call when a session has got its patient. A nurse may have typed their allergies in another one: on their card, if the
 * doctor records without it, or in a "New Session", before the front desk had booked the visit or on the evening before.
 */
export async function warnIfPreparedElsewhere(sessionId: string, patient: SessionPatient): Promise<void> {
  if (!isToday(sessionOf(sessionId)?.created_at)) return
  const request = { sessionId, patientOid: patient.oid, count: 5 }
  const history = await fetchPatientSessions(request, "get the patient's other sessions")
  const firstDay = startOfDay()
  firstDay.setDate(firstDay.getDate() - DAYS_BEFORE)
  const others = history?.sessions.filter(({ created_at }) => isSince(firstDay, created_at)) ?? []
  for (const { txn_id } of others) {
    if ((await isPrepared(txn_id, patient.oid)) && (await isForToday(txn_id, sessionId))) {
      const mention = `${txn_id} ${sessionId}`
      if (!mentioned.has(mention))
        toast.warning(`${patient.username}'s visit was prepared in another session`, {
          id: toastId(txn_id),
          description: `What was typed or attached there is not shown here. You can read it ${underSessions()}.`,
          untilDismissed: true,
        })
      mentioned.add(mention)
    }
    // The newest come first: what is older was typed for this recorded visit, or an earlier one
    else if ((sessionOf(txn_id)?.phase ?? 'idle') !== 'idle') break
  }
  // The doctor may have typed in a "New Session", and then started the patient's card
  const typed = typedWithoutPatient().filter((id) => !mentioned.has(id) && isToday(sessionOf(id)?.created_at))
  for (const id of typed.toReversed())
    if (await isPrepared(id)) {
      toast.warning('What you typed in another session without a patient is still there', {
        id: toastId(id),
        description: `It is not in ${patient.username}'s session. You can read it ${underSessions()}.`,
        untilDismissed: true,
      })
      // Whoever types notes for many patients without choosing them needs no message about each
      for (const other of typed) mentioned.add(other)
      break
    }
}

/**
 * The doctor may have closed the message before the recording starts. One about a session without a patient need not be
 * about the next patients, whose recordings would bring it back.
 */
const mentioned = new Set<string>()

const typedWithoutPatient = () =>
  Object.entries(useAppStore.getState().sessionV2ContentById)
    .filter(([, session]) => session.phase === 'idle' && !session.patient_details && !isBlankSession(session))
    .map(([id]) => id)

/** Whether something was typed in the session or attached to it, and nothing recorded or published. */
async function isPrepared(sessionId: string, patientOid?: string): Promise<boolean> {
  if (sessionsBeingDeleted.has(sessionId)) return false
  await loadSessionDetails(sessionId)
  const session = sessionOf(sessionId)
  if (session?.phase !== 'idle' || session.patient_details?.oid !== patientOid) return false
  if (session.documents.some(({ publish }) => mayBeInRecord(publish))) return false
  // Notes that were typed on an earlier day are that day's visit
  if (session.documents.length > 0) return isToday(session.created_at)
  // A look at the context creates an empty document
  return hasContextLinks(sessionId) || Boolean((await readContext(sessionId))?.trim())
}

/** What was typed on an earlier day may have been for a visit of that day, which nobody recorded. */
async function isForToday(preparedId: string, sessionId: string): Promise<boolean> {
  if (isToday(sessionOf(preparedId)?.created_at)) return true
  const appointmentId = getAppointmentIdForSession(preparedId)
  // Where the queue is used, such a visit would have an appointment
  if (!appointmentId) return getAppointmentIdForSession(sessionId) !== null
  const appointment = await readAppointment(appointmentId)
  const hasCome = hasVisitEnded(appointment) || ['CK', 'OG'].includes(appointment.status)
  // A patient who didn't come may have been booked again, in another appointment
  return appointment.full_date >= startOfDay() || !hasCome
}
