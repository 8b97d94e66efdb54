/*
 * Turns a protocol request into a response or a typed error, leaving the raw exchange to
 * subclasses. request calls attempt, inside withRetry for uploads; attempt builds the headers,
 * calls exchange, may repeat it after a token refresh, and passes a refused response to errorOf.
 * The token is shared by all requests and read anew for each send, so a call of setAuthToken takes
 * effect from the next one.
 */
import { repeatAfterRefresh } from '@common/repeat-after-refresh.ts'
import { messageOf } from '@common/error-text.ts'
import { singleFlight } from '@common/single-flight.ts'
import { timeZoneName } from '@common/time-zone.ts'
import {
  AuthenticationError,
  ForbiddenError,
  HttpStatus,
  RateLimitError,
  ScribeError,
  SessionNotFoundError,
  TransportError,
  type ErrorDetails,
} from '../errors'
import type { ProtocolRequest, ProtocolResponse, ProtocolTransport, TransportOptions } from './transport'
import { withRetry } from './with-retry'

/** One raw response. */
export interface RawResponse {
  status: number
  /** The error message to use when the body has none. */
  reason: string
  /**
   * The names must be in lower case: errorOf looks for 'retry-after'.
   */
  headers: Record<string, string>
  succeeded: boolean
  /** The body of a success response; throws when it can't be parsed. */
  data: () => unknown
  /** The body of an error response; null when it can't be parsed. */
  problem: () => unknown
}

/** Shared by both transports: identity headers, a single token refresh, upload retries and error mapping. */
export abstract class BaseTransport implements ProtocolTransport {
  protected readonly options: TransportOptions
  /** Prefixes of the retry log lines and of unexpected errors' messages. */
  protected abstract readonly labels: { retry: string; failure: string }
  private token: string | undefined
  /**
   * Requests that are refused at the same time share one refresh. The result only says whether it
   * worked: onUnauthorized must also pass the new token to setAuthToken, or the repeat sends the
   * old one. A failed refresh gives null, so the caller gets the 401 error instead of the
   * refresh's own.
   */
  private readonly refreshToken = singleFlight(async () => {
    try {
      return (await this.options.onUnauthorized?.()) || null
    } catch (error) {
      console.error('[ZozivoZOV] Failed to refresh the access token:', error)
      return null
    }
  })

  constructor(options: TransportOptions) {
    this.options = options
    this.token = options.accessToken
  }

  protected abstract exchange(request: ProtocolRequest, headers: Record<string, string>): Promise<RawResponse>
  abstract destroy(): void

  setAuthToken(token: string): void {
    this.token = token
  }

  async request(request: ProtocolRequest): Promise<ProtocolResponse> {
    try {
      // The await is needed: without it, a rejection would skip the catch below.
      if (!request.isUpload) return await this.attempt(request)
      return await withRetry(() => this.attempt(request), {
        maxRetries: request.maxRetries,
        signal: request.signal,
        onRetry: (number, failure) =>
          this.debug(`[ZozivoZOV] ${this.labels.retry} ${number}: ${failure.message}`),
      })
    } catch (error) {
      // Errors that are already mapped keep their type and code. Others, such as a failed fetch,
      // become a TransportError.
      if (error instanceof ScribeError) throw error
      const { url, method } = request
      throw new TransportError(`${this.labels.failure}: ${messageOf(error)}`, { url, method })
    }
  }

  protected debug(...line: unknown[]): void {
    if (this.options.debug) console.log(...line)
  }

  private async attempt(request: ProtocolRequest): Promise<ProtocolResponse> {
    // A status that the caller lists counts as an answer: it causes neither a refresh nor an
    // error.
    const accepted = ({ status, succeeded }: RawResponse) =>
      succeeded || request.acceptStatuses?.includes(status)
    // Read before sending, to detect a change meanwhile. If A and B both go out with "old" and A's
    // refresh sets "new", B's late 401 finds a different token and is repeated without a second
    // refresh.
    const tokenBefore = this.token
    const response = await repeatAfterRefresh({
      // The headers are built inside send, so that the repeat carries the new token.
      send: () => this.exchange(request, this.headersOf(request)),
      // Hides accepted statuses, so an accepted 401 is not taken for an expired token.
      statusOf: (response) => (accepted(response) ? undefined : response.status),
      // Another request may have refreshed the token meanwhile.
      refresh: async () => this.token !== tokenBefore || !!(await this.refreshToken()),
    })
    if (!accepted(response)) throw errorOf(response, request.url)
    return { status: response.status, headers: response.headers, data: response.data() }
  }

  private headersOf(request: ProtocolRequest): Record<string, string> {
    const headers: Record<string, string> = {}
    // An upload with form fields gets no Content-Type here, because the browser must set it
    // together with the multipart boundary.
    if (!request.isUpload) {
      headers['Content-Type'] = 'application/json'
      headers['Accept'] = 'application/json'
    } else if (!request.uploadFormFields) headers['Content-Type'] = 'audio/mp3'
    // Only an explicit false leaves out the identity; an upload that doesn't set attachAuth
    // carries it.
    if (!request.isUpload || request.attachAuth !== false)
      Object.assign(headers, identityHeaders(this.token, this.options.flavour))
    // The request's own headers come last and win, provided that their names are written in the
    // same case.
    return { ...headers, ...request.headers }
  }
}

/**
 * Such a page can arrive with status 200, so it has to be recognized by other means than the
 * status.
 */
export const webPageError = (details: ErrorDetails) =>
  new TransportError(
    'A web page responded instead of the service. Does the network ask for a login?',
    details,
  )

/** The headers that identify the caller. Never sent to object storage. */
export function identityHeaders(token: string | undefined, flavour: string | undefined) {
  const timeZone = timeZoneName()
  return {
    ...(token && { Authorization: `Bearer ${token}` }),
    ...(flavour && { flavour }),
    ...(timeZone && { 'X-timezone': timeZone }),
  }
}

interface ProblemBody {
  error?: { code?: string; message?: string; details?: ErrorDetails & { session_id?: string } }
  message?: string
}

function errorOf(response: RawResponse, url: string): ScribeError {
  const body = response.problem() as ProblemBody | null
  // A body that is null or has no error object gives the code 'http_error' and no details.
  const { code = 'http_error', message: text, details } = body?.error ?? {}
  // Uses || so that an empty text also falls through to the next source.
  const message = text || body?.message || response.reason || 'Request failed'
  switch (response.status) {
    case HttpStatus.UNAUTHORIZED:
      return new AuthenticationError(message, { url, ...details })
    case HttpStatus.FORBIDDEN:
      return new ForbiddenError(message, { url, ...details })
    case HttpStatus.NOT_FOUND:
      return new SessionNotFoundError(details?.session_id ?? url)
    case HttpStatus.PAYLOAD_TOO_LARGE:
      return new ScribeError(message, 'chunk_too_large', response.status, { url, ...details })
    case HttpStatus.TOO_MANY_REQUESTS: {
      // "30" gives 30. A missing header, or one that holds a date, gives NaN and so an error
      // without a waiting time.
      const seconds = Number.parseInt(response.headers['retry-after'] ?? '', 10)
      return new RateLimitError(Number.isNaN(seconds) ? undefined : seconds)
    }
    default:
      // Keeps the server's code and status, for example 'audio_too_short' with 422.
      return new ScribeError(message, code, response.status, details)
  }
}
