/*
 * Classifies caught values and turns them into user texts, diagnostic details or the record given
 * to the application. The checks rest on the error's class or on its HTTP status, read either from
 * an APIError directly or from the context that wrapped errors inherit. Values of unknown type are
 * accepted throughout and end in a generic result.
 */
import { isRecord } from '@common/is-record.ts'
import { APIConnectionTimeoutError, APIError, PermissionDeniedError, UnauthorizedError } from './api-error'
import { TIRSA_RECOVERY_REASON, TirsaError, type RecoveryReason, type TirsaErrorCode } from './tirsa-error'

export const NETWORK_ERROR_TEXT = 'Unable to connect to the server. Please check your internet connection.'

/**
 * NaN makes every comparison false, so other errors fall into no status group. An APIError without
 * a status becomes 0, which marks a network error.
 */
const apiStatus = (error: unknown) => (error instanceof APIError ? (error.status ?? 0) : Number.NaN)

export const ErrorUtils = {
  isAPIError: (error: unknown): error is APIError => error instanceof APIError,
  isNetworkError: (error: unknown) => apiStatus(error) === 0,
  isTimeoutError: (error: unknown) => error instanceof APIConnectionTimeoutError,
  isAuthError: (error: unknown) =>
    error instanceof UnauthorizedError || error instanceof PermissionDeniedError,
  isClientError: (error: unknown) => apiStatus(error) >= 400 && apiStatus(error) < 500,
  isServerError: (error: unknown) => apiStatus(error) >= 500,

  // The order matters: a timeout has no status either, so it would be reported as a network error
  // if that check came first. Other client errors, such as 404, fall through to their own message.
  getUserFriendlyMessage(error: unknown): string {
    if (ErrorUtils.isTimeoutError(error)) return 'Request timed out. Please try again.'
    if (ErrorUtils.isNetworkError(error)) return NETWORK_ERROR_TEXT
    if (ErrorUtils.isAuthError(error)) return 'Authentication failed. Please log in again.'
    if (ErrorUtils.isServerError(error)) return 'Server error occurred. Please try again later.'
    return error instanceof Error ? error.message : 'An unexpected error occurred.'
  },

  // Adds fields by class: a plain Error gives type, message and stack, a TirsaError also its code
  // and context, and an APIError its status.
  getErrorDetails(error: unknown): Record<string, unknown> {
    if (!(error instanceof Error)) return { type: 'Unknown', message: String(error) }
    const details = { type: error.name, message: error.message, stack: error.stack }
    if (!(error instanceof TirsaError)) return details
    const { code, timestamp, context, hint } = error
    return {
      ...details,
      code,
      timestamp,
      context,
      hint,
      ...(error instanceof APIError && { status: error.status }),
    }
  },
}

/** The HTTP status behind a failure, even if the error was wrapped. */
export function statusOf(error: unknown): number | undefined {
  // APIError stores its status in the context, and normalizeError copies that. A 403 wrapped in a
  // FileError therefore still yields 403, unless the wrapper's context overrides it.
  const status = error instanceof TirsaError ? error.context?.['status'] : undefined
  return typeof status === 'number' ? status : undefined
}

export const isAccessDenied = (status: number | undefined) => status === 401 || status === 403

/** What the application's `onError` receives. */
export interface ClientErrorRecord {
  message: string
  error?: unknown
  code?: TirsaErrorCode
  reason?: RecoveryReason
  status?: number
  context?: Record<string, unknown>
}

/**
 * Tests APIError first because it is also a TirsaError, and the second branch would lose the
 * body's message and the status field.
 */
export function toClientErrorRecord(failure: unknown): ClientErrorRecord {
  if (failure instanceof APIError) {
    const { error, code, status, context } = failure
    // A non-empty 'msg' from the response body is preferred to the built 'HTTP ...' message.
    const bodyMessage = isRecord(error) && typeof error['msg'] === 'string' ? error['msg'] : ''
    // Without an explicit reason, 401 and 403 both become SESSION_FORBIDDEN; other statuses leave
    // it undefined.
    const reason =
      failure.reason ?? (isAccessDenied(status) ? TIRSA_RECOVERY_REASON.SESSION_FORBIDDEN : undefined)
    return { message: bodyMessage || failure.message, error, code, reason, status, context }
  }
  // Sets no status field; a status inherited from a wrapped error is found in the context.
  if (failure instanceof TirsaError) {
    const { code, reason, context } = failure
    return { message: failure.displayMessage || failure.message, code, reason, context }
  }
  return { message: failure instanceof Error ? failure.message : 'An unexpected error occurred' }
}
