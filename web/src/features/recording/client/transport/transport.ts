import { isWebPage } from '@common/is-web-page.ts'
import { repeatAfterRefresh } from '@common/repeat-after-refresh.ts'
import { singleFlight } from '@common/single-flight.ts'
import { timeZoneName } from '@common/time-zone.ts'

export interface TransportRequest {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  url: string
  headers?: Record<string, string>
  /** A plain object is sent as JSON; a file, blob or form is sent as is. */
  body?: unknown
  /** Milliseconds. */
  timeout?: number
}

export interface TransportResponse {
  status: number
  data: unknown
  headers: Record<string, string>
}

export interface TransportOptions {
  access_token?: string | undefined
  clientId?: string | undefined
  flavour?: string | undefined
  /** Returns a fresh token after a 401. */
  onUnauthorized?: (() => Promise<string | undefined>) | undefined
  /** Milliseconds. Defaults to 10,000. */
  defaultTimeout?: number | undefined
}

/** An error response, or a lost bridge. Distinct from the recording SDK's error of the same name. */
export class TransportError extends Error {
  override name = 'TransportError'
  readonly status: number
  readonly body: unknown

  constructor(message: string, status: number, body?: unknown) {
    super(message)
    this.status = status
    this.body = body
  }
}

export interface ScribeTransport {
  request(request: TransportRequest): Promise<TransportResponse>
  setAuthToken(token: string | undefined): void
}

/** Shared by both transports: the headers, and one token refresh and retry after a 401. */
export abstract class RefreshingTransport implements ScribeTransport {
  private readonly defaultTimeout: number
  private readonly options: TransportOptions
  private readonly refresh: (() => Promise<string | undefined>) | null
  private token: string | undefined

  constructor(options: TransportOptions) {
    this.options = options
    this.token = options.access_token
    this.defaultTimeout = options.defaultTimeout ?? 10_000
    this.refresh = options.onUnauthorized ? singleFlight(options.onUnauthorized) : null
  }

  protected abstract exchange(request: TransportRequest): Promise<TransportResponse>

  setAuthToken(token: string | undefined): void {
    this.token = token
  }

  async request(request: TransportRequest): Promise<TransportResponse> {
    const { token } = this
    const response = await repeatAfterRefresh<TransportResponse | TransportError>({
      send: () =>
        this.exchange(request).catch((error: unknown) => {
          if (error instanceof TransportError) return error
          throw error
        }),
      statusOf: ({ status }) => status,
      refresh: async () => {
        if (!this.refresh) return false
        // Another request may have refreshed the token meanwhile.
        if (this.token === token) this.token = await this.refresh()
        return true
      },
    })
    if (response instanceof TransportError) throw response
    if (typeof response.data === 'string' && isWebPage(response.data))
      throw new TransportError('The service could not be reached', 502)
    return response
  }

  protected headersOf(request: TransportRequest): Record<string, string> {
    const { clientId, flavour } = this.options
    const zone = timeZoneName()
    const own = new Set(Object.keys(request.headers ?? {}).map((name) => name.toLowerCase()))
    const common = {
      ...(!isRawBody(request.body) && { 'Content-Type': 'application/json' }),
      ...(this.token && { Authorization: `Bearer ${this.token}` }),
      ...(clientId && { 'client-id': clientId }),
      ...(flavour && { flavour }),
      ...(zone && { 'X-timezone': zone }),
    }
    return {
      ...Object.fromEntries(Object.entries(common).filter(([name]) => !own.has(name.toLowerCase()))),
      ...request.headers,
    }
  }

  /** Grows by 10 s per MB of JSON, so that letterhead images can be saved on a slow line. */
  protected timeLimitOf(request: TransportRequest, body: unknown): number {
    const extraSeconds = typeof body === 'string' ? Math.floor(body.length / 100_000) : 0
    return (request.timeout ?? this.defaultTimeout) + extraSeconds * 1000
  }

  protected bodyOf(request: TransportRequest): string | Blob | FormData | undefined {
    if (request.body === undefined || isRawBody(request.body)) return request.body
    return JSON.stringify(request.body)
  }
}

/** The first message found in an error body, or the fallback. */
export function extractErrorMessage(body: unknown, fallback: string): string {
  if (typeof body === 'string' && body.trim()) return body
  const { error, message, msg } = (body ?? {}) as {
    error?: { message?: unknown }
    message?: unknown
    msg?: unknown
  }
  const found = [error?.message, message, msg].find((text) => typeof text === 'string' && text)
  return (found as string | undefined) ?? (fallback || 'Request failed')
}

function isRawBody(body: unknown): body is Blob | FormData {
  return body instanceof Blob || body instanceof FormData
}
