/** Codes that a failure can carry. The SDK raises some; a server may send the others in an error's body. */
export type ScribeErrorCode =
  | 'authentication_failed'
  | 'token_expired'
  | 'invalid_api_key'
  | 'forbidden'
  | 'rate_limit_exceeded'
  | 'session_not_found'
  | 'template_not_found'
  | 'session_expired'
  | 'invalid_request'
  | 'invalid_audio_format'
  | 'chunk_too_large'
  | 'invalid_template'
  | 'missing_required_field'
  | 'processing_failed'
  | 'audio_quality_poor'
  | 'audio_too_short'
  | 'language_unsupported'
  | 'internal_error'
  | 'service_unavailable'
  | 'discovery_failed'
  | 'transport_error'
  | 'worker_error'
  | 'upload_failed'
  | 'vad_error'
  | 'chunk_length_exceeded'
  | 'chunk_limit_reached'
  | 'chunk_creation_failed'
  | 'worker_post_failed'
  | 'session_creation_failed'
  | 'recorder_init_failed'
  | 'recorder_start_failed'
  | 'vad_start_failed'
  | 'stop_failed'
  | 'internal_retry_failed'
  | 'session_end_failed'
  | 'unsupported_storage_provider'

/**
 * The const assertion keeps the literal types: HttpStatus.GONE has the type 410, not number.
 */
const statuses = {
  OK: 200,
  CREATED: 201,
  ACCEPTED: 202,
  BAD_REQUEST: 400,
  UNAUTHORIZED: 401,
  FORBIDDEN: 403,
  NOT_FOUND: 404,
  GONE: 410,
  PAYLOAD_TOO_LARGE: 413,
  UNPROCESSABLE_ENTITY: 422,
  TOO_MANY_REQUESTS: 429,
  INTERNAL_SERVER_ERROR: 500,
  SERVICE_UNAVAILABLE: 503,
} as const

/** Maps both ways: `HttpStatus.GONE` is 410, `HttpStatus[410]` is "GONE". */
export const HttpStatus = {
  ...statuses,
  ...Object.fromEntries(Object.entries(statuses).map(([name, status]) => [status, name])),
} as typeof statuses & Readonly<Record<number, string>>

export type ErrorDetails = Record<string, unknown>

/** The base class of every error that the SDK returns. */
export class ScribeError extends Error {
  /**
   * A subclass's own field is initialized after this constructor returns, so the most derived name
   * wins.
   */
  override name = 'ScribeError'
  /** Normally a ScribeErrorCode; a server may send others. */
  readonly code: string
  /**
   * Undefined when the failure has no HTTP status, as with discovery, transport and upload errors.
   */
  readonly httpStatus: number | undefined
  readonly details: ErrorDetails | undefined

  /**
   * The `string & {}` part accepts any server code, while editors still suggest the known ones.
   */
  constructor(
    message: string,
    code: ScribeErrorCode | (string & {}) = 'internal_error',
    httpStatus?: number,
    details?: ErrorDetails,
  ) {
    super(message)
    this.code = code
    this.httpStatus = httpStatus
    this.details = details
  }

  /**
   * JSON.stringify calls this. An Error's message is not enumerable, so without this method it
   * would be missing from the JSON. The stack is left out, and fields that are undefined vanish
   * from the text.
   */
  toJSON(): Record<string, unknown> {
    const { name, message, code, httpStatus, details } = this
    return { name, message, code, httpStatus, details }
  }
}

/**
 * Has status 400 whether or not a response was received, since the constructor takes no status.
 */
export class ValidationError extends ScribeError {
  override name = 'ValidationError'
  constructor(message: string, details?: ErrorDetails) {
    super(message, 'invalid_request', HttpStatus.BAD_REQUEST, details)
  }
}

/**
 * Has no HTTP status of its own. DiscoveryManager passes this type on unchanged and wraps other
 * failures in it.
 */
export class DiscoveryError extends ScribeError {
  override name = 'DiscoveryError'
  constructor(message: string, details?: ErrorDetails) {
    super(message, 'discovery_failed', undefined, details)
  }
}

/**
 * For a response, the transport creates this only if the 401 remains after its attempt to refresh
 * the token.
 */
export class AuthenticationError extends ScribeError {
  override name = 'AuthenticationError'
  constructor(message: string, details?: ErrorDetails) {
    super(message, 'authentication_failed', HttpStatus.UNAUTHORIZED, details)
  }
}

/**
 * The code is fixed, so a different code in a 403 response's body is not kept.
 */
export class ForbiddenError extends ScribeError {
  override name = 'ForbiddenError'
  constructor(message: string, details?: ErrorDetails) {
    super(message, 'forbidden', HttpStatus.FORBIDDEN, details)
  }
}

/**
 * Builds its own message from the id, so the server's text is not used. For a 404 whose body names
 * no session, the transport passes the request's URL as the id.
 */
export class SessionNotFoundError extends ScribeError {
  override name = 'SessionNotFoundError'
  constructor(sessionId: string) {
    super(`Session '${sessionId}' does not exist`, 'session_not_found', HttpStatus.NOT_FOUND, {
      session_id: sessionId,
    })
  }
}

/**
 * With 30, the message ends in "Retry after 30 seconds" and the details hold the number. Zero is
 * treated like a missing value: no hint and no details.
 */
export class RateLimitError extends ScribeError {
  override name = 'RateLimitError'
  constructor(retryAfterSeconds?: number) {
    super(
      `Rate limit exceeded${retryAfterSeconds ? `. Retry after ${retryAfterSeconds} seconds` : ''}`,
      'rate_limit_exceeded',
      HttpStatus.TOO_MANY_REQUESTS,
      retryAfterSeconds ? { retry_after_seconds: retryAfterSeconds } : undefined,
    )
  }
}

/** The request could not be sent, or no response arrived. */
export class TransportError extends ScribeError {
  override name = 'TransportError'
  constructor(message: string, details?: ErrorDetails) {
    super(message, 'transport_error', undefined, details)
  }
}

/**
 * Names the files that failed, so that a caller can tell them from those that arrived.
 */
export class UploadError extends ScribeError {
  override name = 'UploadError'
  readonly failedFiles: string[]
  constructor(message: string, failedFiles: string[], details?: ErrorDetails) {
    super(message, 'upload_failed', undefined, details)
    this.failedFiles = failedFiles
  }

  /**
   * The base method lists fixed fields, so the file names have to be added here to reach the JSON.
   */
  override toJSON(): Record<string, unknown> {
    return { ...super.toJSON(), failedFiles: this.failedFiles }
  }
}

export class UnsupportedStorageProviderError extends ScribeError {
  override name = 'UnsupportedStorageProviderError'
  readonly provider: string
  constructor(provider: string) {
    // An empty name shows as '(none)' in the message, while the details and the field keep the
    // value as given.
    super(
      `Storage provider '${provider || '(none)'}' is not supported by this SDK build.`,
      'unsupported_storage_provider',
      undefined,
      { provider },
    )
    this.provider = provider
  }
}
