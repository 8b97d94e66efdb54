/*
 * Represents failed requests as error classes that callers can tell apart with instanceof or by
 * status. APIError.generate looks up the status in a table, picks the class and default text, and
 * keeps the body's error object. The constructor then builds the technical message and passes the
 * status on in the base class's context, where it survives wrapping. Aborts and timeouts have
 * classes of their own that carry no status.
 */
import { isRecord } from '@common/is-record.ts'
import { TirsaError, TirsaErrorCode } from './tirsa-error'

/** The `error.type` of an APIError raised on the client. */
export const ErrorType = {
  NETWORK_ERROR: 'NETWORK_ERROR',
  TIMEOUT_ERROR: 'TIMEOUT_ERROR',
  API_ERROR: 'API_ERROR',
  RATE_LIMIT_ERROR: 'RATE_LIMIT_ERROR',
  SERVER_ERROR: 'SERVER_ERROR',
  PARSE_ERROR: 'PARSE_ERROR',
  UNKNOWN_ERROR: 'UNKNOWN_ERROR',
} as const

/**
 * The message of an Error wins over the given text. With status 404 and 'Not Found' the result is
 * 'HTTP 404: Not Found'; with neither status nor text it is '(no status code or body)'.
 */
function makeMessage(status: number | undefined, error: unknown, message: string | undefined): string {
  const text = error instanceof Error ? error.message : message
  if (!status) return text || '(no status code or body)'
  return text ? `HTTP ${status}: ${text}` : `${status} status code (no body)`
}

export class APIError extends TirsaError {
  override name = 'APIError'
  /**
   * Undefined for aborts and timeouts, which ErrorUtils then treats as status 0.
   */
  readonly status?: number
  /** The `error` of the response body, or {type, originalError} for a client-side failure. */
  readonly error?: Record<string, unknown> | Error
  readonly headers?: Headers

  /**
   * The display message is the plain text without the 'HTTP 404: ' prefix that makeMessage adds.
   */
  constructor(message?: string, status?: number, error?: Record<string, unknown> | Error, headers?: Headers) {
    super(makeMessage(status, error, message), TirsaErrorCode.API, {
      cause: error,
      context: { status, hasBody: error !== undefined },
      hint: (status ?? 0) >= 500 ? 'Retry the request or contact support if the issue persists.' : undefined,
      displayMessage: message || 'Something went wrong',
    })
    this.status = status
    this.error = error
    this.headers = headers
  }

  /** The error for a failed HTTP response. */
  static generate(status: number | undefined, body: unknown, message?: string, headers?: Headers): APIError {
    // A status of 0 takes this path too. The body and headers are not kept on the abort error.
    if (!status) return new APIUserAbortError({ message })
    // Any other body shape is discarded, and context.hasBody is then false.
    const error = isRecord(body) && isRecord(body['error']) ? body['error'] : undefined
    // A status outside the table, such as 503, gives a plain APIError reading 'HTTP 503: API
    // Error', so test server errors by status and not by InternalServerError.
    const [Class, defaultMessage] = ERRORS_BY_STATUS.get(status) ?? [APIError, 'API Error']
    return new Class(message || defaultMessage, status, error, headers)
  }
}

export class BadRequestError extends APIError {
  override name = 'BadRequestError'
}
export class UnauthorizedError extends APIError {
  override name = 'UnauthorizedError'
}
export class PermissionDeniedError extends APIError {
  override name = 'PermissionDeniedError'
}
export class NotFoundError extends APIError {
  override name = 'NotFoundError'
}
export class MethodNotAllowedError extends APIError {
  override name = 'MethodNotAllowedError'
}
export class RateLimitError extends APIError {
  override name = 'RateLimitError'
}
export class InternalServerError extends APIError {
  override name = 'InternalServerError'
}

export class APIUserAbortError extends APIError {
  override name = 'APIUserAbortError'
  constructor({ message }: { message?: string } = {}) {
    super(message || 'Request was aborted.')
  }
}

export class APIConnectionTimeoutError extends APIError {
  override name = 'APIConnectionTimeoutError'
  constructor({ message }: { message?: string } = {}) {
    super(message || 'Request timed out.')
  }
}

/**
 * Has to stay below the classes, since it reads them while the module loads. generate reads the
 * table when it is called, so it can stand above.
 */
const ERRORS_BY_STATUS = new Map<number, [typeof APIError, string]>([
  [400, [BadRequestError, 'Bad Request']],
  [401, [UnauthorizedError, 'Unauthorized']],
  [403, [PermissionDeniedError, 'Permission Denied']],
  [404, [NotFoundError, 'Not Found']],
  [405, [MethodNotAllowedError, 'Method Not Allowed']],
  [429, [RateLimitError, 'Rate Limit Exceeded']],
  [500, [InternalServerError, 'Internal Server Error']],
])
