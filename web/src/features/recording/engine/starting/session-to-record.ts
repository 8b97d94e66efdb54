import { startOfDay } from '@common/local-day.ts'
import { parseServiceTime } from '@common/service-time.ts'
import { hasBeenPublished, type SessionContent } from '@/core/store'
import { wasNeverRecorded } from '../recording-phase'

/** What the doctor has pressed to record. */
export type Start =
  /** "Start transcribing" */
  | { by: 'button'; sessionId: string }
  /** The microphone on a card, or a patient in the tray. Somebody who is not registered has no `patientOid`. */
  | { by: 'appointment'; appointmentId: string; patientOid: string | undefined }
  /** A shortcut, the widget or a menu. The id is empty unless the window had the focus and showed a session. */
  | { by: 'shortcut'; sessionId: string }

export interface Choice {
  sessionId: string
  /** A new session takes its place, and what was prepared in it. */
  needsRenewal: boolean
}

/**
 * Decides which session a start records; null stands for a new one.
 *
 * - "Start transcribing" records the session on screen.
 * - A card or the tray records the session of the appointment that still waits to be recorded.
 * - A shortcut records the session on screen, but only if that is of today and still waits.
 *
 * `sessions` are those that this page knows, the newest last.
 */
export function sessionToRecord(start: Start, sessions: [id: string, SessionContent][]): Choice | null {
  const candidates = sessions.filter(([id, session]) => {
    if (start.by === 'appointment') return waits(session) && isFor(session, start)
    return id === start.sessionId && (start.by === 'button' || (waits(session) && !needsRenewal(session)))
  })
  const [sessionId, session] = candidates.findLast(([, one]) => !needsRenewal(one)) ?? candidates.at(-1) ?? []
  return sessionId === undefined ? null : { sessionId, needsRenewal: needsRenewal(session) }
}

/** Once a typed note is published, its patient has left, also if a word in it is being corrected. */
const waits = (session: SessionContent) =>
  wasNeverRecorded(session) && !session.documents.some(hasBeenPublished)

function isFor(
  { additional_data, patient_details, ui }: SessionContent,
  { appointmentId, patientOid }: Extract<Start, { by: 'appointment' }>,
): boolean {
  const patient = ui.patient_being_linked ?? patient_details
  return additional_data['a_id'] === appointmentId && (!patientOid || patient?.oid === patientOid)
}

/** A recording would get the date of an earlier day, or be refused by the service. */
export function needsRenewal(session: SessionContent | undefined, today = startOfDay().getTime()): boolean {
  if (!wasNeverRecorded(session)) return false
  const created = parseServiceTime(session.created_at)
  return isExpired(session) || (created !== null && created.getTime() < today)
}

export function isExpired({ expires_at }: SessionContent): boolean {
  const end = parseServiceTime(expires_at)
  return end !== null && end.getTime() <= Date.now()
}
