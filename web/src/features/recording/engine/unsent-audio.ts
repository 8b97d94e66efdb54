import { useAppStore, type SessionContent, type SessionErrorCode } from '@/core/store'
import { areInterruptedRecordingsKnown } from './interrupted-recordings'
import { hasUnstoredAudio } from './local-audio-store'

/** Whether this tab's sessions, or those of an earlier run, may have audio that the service has not received. */
export const hasUnsentAudio = () =>
  !areInterruptedRecordingsKnown() ||
  Object.values(useAppStore.getState().sessionV2ContentById).some(mayMissAudio)

/** Whether audio would be lost with the page: the service has not received it, and this computer has no copy. */
export const hasAudioOnlyInMemory = () =>
  Object.entries(useAppStore.getState().sessionV2ContentById).some(
    ([sessionId, session]) => hasUnstoredAudio(sessionId) && mayMissAudio(session),
  )

const SENDING_FAILED: (SessionErrorCode | undefined)[] = [
  'upload_failed',
  'retry_failed',
  'end_recording_failed',
  'end_session_failed',
]

function mayMissAudio({ phase, error, upload_progress, user_status }: SessionContent): boolean {
  return (
    phase === 'recording' ||
    phase === 'paused' ||
    // After a restart, what is left of a recording is sent in this phase.
    phase === 'processing' ||
    SENDING_FAILED.includes(error?.code) ||
    upload_progress.success < upload_progress.total ||
    // A recording that a reload cut short was never ended.
    user_status === 'recording_started'
  )
}
