import { singleFlightByKey } from '@common/single-flight.ts'
import { getBlobStore } from '@/core/platform'
import { useAppStore, type SessionContent } from '@/core/store'
import { changeSession, failSession, recordingSessionId, sessionOf } from './change-session'
import { finishRecording } from './finish-recording'
import { whenNotRecorded } from './live-recordings'
import { isSessionBusy } from './recording-phase'
import { readSessionDetails } from './session-loader'
import { pollUntilProcessed, PROCESSING_FAILED } from './session-poll'

/** The recordings that an earlier page of this window did not see to their end, such as before a reload. */
export function resumeInterruptedRecordings(): void {
  for (const sessionId of Object.keys(useAppStore.getState().sessionV2ContentById))
    void resumeInterruptedRecording(sessionId)
}

/**
 * Takes a session up where an earlier page left it: its last audio is sent from the copies on this computer, it is
 * ended, and its notes are waited for. Without copies it was recorded elsewhere, and may still be.
 */
export const resumeInterruptedRecording = singleFlightByKey(async (sessionId: string): Promise<void> => {
  const session = sessionOf(sessionId)
  if (!session || isSessionBusy(session)) return
  if (session.user_status === 'recording_started') {
    const hasCopies = await getBlobStore()
      .has(sessionId)
      .catch(() => false)
    if (!hasCopies || isSessionBusy(sessionOf(sessionId))) return
  } else if (!isWithoutResults(session)) return

  changeSession(sessionId, { phase: 'processing', error: null })
  if (session.user_status === 'recording_started' && !(await endIfNeeded(sessionId))) return
  const outcome = await pollUntilProcessed(sessionId, 'output', { transcriptFirst: true })
  if (outcome === 'failed') failSession(sessionId, PROCESSING_FAILED)
})

/** The service has its audio, and may still be working on it. */
const isWithoutResults = ({ phase, user_status, transcript, documents }: SessionContent) =>
  phase === 'output' && user_status === 'commit' && transcript.length + documents.length === 0

async function endIfNeeded(sessionId: string): Promise<boolean> {
  const details = await whenNotRecorded(sessionId, () => readSessionDetails(sessionId).catch(() => null))
  if (!details) {
    failSession(sessionId, { code: 'upload_failed', message: 'Some audio chunks failed to upload.' })
    return false
  }
  if (details.user_status === 'cancelled') {
    forget(sessionId)
    return false
  }
  return details.user_status !== 'recording_started' || finishRecording(sessionId)
}

/** The doctor had discarded it. */
function forget(sessionId: string): void {
  const store = useAppStore.getState()
  store.clearSessionV2Content(sessionId)
  if (recordingSessionId() === sessionId) store.clearRecordingSessionId()
}
