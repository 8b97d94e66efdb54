import { isRecord } from '@common/is-record.ts'
import type { ScribeError, ScribeResult } from '../sdk'
import { TransportError, type ScribeTransport, type TransportRequest } from './transport/transport'

export const ScribeClientErrorCode = {
  TXN_INIT_FAILED: 'txn_init_failed',
  START_RECORDING_FAILED: 'start_recording_failed',
  END_RECORDING_FAILED: 'end_recording_failed',
  AUDIO_UPLOAD_FAILED: 'audio_upload_failed',
  TXN_STATUS_MISMATCH: 'txn_status_mismatch',
  INTERNAL_SERVER_ERROR: 'internal_server_error',
  NETWORK_ERROR: 'network_error',
  BAD_REQUEST: 'bad_request',
  UNAUTHORIZED: 'unauthorized',
  FORBIDDEN: 'forbidden',
  NOT_FOUND: 'not_found',
  TXN_COMMIT_FAILED: 'txn_commit_failed',
  UNKNOWN_ERROR: 'unknown_error',
} as const
export type ScribeClientErrorCode = (typeof ScribeClientErrorCode)[keyof typeof ScribeClientErrorCode]

/** HTTP status codes, plus the client's own codes from 1001 up. */
export const SCRIBE_STATUS_CODES = {
  SUCCESS: 200,
  UNAUTHORIZED: 401,
  FORBIDDEN: 403,
  /** Audio was not uploaded. */
  AUDIO_ERROR: 1001,
  /** The call is not valid in the session's current state. */
  TXN_ERROR: 1003,
  /** An internal or network failure. */
  INTERNAL_SERVER_ERROR: 1005,
} as const

export type ScribeClientFailure = {
  ok: false
  error_code: ScribeClientErrorCode
  status_code: number
  message: string
}

/**
 * What every call returns instead of throwing: the response fields and the status. `ok` tells whether it
 * succeeded: the status alone doesn't, since a failure can come with a status of 200.
 */
export type ScribeClientResponse<Fields = Record<string, unknown>> = Partial<Fields> & {
  ok: boolean
  status_code: number
  error_code?: ScribeClientErrorCode
  message?: string
}

const STATUS_ERROR_DETAILS: Record<number, { error_code: ScribeClientErrorCode; detail: string }> = {
  401: { error_code: 'unauthorized', detail: 'Authentication failed. Token may be expired.' },
  403: { error_code: 'forbidden', detail: 'Access forbidden.' },
  404: { error_code: 'not_found', detail: 'Requested resource not found.' },
  408: { error_code: 'network_error', detail: 'Request timed out.' },
}

/** The error result for a failed request. The prefix says what failed, and ends in a comma. */
export function toErrorResponse(error: unknown, prefix: string): ScribeClientFailure {
  const failure = (error_code: ScribeClientErrorCode, status_code: number, detail: string) => ({
    ok: false as const,
    error_code,
    status_code,
    message: `${prefix} ${detail}`,
  })
  if (error instanceof TransportError) {
    const { status, message } = error
    const known = STATUS_ERROR_DETAILS[status]
    if (known) return failure(known.error_code, status, known.detail)
    return failure(status >= 400 && status <= 499 ? 'bad_request' : 'internal_server_error', status, message)
  }
  const networkDetail = networkFailure(error)
  return networkDetail
    ? failure('network_error', SCRIBE_STATUS_CODES.INTERNAL_SERVER_ERROR, networkDetail)
    : failure('internal_server_error', SCRIBE_STATUS_CODES.INTERNAL_SERVER_ERROR, textOf(error))
}

function networkFailure(error: unknown): string | null {
  if ((error as Error | undefined)?.name === 'AbortError') return 'Request aborted (timeout).'
  return error instanceof TypeError && /fetch|network/i.test(error.message) ? 'Network error.' : null
}

export function textOf(error: unknown): string {
  return error instanceof Error ? `Error: ${error.message}` : String(error)
}

/** The error result for an unexpected failure inside the client. */
export function unexpectedFailure(
  error: unknown,
  text: string,
  error_code: ScribeClientErrorCode = 'internal_server_error',
): ScribeClientFailure {
  return {
    ok: false,
    error_code,
    status_code: SCRIBE_STATUS_CODES.INTERNAL_SERVER_ERROR,
    message: `${text} ${textOf(error)}`,
  }
}

/** The error result for a failure returned by the recording SDK. */
export function fromScribeError(
  error: ScribeError,
  code: ScribeClientErrorCode,
  fallbackMessage: string,
): ScribeClientFailure {
  const byStatus = { 401: 'unauthorized', 403: 'forbidden' } as const
  return {
    ok: false,
    error_code: byStatus[error.httpStatus as 401 | 403] ?? code,
    status_code: error.httpStatus ?? SCRIBE_STATUS_CODES.INTERNAL_SERVER_ERROR,
    message: error.message || fallbackMessage,
  }
}

export function statusOfSuccess(result: { httpStatus?: number | undefined }): number {
  return result.httpStatus ?? SCRIBE_STATUS_CODES.SUCCESS
}

export function statusOfResult(result: ScribeResult<unknown>): number {
  if (result.success) return statusOfSuccess(result)
  return result.error.httpStatus ?? SCRIBE_STATUS_CODES.INTERNAL_SERVER_ERROR
}

/** Sends a request and returns the body's fields with the status, or an error result. */
export async function callApi<Fields = Record<string, unknown>>(
  transport: ScribeTransport,
  request: TransportRequest,
  failurePrefix: string,
  failureFields: (message: string) => Partial<Fields> = () => ({}),
): Promise<ScribeClientResponse<Fields>> {
  try {
    const { status, data } = await transport.request(request)
    const fields = isRecord(data) ? data : {}
    const ok = !fields['error_code'] && status >= 200 && status < 400
    return { ...fields, ok, status_code: status } as ScribeClientResponse<Fields>
  } catch (error) {
    const failure = toErrorResponse(error, failurePrefix)
    return { ...failure, ...failureFields(failure.message) }
  }
}
