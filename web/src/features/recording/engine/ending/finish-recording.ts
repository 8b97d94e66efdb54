import { tellDoctor } from '@/core/messages'
import { keepSignedInDuring, withAuthRetry } from '@/core/request'
import { sessionOf } from '@/core/store'
import { setSessionError } from '../session/session-error'
import { whenNotRecorded } from '../running/live-recordings'
import { scribeService } from '../scribe-service'

type CountFiles = () => Promise<number | null>

/**
 * Uploads a stopped recording's missing files, from memory or from the local copies, and ends its session.
 * Returns false on failure (the error is in the store), or if the session was discarded meanwhile.
 *
 * Pass `countFiles` for a session whose audio files this page did not count. It returns null if the count is
 * unknown.
 */
export function finishRecording(sessionId: string, countFiles?: CountFiles): Promise<boolean> {
  return whenNotRecorded(sessionId, () =>
    keepSignedInDuring(
      async () => (await retryFailedChunkUploads(sessionId)) && endSession(sessionId, countFiles),
    ),
  )
}

async function retryFailedChunkUploads(sessionId: string): Promise<boolean> {
  const result = await withAuthRetry(
    () => scribeService.retryUploadRecording(sessionId),
    'retry upload recording',
  )
  if (!sessionOf(sessionId)) return false
  const { ok, error_code, message, failed_files } = result
  if (failed_files?.length) {
    const stillFailed = 'Some audio chunks still failed to upload.'
    setSessionError(sessionId, { code: 'upload_failed', message: stillFailed, failed_files })
    return false
  }
  if (!ok) {
    setSessionError(sessionId, {
      code: 'retry_failed',
      api_code: error_code,
      message: message || 'Retry failed.',
    })
    return false
  }
  return true
}

async function endSession(sessionId: string, countFiles?: CountFiles): Promise<boolean> {
  // The recorder corrects this count if it has found earlier audio.
  const count = countFiles ? await countFiles() : (sessionOf(sessionId)?.uploaded_chunks.length ?? 0)
  if (count === null) {
    setSessionError(sessionId, { code: 'end_session_failed', message: 'Failed to end session.' })
    return false
  }
  const counts = { audio_files_sent: count, audio_files_uploaded: count }
  const result = await withAuthRetry(() => scribeService.endSession(counts, sessionId), 'end session')
  if (!sessionOf(sessionId)) return false
  if (result.success) {
    warnOfMissingEnd(sessionId, result.data.audio_files_received)
    return true
  }
  const { code, message } = result.error
  setSessionError(sessionId, {
    code: 'end_session_failed',
    api_code: code,
    message: message || 'Failed to end session.',
  })
  return false
}

/** After a reload without local copies, nothing but this page's list of chunks knows that there was more. */
function warnOfMissingEnd(sessionId: string, received: number): void {
  const chunks = sessionOf(sessionId)?.uploaded_chunks ?? []
  if (Math.max(0, ...chunks.map((fileName) => parseInt(fileName, 10))) <= received) return
  tellDoctor({
    id: 'missing-end',
    sessionId,
    needsDoctor: true,
    text: 'The end of the recording is missing',
    details: 'It was not uploaded, and this computer has no copy of it. Please check the end of the notes.',
  })
}

/** The page on screen may be another session's, which doesn't show this one's error. */
export function tellOfUnsentAudio(sessionId: string): void {
  tellDoctor({
    id: `unsent-${sessionId}`,
    sessionId,
    needsDoctor: true,
    text: 'The recording could not be uploaded',
    details: 'It is safe on this computer. Open it under "Sessions" to try again.',
    isOver: () => sessionOf(sessionId)?.phase !== 'error',
  })
}
