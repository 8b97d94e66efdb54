/*
 * Sends JSON requests to one base URL and turns every failure of a request into an `APIError`. A
 * call passes through `request()`, which handles a 401, then `requestWithRetries()`, which repeats
 * transport failures, and then a single `fetch` under a time limit. The layers share one mutable
 * header set, so a token stored by `setAuthorization()` applies to whatever attempt starts next.
 * The retry after a 401 depends on that: the handler must be registered beforehand and must store
 * the new token itself.
 */
import { timeZoneName } from '@common/time-zone.ts'
import { errorText, messageOf } from '@common/error-text.ts'
import { isRecord } from '@common/is-record.ts'
import { retry } from '@common/retry.ts'
import { TimeLimitError, withTimeLimit } from '@common/time-limit.ts'
import { APIConnectionTimeoutError, APIError, ErrorType, NETWORK_ERROR_TEXT } from '../errors'
import { DEFAULT_CHANNEL } from '../protocol/vocabulary'
import { withoutTrailingSlash } from './config'

export interface HttpClientOptions {
  baseUrl: string
  headers?: Record<string, string>
  /** Milliseconds per attempt. */
  timeout?: number
  /** Retries after the first attempt; 0 means the default of 3. */
  maxRetries?: number
  /** The whole value of the "Authorization" header. */
  authorization?: string
}

export interface RequestOptions {
  params?: Record<string, string>
  body?: unknown
  headers?: Record<string, string>
  /** Replaces `maxRetries`; 0 means a single attempt. */
  retries?: number
  /**
   * For requests whose 401 should go straight to the caller, such as one made by the unauthorized
   * handler itself, which would otherwise call that handler again.
   */
  skipAuthRefresh?: boolean
}

/** Returns the new token, or undefined when the refresh failed. */
export type UnauthorizedHandler = () => Promise<string | undefined>

const DEFAULT_TIMEOUT_MS = 30_000
const DEFAULT_MAX_RETRIES = 3
/**
 * Doubles with each retry: the default three retries wait 100, 200 and 400 ms.
 */
const FIRST_RETRY_DELAY_MS = 100

/** No response (fetch throws a TypeError), a time-out, or a success whose body is not JSON. */
const isWorthRetrying = (error: unknown) =>
  error instanceof TypeError || error instanceof TimeLimitError || error instanceof SyntaxError

/** JSON requests with a timeout per attempt, retries for transport failures, and one retry after a 401. */
export class HttpClient {
  private readonly baseUrl: string
  private readonly timeout: number
  private readonly maxRetries: number
  private readonly headers: Record<string, string>
  private onUnauthorized?: UnauthorizedHandler

  constructor(options: HttpClientOptions) {
    this.baseUrl = withoutTrailingSlash(options.baseUrl)
    // `||` and not `??`, so a timeout of 0 also means the default.
    this.timeout = options.timeout || DEFAULT_TIMEOUT_MS
    this.maxRetries = options.maxRetries || DEFAULT_MAX_RETRIES
    // Later entries win: the caller's headers can replace the defaults, and `authorization`
    // replaces an "Authorization" among them.
    this.headers = {
      'Content-Type': 'application/json',
      'X-Timezone': timeZoneName() ?? '',
      'x-channel': DEFAULT_CHANNEL,
      ...options.headers,
      ...(options.authorization && { Authorization: options.authorization }),
    }
  }

  /**
   * Takes the bare token and adds the scheme, whereas the constructor's `authorization` is used
   * exactly as given.
   */
  setAuthorization(token: string): void {
    this.headers['Authorization'] = `Bearer ${token}`
  }

  clearAuthorization(): void {
    delete this.headers['Authorization']
  }

  setUnauthorizedHandler(handler: UnauthorizedHandler): void {
    this.onUnauthorized = handler
  }

  get<T>(path: string, params?: Record<string, string>, options?: RequestOptions): Promise<T> {
    // `options` is spread last, so a `params` inside it replaces the argument.
    return this.request('GET', path, { params, ...options })
  }

  post<T>(path: string, body?: unknown, options?: RequestOptions): Promise<T> {
    return this.request('POST', path, { body, ...options })
  }

  put<T>(path: string, body?: unknown, options?: RequestOptions): Promise<T> {
    return this.request('PUT', path, { body, ...options })
  }

