import { useAppStore, type SessionContent } from '@/core/store'
import { areInterruptedRecordingsKnown } from './interrupted-recordings'
import { hasUnstoredAudio } from './local-audio-store'
import { hasSendingFailed } from '../session/session-error'

/** Whether this tab's sessions, or those of an earlier run, may have audio that the service has not received. */
export const hasUnsentAudio = () =>
  !areInterruptedRecordingsKnown() ||
  Object.values(useAppStore.getState().sessionV2ContentById).some(mayMissAudio)

/** Whether audio would be lost with the page: the service has not received it, and this computer has no copy. */
export const hasAudioOnlyInMemory = () =>
  Object.entries(useAppStore.getState().sessionV2ContentById).some(
    ([sessionId, session]) => hasUnstoredAudio(sessionId) && mayMissAudio(session),
  )

function mayMissAudio(session: SessionContent): boolean {
  const { phase, upload_progress, user_status } = session
  return (
    phase === 'recording' ||
    phase === 'paused' ||
    // After a restart, what is left of a recording is sent in this phase.
    phase === 'processing' ||
    hasSendingFailed(session) ||
    upload_progress.success < upload_progress.total ||
    // A recording that a reload cut short was never ended.
    user_status === 'recording_started'
  )
}
