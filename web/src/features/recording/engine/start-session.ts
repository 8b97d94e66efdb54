import { recordingSessionId, useAppStore, whenStore, type PendingQueueHandoff } from '@/core/store'
import { createSession } from './create-session'
import { sessionToRecord, type Start } from './session-to-record'
import { startRecording } from './start-recording'
import { sessionsBeingDeleted, sessionsWithUpload, whileStarting } from './starting'

/** The id of the session that a start records, or null for a new one. */
export function chooseSession(start: Start): string | null {
  const sessions = Object.entries(useAppStore.getState().sessionV2ContentById)
  const free = sessions.filter(([id]) => !sessionsWithUpload.has(id) && !sessionsBeingDeleted.has(id))
  return sessionToRecord(start, free)?.sessionId ?? null
}

/** Creates a session for the patient of an appointment, or without a patient, and records it. */
export const recordNewSession = (handoff: PendingQueueHandoff | null) =>
  whileStarting(async () => {
    const store = useAppStore.getState()
    store.setPendingQueueHandoff(handoff)
    store.setQueueRecordingAppointmentId(handoff?.appointmentId ?? null)
    store.clearStore()
    // It is created with the doctor's languages and templates
    await whenStore(({ userLevelPreferences }) => userLevelPreferences.input_languages.length > 0)
    const creation = createSession({ willRecord: true })
    const sessionId = recordingSessionId() || (await creation)
    if (sessionId && sessionId === recordingSessionId()) await startRecording(sessionId)
  })
