import { Listeners } from '@common/listeners.ts'
import { recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { logBlocked, telemetry } from '@/core/telemetry'
import {
  getAppointmentIdForSession,
  unlinkSessionFromAppointment,
} from '../appointment/appointment-scribe-sessions'
import { releaseRecording } from '../running/live-recordings'
import { cancelAtService } from '../interrupted/pending-cancels'
import { isSessionBusy } from '../recording-phase'
import { endSessionMixing } from '../starting/session-mixing'
import { abortSessionPoll } from './session-poll'

/** Emits when a session has been discarded, so that work on its notes can stop. */
export const sessionDiscarded = new Listeners<[sessionId: string]>()

/** Discards a session, by default the recording session. `onDone` navigates away from it. */
export function discardSession(sessionId: string | undefined, onDone: () => void, source?: string): void {
  const id = sessionId || recordingSessionId()
  telemetry.log({
    name: 'discard_session_requested',
    properties: { session_id: id || 'none', source: source ?? 'unknown' },
  })
  if (discarding) {
    logBlocked('discard_session', id, 'in_flight', sessionOf(id)?.phase)
    return
  }
  if (id) discardSessionById(id, onDone, source)
}

let discarding = false

/** Discards a session locally and on the server. Another session's recording is not affected. */
export function discardSessionById(sessionId: string, onDone: () => void, source?: string): void {
  discarding = true
  try {
    telemetry.log({
      name: 'discard_session',
      properties: { session_id: sessionId, ...(source && { source }) },
    })
    const appointmentId = getAppointmentIdForSession(sessionId)
    if (appointmentId) void unlinkSessionFromAppointment(appointmentId, sessionId)
    void cancelAtService(sessionId).then(() => useAppStore.getState().refreshPastSessionsCallback?.())
    endSessionMixing(sessionId)
    releaseRecording(sessionId)
    abortSessionPoll(sessionId)

    useAppStore.getState().clearSessionV2Content(sessionId)
    sessionDiscarded.emit(sessionId)
    leaveSession(sessionId)
    const { setWarningInfo } = useAppStore.getState()
    setWarningInfo({ message: 'Session was discarded', type: 'success', screen: 'start_session' })
    onDone()
  } finally {
    discarding = false
  }
}

/** Makes room for the next patient while a session's notes are awaited, which still come. */
export function stopProcessing(sessionId: string, onDone: () => void): void {
  telemetry.log({ name: 'stop_processing', properties: { session_id: sessionId } })
  leaveSession(sessionId)
  onDone()
}

/** Resets the page for a new session, unless another session is recording or finishing. */
function leaveSession(sessionId: string): void {
  const store = useAppStore.getState()
  const current = recordingSessionId()
  if (current === sessionId || !isSessionBusy(sessionOf(current))) {
    store.clearRecordingSessionId()
    store.setQueueRecordingAppointmentId(null)
    store.clearStore()
  }
  store.refreshPastSessionsCallback?.()
}
