/*
 * Turns failures of the patient directory into one family of error classes, so that callers can
 * tell the cases apart by `instanceof` or by `statusCode`. `errorForResponse` digs a message out
 * of the parsed body and looks the class up by status. A status outside the table becomes a server
 * error from 500 up and the plain base class below that. The timeout and network classes also
 * serve failures with no error response behind them.
 */
import { isRecord } from '@common/is-record.ts'

export class PatientDirectoryError extends Error {
  override name = 'PatientDirectoryError'
  /**
   * Undefined when the failure carries no status, and 0 for a network error, so test for the exact
   * value rather than for truthiness.
   */
  readonly statusCode: number | undefined
  /** The parsed body of the response. */
  readonly response: unknown

  constructor(message: string, statusCode?: number, response?: unknown) {
    super(message)
    this.statusCode = statusCode
    this.response = response
  }
}

export class PatientDirectoryValidationError extends PatientDirectoryError {
  override name = 'PatientDirectoryValidationError'
  constructor(message: string, response?: unknown) {
    super(message, 400, response)
  }
}

export class PatientDirectoryAuthError extends PatientDirectoryError {
  override name = 'PatientDirectoryAuthError'
  constructor(message = 'Authentication failed', response?: unknown) {
    super(message, 401, response)
  }
}

export class PatientDirectoryForbiddenError extends PatientDirectoryError {
  override name = 'PatientDirectoryForbiddenError'
  constructor(message = 'Access denied', response?: unknown) {
    super(message, 403, response)
  }
}

export class PatientDirectoryNotFoundError extends PatientDirectoryError {
  override name = 'PatientDirectoryNotFoundError'
  constructor(message = 'Resource not found', response?: unknown) {
    super(message, 404, response)
  }
}

export class PatientDirectoryTimeoutError extends PatientDirectoryError {
  override name = 'PatientDirectoryTimeoutError'
  constructor(message = 'Request timeout', response?: unknown) {
    super(message, 408, response)
  }
}

export class PatientDirectoryConflictError extends PatientDirectoryError {
  override name = 'PatientDirectoryConflictError'
  constructor(message = 'Resource conflict', response?: unknown) {
    super(message, 409, response)
  }
}

export class PatientDirectoryRateLimitError extends PatientDirectoryError {
  override name = 'PatientDirectoryRateLimitError'
  constructor(message = 'Rate limit exceeded', response?: unknown) {
    super(message, 429, response)
  }
}

/**
 * Takes the status as its second argument, unlike its siblings, because it stands for a whole
 * range: a 503 keeps 503.
 */
export class PatientDirectoryServerError extends PatientDirectoryError {
  override name = 'PatientDirectoryServerError'
  constructor(message = 'Internal server error', statusCode = 500, response?: unknown) {
    super(message, statusCode, response)
  }
}

export class PatientDirectoryNetworkError extends PatientDirectoryError {
  override name = 'PatientDirectoryNetworkError'
  constructor(message = 'Network error') {
    super(message, 0)
  }
}

/**
 * These constructors must all take the message first and the body second.
 * `PatientDirectoryServerError` doesn't fit that shape, so `errorForResponse` handles it apart.
 */
const ERROR_BY_STATUS = new Map<number, new (message: string, response: unknown) => PatientDirectoryError>([
  [400, PatientDirectoryValidationError],
  [401, PatientDirectoryAuthError],
  [403, PatientDirectoryForbiddenError],
  [404, PatientDirectoryNotFoundError],
  [408, PatientDirectoryTimeoutError],
  [409, PatientDirectoryConflictError],
  [429, PatientDirectoryRateLimitError],
])

/** The error for a response outside 2xx. */
export function errorForResponse(status: number, body: unknown): PatientDirectoryError {
  // With `||`, an empty body, which is read as "", also gets the default text.
  const message = messageIn(body) || 'API request failed'
  const ErrorClass = ERROR_BY_STATUS.get(status)
  if (ErrorClass) return new ErrorClass(message, body)
  return status >= 500
    ? new PatientDirectoryServerError(message, status, body)
    : new PatientDirectoryError(message, status, body)
}

/**
 * Follows nested values until it meets a string: `{ error: { message: 'Bad id' } }` gives "Bad
 * id". The first truthy one of the three keys decides, and the others are then not tried.
 */
function messageIn(body: unknown): string | undefined {
  if (typeof body === 'string') return body
  return isRecord(body) ? messageIn(body['error'] || body['message'] || body['detail']) : undefined
}
