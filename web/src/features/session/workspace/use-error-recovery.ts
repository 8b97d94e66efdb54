import { useMemo } from 'react'
import { changeSession, recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { logBlocked, telemetry } from '@/core/telemetry'
import { endRecording, isRecordedHere, isRecordingEndable, scribeService } from '@/features/recording/engine'

const loadRetry = () => import('./retry-session')

/** What a doctor can do about a session that failed, or that has reached its chunk limit. */
export function useErrorRecovery(sessionId: string) {
  return useMemo(
    () => ({
      handleTryAgain: async () => (await loadRetry()).tryAgain(sessionId),
      handleRecommit: async () => (await loadRetry()).recommit(sessionId),
      handleContinueRecording: () => continueRecording(sessionId),
      handleEndRecording: () => endAtLimit(sessionId),
    }),
    [sessionId],
  )
}

/** The recorder's controls act on whatever it records now, which may be the next patient. */
const isTheRecording = (sessionId: string) =>
  sessionId === recordingSessionId() && isRecordingEndable(sessionOf(sessionId))

function continueRecording(session_id: string): void {
  telemetry.log({ name: 'continue_recording_clicked', properties: { session_id } })
  if (!isTheRecording(session_id) || !isRecordedHere(session_id)) {
    logBlocked('continue_recording', session_id, 'not_recording', sessionOf(session_id)?.phase)
    return
  }
  scribeService.forceAllowMoreChunks()
  useAppStore.getState().clearWarningInfo()
  changeSession(session_id, { phase: 'recording', error: null })
}

async function endAtLimit(sessionId: string): Promise<void> {
  if (isTheRecording(sessionId)) await endRecording(sessionId)
  else logBlocked('end_recording', sessionId, 'not_recording', sessionOf(sessionId)?.phase)
}
