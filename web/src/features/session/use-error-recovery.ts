/*
 * Offers two ways on from a stopped session: trying again, and continuing the recording. A retry
 * moves the session to processing, finishes the recording where needed and polls for the result; a
 * poll that fails or an exception ends in failSession. The hook only binds the session id, while
 * the set of running retries is shared by the whole module.
 */
import { useMemo } from 'react'
import { changeSession, sessionOf, useAppStore } from '@/core/store'
import { logBlocked, telemetry } from '@/core/telemetry'
import {
  failSession,
  finishRecording,
  pollUntilProcessed,
  PROCESSING_FAILED,
  scribeService,
} from '@/features/recording/engine'

/**
 * Kept outside the hook, so that a second view or a remount cannot start a parallel retry of the
 * same session.
 */
const running = new Set<string>()

/** What a doctor can do about a session that failed, or that has been recorded for very long. */
export function useErrorRecovery(sessionId: string) {
  return useMemo(
    () => ({
      handleTryAgain: () => tryAgain(sessionId),
      handleContinueRecording: () => continueRecording(sessionId),
    }),
    [sessionId],
  )
}

/** Goes on where the session failed: sends what is missing, ends it, and waits for its notes. */
async function tryAgain(session_id: string): Promise<void> {
  telemetry.log({ name: 'try_again_clicked', properties: { session_id: session_id || 'none' } })
  const session = sessionOf(session_id)
  if (!session || running.has(session_id)) {
    logBlocked('try_again', session_id, session ? 'in_flight' : 'no_session', session?.phase)
    return
  }
  // Taken before changeSession clears the error, as the steps below still need its code and failed
  // files.
  const { error, uploaded_chunks } = session
  const facts = {
    session_id,
    error_code: error?.code,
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
    // After processing_failed only the wait is repeated. With another code, or none,
    // finishRecording comes first, and a false result ends the retry without polling; the finally
    // block still frees the session.
    const isEnded = error?.code === 'processing_failed' || (await finishRecording(session_id))
    if (!isEnded) return
    const outcome = await pollUntilProcessed(session_id, 'output', { transcriptFirst: true })
    if (outcome === 'failed') failSession(session_id, PROCESSING_FAILED)
  } catch (failure) {
    telemetry.error(failure, { domain: 'recording', component: 'retry_upload', extra: facts })
    // The failed files are carried over into the new error, so that the next attempt can still
    // count them.
    failSession(session_id, {
      code: 'internal_server_error',
      message: 'Failed to retry. Please try again.',
      ...(error?.failed_files && { failed_files: error.failed_files }),
    })
  } finally {
    running.delete(session_id)
  }
}

function continueRecording(session_id: string): void {
  telemetry.log({ name: 'continue_recording_clicked', properties: { session_id } })
  scribeService.forceAllowMoreChunks()
  useAppStore.getState().clearWarningInfo()
  changeSession(session_id, { phase: 'recording', error: null })
}
