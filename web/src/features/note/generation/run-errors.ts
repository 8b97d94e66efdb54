/*
 * Turns a failed run's raw error into advice for the user, testing the known causes by their
 * wording before falling back.
 */
import { RUN_FAILED } from './run-request'

export const isTranscriptNotReadyError = (error: string) =>
  /missing document_path|not ready for session/i.test(error)

/** A user-facing message for a failed run. */
export function describeRunError(error: string | null): string {
  if (error && isTranscriptNotReadyError(error))
    return 'This note needs a processed transcript. Process the session from the Transcript tab, then generate the note again.'
  if (error && /network ?error|failed to fetch|load failed|network connection was lost/i.test(error))
    return 'Connection interrupted while generating this note. Resume generation to try again.'
  // Unrecognised errors are shown as they are; null, empty text and the RUN_FAILED prefix get the
  // general message.
  return !error || error.startsWith(RUN_FAILED) ? 'Generation failed. Please try regenerating.' : error
}
