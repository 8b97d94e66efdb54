import { Listeners } from '@common/listeners.ts'
import { startOfDay } from '@common/local-day.ts'
import { fieldText } from '@common/outside-data.ts'
import { parseServiceTime } from '@common/service-time.ts'
import { withAuthRetry } from '@/core/request'
import { recordingSessionId, sessionOf, useAppStore, whenStore, type SessionContent } from '@/core/store'
import { toSessionPatient } from '@/features/patient'
import { getAppointmentIdForSession, unlinkSessionFromAppointment } from './appointment-scribe-sessions'
import { createSession } from './create-session'
import { cancelAtService } from './pending-cancels'
import { waitsForRecording } from './recording-phase'
import { scribeService } from './scribe-service'
import { loadSessionDetails, warnIfForAnother } from './session-loader'

/** Emits when a new session takes the place of one that was prepared on an earlier day. */
export const sessionRenewed = new Listeners<[from: string, to: string]>()

export const isExpired = ({ expires_at }: SessionContent) => {
  const end = parseServiceTime(expires_at)
  return end !== null && end.getTime() <= Date.now()
}

export function isOutdated(session: SessionContent | undefined, today = startOfDay().getTime()): boolean {
  if (!waitsForRecording(session)) return false
  const created = parseServiceTime(session.created_at)
  return isExpired(session) || (created !== null && created.getTime() < today)
}

/**
 * What the doctor's other computers, on which a waiting session is open too, have done with it. Null if that can't be
 * found out now.
 */
export async function usageElsewhere(sessionId: string): Promise<'none' | 'used' | 'deleted' | null> {
  const before = sessionOf(sessionId)
  const { ok, status_code, data } = await withAuthRetry(
    () => scribeService.getSessionDetails(sessionId, false, 'v2'),
    'get session details',
  )
  if (!ok) return status_code === 404 ? 'deleted' : null
  // The doctor may be looking at the patient whom the page has named until now
  if (warnIfForAnother(sessionId, before, toSessionPatient(data?.['patient_details'])))
    loadSessionDetails(sessionId).catch(() => {})
  return data?.['user_status'] === 'init' ? 'none' : 'used'
}

/**
 * Call before a recording, or before a visit is typed. A session that was prepared on an earlier day would put that day on
 * the note, and may take no audio any more, nor does one that was deleted: its patient and appointment get a new one.
 * Resolves to the session to record into, or null on failure. `ownIds` gets the new session's local id, so that its start
 * does not look superseded.
 */
export async function renewUnusable(
  sessionId: string,
  ownIds: Set<string>,
  isDeleted: boolean,
): Promise<string | null> {
  if (!isDeleted && !isOutdated(sessionOf(sessionId))) return sessionId
  // Yesterday's patient, whom the doctor is just replacing, must not go along, nor must their history.
  await whenStore(() => !sessionOf(sessionId)?.ui.is_patient_changing)
  const session = sessionOf(sessionId)
  if (!session || !ownIds.has(recordingSessionId())) return sessionId
  const store = useAppStore.getState()
  const { sessionSystemAudioOverride, newSessionId } = store
  store.setPendingQueueHandoff(handoffOf(sessionId, session))
  const creation = createSession({
    force: true,
    replacedId: sessionId,
    session_config: session.session_config,
    conversation_id: session.conversation_id,
    encounter_id: fieldText(session.additional_data['encounter_id']),
    onCreated: (created) => sessionRenewed.emit(sessionId, created),
    onRefused() {
      if (isDeleted || isExpired(session) || recordingSessionId() !== localId) return null
      // A consultation with yesterday's date is better than none.
      store.clearSessionV2Content(localId)
      store.setRecordingSessionId(sessionId)
      store.setNewSessionId(newSessionId)
      return sessionId
    },
  })
  const localId = recordingSessionId()
  ownIds.add(localId)
  const usable = await creation
  store.setSessionSystemAudioOverride(sessionSystemAudioOverride)
  return usable
}

function handoffOf(sessionId: string, session: SessionContent) {
  const { additional_data, patient_details, tele_link } = session
  return {
    appointmentId: getAppointmentIdForSession(sessionId),
    doctorId: fieldText(additional_data['doctor_id']) || null,
    clinicId: fieldText(additional_data['clinic_id']) || null,
    patient: patient_details,
    teleLink: tele_link,
    // The context goes along, with the partner's summary in it.
    partnerSource: null,
    partnerConversationId: null,
  }
}

/** Call once all that was prepared in the old session is in the new one. */
export async function removeRenewed(sessionId: string): Promise<void> {
  if ((await usageElsewhere(sessionId)) !== 'none') return
  const appointmentId = getAppointmentIdForSession(sessionId)
  if (appointmentId) void unlinkSessionFromAppointment(appointmentId, sessionId)
  useAppStore.getState().clearSessionV2Content(sessionId)
  await cancelAtService(sessionId)
  useAppStore.getState().refreshPastSessionsCallback?.()
}
