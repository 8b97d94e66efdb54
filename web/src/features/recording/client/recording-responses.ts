/*
 * Builds the results shared by the recording calls, so that the same failure carries the same
 * codes everywhere. Most of the work is in turning the SDK's stop result into an end response.
 */
import { ScribeError, type StopResult } from '../sdk'
import { SCRIBE_STATUS_CODES, type ScribeClientResponse } from './results'

export type StartResponse = ScribeClientResponse<{ txn_id: string }>
export type EndResponse = ScribeClientResponse<{ total_audio_files: string[]; failed_files: string[] }>
export type RetryResponse = ScribeClientResponse<{ failed_files: string[] }>

export const mismatch = (message: string) =>
  ({
    ok: false,
    error_code: 'txn_status_mismatch',
    status_code: SCRIBE_STATUS_CODES.TXN_ERROR,
    message,
  }) as const

export const uploadFailure = (message: string, failed_files: string[]) =>
  ({
    ok: false,
    error_code: 'audio_upload_failed',
    status_code: SCRIBE_STATUS_CODES.AUDIO_ERROR,
    message,
    failed_files,
  }) as const

/**
 * Uses success and error where the other results use ok and error_code, to match the SDK results
 * that cancelSession() and getSessionStatus() pass on.
 */
export const noSessionId = () => ({
  success: false as const,
  status_code: SCRIBE_STATUS_CODES.TXN_ERROR,
  error: new ScribeError(
    'No session ID available. Call initTransaction() first or pass a sessionId.',
    'txn_status_mismatch',
  ),
})

/**
 * Failed uploads are checked first, so they are reported by name whether or not the session was
 * ended.
 */
export function toEndResponse(stopped: StopResult, httpStatus: number | undefined): EndResponse {
  const { failedUploads, sessionEnded, endSessionResponse } = stopped
  if (failedUploads.length) {
    const message = `Recording ended but ${failedUploads.length} audio file(s) failed to upload.`
    return uploadFailure(message, failedUploads)
  }
  // The HTTP status is passed on when there is one, so callers should test ok and not the status
  // code.
  if (!sessionEnded)
    return {
      ok: false,
      error_code: 'end_recording_failed',
      status_code: httpStatus ?? SCRIBE_STATUS_CODES.INTERNAL_SERVER_ERROR,
      message: 'Recording stopped but the session could not be finalized.',
    }
  return {
    ok: true,
    status_code: httpStatus ?? SCRIBE_STATUS_CODES.SUCCESS,
    message: 'Recording ended successfully.',
    total_audio_files: endSessionResponse?.audio_files ?? [],
  }
}
