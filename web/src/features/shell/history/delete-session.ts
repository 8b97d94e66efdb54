import { withAuthRetry } from '@/core/request'
import { recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { cancelSessionRuns, discardUnsavedNotes } from '@/features/note'
import {
  abortSessionPoll,
  discardSessionById,
  eraseLocalAudio,
  getAppointmentIdForSession,
  getSDK,
  isSessionBusy,
  sessionsBeingDeleted,
  unlinkSessionFromAppointment,
} from '@/features/recording/engine'
import type { PastSessionItem } from './transaction-history'
import type { SessionHistory } from './use-session-history'

/** Removes the session from the list at once, and restores it if the request fails. */
export async function deleteSession(
  session: PastSessionItem,
  list: Pick<SessionHistory, 'removeSession' | 'reload'>,
): Promise<boolean> {
  const { txn_id } = session
  const store = useAppStore.getState()
  const appointmentId = getAppointmentIdForSession(txn_id, session)
  // Otherwise the microphone would stay on, with nothing left to turn it off.
  const isBeingRecorded = isSessionBusy(sessionOf(txn_id))
  if (isBeingRecorded) discardSessionById(txn_id, () => {}, 'session_history')
  list.removeSession(txn_id)

  sessionsBeingDeleted.add(txn_id)
  const { ok: isDeleted } = await withAuthRetry(
    async () => getSDK().sessions.deleteSession({ txn_id }),
    'delete session',
  ).catch(() => ({ ok: false }))
  sessionsBeingDeleted.delete(txn_id)
  // The discard reloaded the list while the service still had the session.
  if (!isDeleted || isBeingRecorded) list.reload()
  if (!isDeleted) {
    const message = 'Failed to delete session. Please try again.'
    store.setWarningInfo({ message, type: 'error', screen: 'start_session' })
    return false
  }
  list.removeSession(txn_id)
  void eraseLocalAudio(txn_id)
  if (appointmentId) void unlinkSessionFromAppointment(appointmentId, txn_id)
  if (recordingSessionId() === txn_id) store.clearRecordingSessionId()
  discardUnsavedNotes(txn_id)
  store.clearSessionV2Content(txn_id)
  abortSessionPoll(txn_id)
  cancelSessionRuns(txn_id)
  store.setWarningInfo({ message: 'Session deleted', type: 'success', screen: 'start_session' })
  return true
}