  patch<T>(path: string, body?: unknown, options?: RequestOptions): Promise<T> {
    return this.request('PATCH', path, { body, ...options })
  }

  delete<T>(path: string, options?: RequestOptions): Promise<T> {
    return this.request('DELETE', path, options)
  }

  async request<T>(method: string, path: string, options: RequestOptions = {}): Promise<T> {
    try {
      return await this.requestWithRetries<T>(method, path, options)
    } catch (error) {
      const mayRefresh = error instanceof APIError && error.status === 401 && !options.skipAuthRefresh
      // Without a handler, or when it returns nothing, the original 401 is thrown. The returned
      // token is only tested, not used.
      if (!mayRefresh || !(await this.onUnauthorized?.())) throw error
      // Outside the `try`, so a second 401 goes to the caller and cannot start another refresh.
      return this.requestWithRetries<T>(method, path, options)
    }
  }

  buildUrl(path: string, params?: Record<string, string>): string {
    // The base has lost its trailing slash, so `path` must bring its own leading one: '/items'
    // with `{ a: '1' }` ends in '/items?a=1'.
    return `${this.baseUrl}${path}${params ? `?${new URLSearchParams(params).toString()}` : ''}`
  }

  private async requestWithRetries<T>(method: string, path: string, options: RequestOptions): Promise<T> {
    // `??` lets an explicit 0 through, which gives `attempts: 1` and an empty list of delays.
    const retries = options.retries ?? this.maxRetries
    // Serialised once and reused by all attempts. A falsy body such as 0 or false is not sent.
    const body = options.body ? JSON.stringify(options.body) : undefined
    const attempt = async (signal: AbortSignal) => {
      // Built inside the attempt, so a retry picks up a token that has changed in the meantime.
      const headers = { ...this.headers, ...options.headers }
      const url = this.buildUrl(path, options.params)
      const response = await fetch(url, { method, headers, body, credentials: 'include', signal })
      // Always throws, and an `APIError` is not worth retrying, so an error status such as 503
      // ends the loop at once.
      if (!response.ok) await this.handleError(response)
      // An empty body is not JSON either: it throws a `SyntaxError`, is retried, and finally
      // surfaces as a parse error.
      return JSON.parse(await response.text()) as T
    }
    try {
      return await retry(() => withTimeLimit(this.timeout, attempt), {
        attempts: retries + 1,
        delayMs: Array.from({ length: retries }, (_, n) => FIRST_RETRY_DELAY_MS * 2 ** n),
        shouldRetry: isWorthRetrying,
      })
    } catch (error) {
      throw this.toApiError(error)
    }
  }

  private async handleError(response: Response): Promise<never> {
    // An error body that is not JSON must not hide the status, so it counts as undefined and the
    // message falls back to `statusText`.
    const body: unknown = await response.json().catch(() => undefined)
    const outer = isRecord(body) ? body : {}
    const inner = isRecord(outer['error']) ? outer['error'] : {}
    // The first non-empty string wins: `{ message: '', error: { msg: 'busy' } }` gives 'busy'.
    const message = [outer['message'], outer['msg'], inner['msg'], inner['message']].find(
      (text): text is string => typeof text === 'string' && text !== '',
    )
    throw APIError.generate(response.status, body, message ?? response.statusText, response.headers)
  }

  private toApiError(error: unknown): APIError {
    if (error instanceof APIError) return error
    if (error instanceof TimeLimitError)
      return new APIConnectionTimeoutError({ message: `Request timed out after ${this.timeout}ms` })
    // The statuses below are assigned here, not received: 0 for no response, 502 for an unreadable
    // body, 500 for anything else.
    const originalError = errorText(error)
    if (error instanceof TypeError)
      return new APIError(NETWORK_ERROR_TEXT, 0, { type: ErrorType.NETWORK_ERROR, originalError })
    if (error instanceof SyntaxError)
      return new APIError('Invalid response format from server', 502, {
        type: ErrorType.PARSE_ERROR,
        originalError,
      })
    return new APIError(`Request failed: ${messageOf(error)}`, 500, {
      type: ErrorType.UNKNOWN_ERROR,
      originalError: error,
    })
  }
}
