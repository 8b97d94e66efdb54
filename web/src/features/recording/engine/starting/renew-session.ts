import { Listeners } from '@common/listeners.ts'
import { fieldText } from '@common/outside-data.ts'
import { isTypingAhead } from '@/core/input'
import { withAuthRetry } from '@/core/request'
import {
  isBlankSession,
  recordingSessionId,
  sessionOf,
  useAppStore,
  whenStore,
  type SessionContent,
} from '@/core/store'
import { toSessionPatient } from '@/features/patient'
import {
  getAppointmentIdForSession,
  unlinkSessionFromAppointment,
} from '../appointment/appointment-scribe-sessions'
import { createSession } from '../session/create-session'
import { warnIfForAnother } from '../session/patient-warning'
import { cancelAtService } from '../interrupted/pending-cancels'
import { scribeService } from '../scribe-service'
import { loadSessionDetails } from '../session/session-loader'
import { isExpired, needsRenewal } from './session-to-record'
import { isStarting, sessionsWithUpload } from './starting'

/** Emits when a new session takes the place of one that was prepared on an earlier day. */
export const sessionRenewed = new Listeners<[from: string, to: string]>()

/** What other computers have done with a session that waits here. Null if that can't be found out now. */
export async function usageElsewhere(sessionId: string): Promise<'none' | 'used' | 'cancelled' | null> {
  const before = sessionOf(sessionId)
  const { ok, status_code, data } = await withAuthRetry(
    () => scribeService.getSessionDetails(sessionId, false, 'v2'),
    'get session details',
  )
  if (!ok) return status_code === 404 ? 'cancelled' : null
  // The page still names the earlier patient
  if (warnIfForAnother(sessionId, before, toSessionPatient(data?.['patient_details'])))
    loadSessionDetails(sessionId).catch(() => {})
  const userStatus = data?.['user_status']
  if (userStatus === 'cancelled') return 'cancelled'
  return userStatus === 'recording_started' || userStatus === 'commit' ? 'used' : 'none'
}

/**
 * Begins a new session of today for the same patient and appointment. Resolves to the session to record into, or null on
 * failure. `ownIds` gets the new session's local id, so that its start does not look superseded.
 */
export async function renewSession(
  sessionId: string,
  ownIds = new Set([sessionId]),
  isCancelled = false,
): Promise<string | null> {
  // A patient who is just being replaced must not go along, nor must their history.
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
      if (isCancelled || isExpired(session) || recordingSessionId() !== localId) return null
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

/** Call on the new session's page when a day begins. A note that is typed into an empty session would get its old date. */
export async function renewLeftOver(today: number): Promise<void> {
  const sessionId = recordingSessionId()
  if (!isLeftOver(sessionId, today)) return
  // Another computer may have used it. Without a network, no other could be had.
  if ((await loadSessionDetails(sessionId).catch(() => null)) === null) return
  if (sessionId === recordingSessionId() && isLeftOver(sessionId, today)) await renewSession(sessionId)
}

function isLeftOver(sessionId: string, today: number): boolean {
  const session = sessionOf(sessionId)
  if (!needsRenewal(session, today) || !isBlankSession(session)) return false
  // After a restart, nobody has read the text yet
  const mayHaveContext = session?.context.some(({ content }) => content === null)
  return !mayHaveContext && !isTypingAhead() && !isStarting() && !sessionsWithUpload.has(sessionId)
}
