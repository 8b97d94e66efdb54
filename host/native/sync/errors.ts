/*
 * Sorts sync failures into those that end a session's sync and those worth another try, and
 * reduces each to a code and a message. Callers turn a refused response into a problem with
 * `parseSyncError` and choose the error class themselves. Failures without a response go through
 * `classifyTransportError`, which always makes them retryable.
 */
import { errorText } from '../../../common/error-text.ts'
import { parseJson } from '../../../common/parse-json.ts'
import { isNetworkError } from '../../network/network-error.ts'
import { asRecord } from '../../preferences/lenient.ts'
import { isAuthRefreshFailure, type SyncResponse } from './sync-fetch.ts'

export interface SyncProblem {
  code: string
  message: string
}

/** Ends the session's sync as "failed". */
export class TerminalSyncError extends Error {
  readonly code: string

  constructor({ code, message }: SyncProblem) {
    super(message)
    this.code = code
  }
}

export class RetryableSyncError extends Error {
  readonly code: string
  /** The retry waits for the network rather than for a timer. */
  readonly network: boolean

  constructor({ code, message }: SyncProblem) {
    super(message)
    this.code = code
    this.network = code === 'network'
  }
}

export const isRetryableStatus = (status: number) => status >= 500 || status === 408 || status === 429

/**
 * Takes the first string, even an empty one; other types are passed over.
 */
const firstText = (...values: unknown[]) => values.find((value) => typeof value === 'string')

/**
 * Accepts several body shapes. `{"error":{"code":"gone"}}` gives the code "gone", and
 * `{"error":"expired"}` gives "expired". The status text can be empty, as in HTTP/2, hence the
 * last fallback to "HTTP 410" or the like.
 */
export function parseSyncError(
  { status, statusText, text }: SyncResponse,
  defaultCode = `http_${status}`,
): SyncProblem {
  const body = asRecord(parseJson(text))
  const error = asRecord(body['error'])
  return {
    code: firstText(error['code'], body['code'], body['error_code'], body['error']) ?? defaultCode,
    message: firstText(error['message'], body['message'], body['detail']) ?? (statusText || `HTTP ${status}`),
  }
}

/** The sync meta's `last_error`; null when there is none or it can't be read. */
export function parseStoredError(stored: string | null | undefined): SyncProblem | null {
  const error = stored ? parseJson(stored) : null
  if (!error || typeof error !== 'object') return null
  const { code, message } = asRecord(error)
  return { code: firstText(code) ?? 'unknown', message: firstText(message) ?? '' }
}

export function classifyTransportError(error: unknown, label: string): RetryableSyncError {
  // An error that is already classified keeps its code and message, without a second label.
  if (error instanceof RetryableSyncError) return error
  // A token refresh that failed offline gets the code `network`, so its retry waits for the
  // connection; any other refresh failure becomes `auth_required`.
  if (isAuthRefreshFailure(error))
    return new RetryableSyncError(
      error.isNetworkError
        ? { code: 'network', message: `${label}: auth refresh offline` }
        : { code: 'auth_required', message: `${label}: auth refresh failed` },
    )
  return new RetryableSyncError({
    code: isNetworkError(error) ? 'network' : 'unknown',
    message: `${label}: ${errorText(error)}`,
  })
}
