/*
 * Recovers a session whose processing failed, by two entry points that share one path: end the
 * session with a count of its audio files, then wait for its notes. `tryAgain` starts from the
 * session's error and drops a session that was never created, while `recommit` empties the
 * transcript and the unfinished notes so that they are made again. Both enter the session id in
 * `running` before their first await, so a second click, or the other entry point, is blocked
 * while one of them is at work.
 */
import { tellDoctor } from '@/core/messages'
import { getBlobStore } from '@/core/platform'
import { withAuthRetry } from '@/core/request'
import {
  changeSession,
  mayRecordElsewhere,
  recordingSessionId,
  sessionOf,
  useAppStore,
  wasNeverCreated,
  type SessionDocument,
} from '@/core/store'
import { logBlocked, telemetry } from '@/core/telemetry'
import { retryFailedRuns } from '@/features/note'
import {
  dropFailedCreation,
  finishRecording,
  pollForNotes,
  PROCESSING_FAILED,
  scribeService,
  setSessionError,
} from '@/features/recording/engine'

/** Sessions with a recovery in flight. It outlives the workspace that started it. */
const running = new Set<string>()

/** Continues where the session failed: uploads what is missing, ends it, and waits for its notes. */
export async function tryAgain(session_id: string): Promise<void> {
  telemetry.log({ name: 'try_again_clicked', properties: { session_id: session_id || 'none' } })
  const session = sessionOf(session_id)
  if (!session || running.has(session_id)) {
    logBlocked('try_again', session_id, session ? 'in_flight' : 'no_session', session?.phase)
    return
  }
  if (wasNeverCreated(session)) {
    // `dropFailedCreation` takes no id, so it may run only when this session is the one the
    // recorder holds.
    if (session_id === recordingSessionId()) dropFailedCreation()
    return
  }
  // Read before the error is cleared below: the code chooses the path, and the failed files are
  // needed again if this attempt fails too.
  const { error, uploaded_chunks } = session
  const facts = {
    session_id,
    error_code: error?.api_code ?? error?.code,
    total_chunks: uploaded_chunks.length,
    network_online: navigator.onLine,
  }
  telemetry.log({
    name: 'retry_attempted',
    properties: { ...facts, failed_files_count: error?.failed_files?.length ?? 0 },
  })
  running.add(session_id)
  changeSession(session_id, { phase: 'processing', error: null })
  try {
    // After `processing_failed` the session is not ended a second time, only polled. With another
    // code, or none, it is ended first, and a false result skips the polling.
    const isEnded = error?.code === 'processing_failed' || (await endSessionWithChunkCounts(session_id))
    if (isEnded) await pollForNotes(session_id)
  } catch (failure) {
    // The session can leave the store during the awaits. There is then nothing to put an error on,
    // and `finally` still releases the id.
    if (!sessionOf(session_id)) return
    telemetry.error(failure, { domain: 'recording', component: 'retry_upload', extra: facts })
    setSessionError(session_id, {
      code: 'internal_server_error',
      message: 'Failed to retry. Please try again.',
      ...(error?.failed_files && { failed_files: error.failed_files }),
    })
  } finally {
    running.delete(session_id)
  }
}

/** Asks the service to process a recorded session again, after its transcript failed. */
export async function recommit(session_id: string): Promise<void> {
  telemetry.log({ name: 'transcript_recommit_clicked', properties: { session_id: session_id || 'none' } })
  const session = sessionOf(session_id)
  if (!session || running.has(session_id)) {
    // An id that is not in the store is logged as `no_content`, an empty one as `no_session`.
    const reason = session ? 'in_flight' : session_id ? 'no_content' : 'no_session'
    logBlocked('transcript_recommit', session_id, reason, session?.phase)
    return
  }
  const { setTranscriptLangLoading } = useAppStore.getState()
  running.add(session_id)
  // Asked before anything is emptied, so that a refusal leaves the transcript, the notes and the
  // phase as they were.
  if (mayRecordElsewhere(session) && (await isAllAudioElsewhere(session_id))) {
    running.delete(session_id)
    tellDoctor({
      sessionId: session_id,
      kind: 'warning',
      text: 'Nothing of this recording has arrived yet',
      details: 'Open the session on the computer that recorded it.',
    })
    return
  }
  setTranscriptLangLoading(session_id, 'raw', true)
  telemetry.log({ name: 'transcript_recommit', properties: { session_id, user_status: session.user_status } })
  // Notes that succeeded keep their text. Of one note with `success` and one with `failure`, only
  // the second gets null content.
  changeSession(session_id, ({ transcript, documents }) => ({
    transcript: transcript.map(withoutContent),
    documents: documents.map((note) => (note.status === 'success' ? note : withoutContent(note))),
    phase: 'processing',
    error: null,
  }))
  try {
    // Failed note runs start again only after both steps returned true. A false from either is not
    // an exception and does not reach the catch.
    if ((await endSessionWithChunkCounts(session_id)) && (await pollForNotes(session_id)))
      retryFailedRuns(session_id)
  } catch (failure) {
    const extra = { session_id, network_online: navigator.onLine }
    telemetry.error(failure, { domain: 'processing', component: 'transcript_recommit', extra })
    setSessionError(session_id, { code: 'internal_server_error', message: PROCESSING_FAILED.message })
  } finally {
    setTranscriptLangLoading(session_id, 'raw', false)
    running.delete(session_id)
  }
}

/**
 * Null and not an empty string, which `useFooterMode` reads as an empty note.
 */
const withoutContent = (document: SessionDocument) => ({ ...document, content: null })

/** A reopened session has no local list of its chunks; ending it with 0 would tell the service it has no audio. */
async function endSessionWithChunkCounts(sessionId: string): Promise<boolean> {
  if (sessionOf(sessionId)?.uploaded_chunks.length) return finishRecording(sessionId)
  return finishRecording(sessionId, () => countReceivedFiles(sessionId))
}

/**
 * Null means that the number is unknown, which is not the same as 0: only a count of exactly 0
 * makes `recommit` refuse.
 */
async function countReceivedFiles(sessionId: string): Promise<number | null> {
  const response = await withAuthRetry(() => scribeService.getSessionStatus(sessionId), 'get session status')
  return response.success ? response.data.audio_files_received : null
}

/** The computer that has the audio would not send it any more if the session was ended here. */
async function isAllAudioElsewhere(sessionId: string): Promise<boolean> {
  // A lookup that fails counts as no copies here, which leaves the decision to the service's
  // count. With copies on this computer the service is not asked.
  const hasCopies = await getBlobStore()
    .has(sessionId)
    .catch(() => false)
  return !hasCopies && (await countReceivedFiles(sessionId)) === 0
}
