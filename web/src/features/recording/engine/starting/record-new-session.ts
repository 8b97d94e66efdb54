import { recordingSessionId, useAppStore, type PendingQueueHandoff } from '@/core/store'
import { createSession } from '../session/create-session'
import { startRecording } from './start-recording'
import { whileStarting } from './starting'

/** Creates a session for the patient of an appointment, or without a patient, and records it. */
export const recordNewSession = (handoff: PendingQueueHandoff | null) =>
  whileStarting(async () => {
    const store = useAppStore.getState()
    store.setPendingQueueHandoff(handoff)
    store.setQueueRecordingAppointmentId(handoff?.appointmentId ?? null)
    store.clearStore()
    // Until the doctor's languages and templates are known, the new session's page waits for them
    if (store.userLevelPreferences.input_languages.length === 0) return store.setAutoStartRecording(true)
    const creation = createSession({ willRecord: true })
    const sessionId = recordingSessionId() || (await creation)
    if (sessionId && sessionId === recordingSessionId()) await startRecording(sessionId)
  })
