import { sessionOf } from '@/core/store'
import { keepSignedInDuring, withAuthRetry } from '@/core/request'
import { failSession } from './fail-session'
import { whenNotRecorded } from './live-recordings'
import { scribeService } from './scribe-service'

/**
 * Sends what a stopped recording has not uploaded, from memory or from the copies on this computer, and ends its
 * session. False when that fails, with the reason in the store, or when the session was discarded meanwhile.
 *
 * `fileCount` is for a session whose audio files were not counted by this page.
 */
export function finishRecording(sessionId: string, fileCount?: number): Promise<boolean> {
  return whenNotRecorded(sessionId, () =>
    keepSignedInDuring(async () => (await sendMissingAudio(sessionId)) && endSession(sessionId, fileCount)),
  )
}

async function sendMissingAudio(sessionId: string): Promise<boolean> {
  const answer = await withAuthRetry(
    () => scribeService.retryUploadRecording(sessionId),
    'retry upload recording',
  )
  if (!sessionOf(sessionId)) return false
  const { error_code, status_code, message, failed_files } = answer
  if (failed_files?.length) {
    const stillFailed = 'Some audio chunks still failed to upload.'
    failSession(sessionId, { code: 'upload_failed', message: stillFailed, failed_files })
    return false
  }
  if (error_code || status_code >= 400) {
    failSession(sessionId, { code: error_code ?? 'retry_failed', message: message || 'Retry failed.' })
    return false
  }
  return true
}

async function endSession(sessionId: string, fileCount?: number): Promise<boolean> {
  // The recorder knows better when it has found earlier audio; it then corrects the counts.
  const count = fileCount ?? sessionOf(sessionId)?.uploaded_chunks.length ?? 0
  const counts = { audio_files_sent: count, audio_files_uploaded: count }
  const answer = await withAuthRetry(() => scribeService.endSession(counts, sessionId), 'end session')
  if (!sessionOf(sessionId)) return false
  if (answer.success) return true
  const { code, message } = answer.error
  failSession(sessionId, { code: code || 'end_session_failed', message: message || 'Failed to end session.' })
  return false
}
