/*
 * Carries each call to the patient directory over `fetch` and brings its outcome into one shape.
 * The verb methods build a request and hand it to `request`, which runs `send` under the time
 * limit and converts whatever is thrown. `send` composes the URL and headers, reads the body and
 * throws for a status outside 2xx. The configuration is fixed at construction, so a new access
 * token takes a new client.
 */
import { messageOf } from '@common/error-text.ts'
import { isWebPage } from '@common/is-web-page.ts'
import { TimeLimitError, withTimeLimit } from '@common/time-limit.ts'
import type { SdkConfig } from './config'
import {
  errorForResponse,
  PatientDirectoryError,
  PatientDirectoryNetworkError,
  PatientDirectoryTimeoutError,
} from './errors'

type Query = Record<string, string | number | undefined>

interface DirectoryRequest {
  method: 'GET' | 'POST' | 'PATCH' | 'DELETE'
  path: string
  query?: Query | undefined
  headers?: Record<string, string>
  body?: unknown
}

interface DirectoryResponse<T> {
  data: T
  status: number
  statusText: string
  headers: Record<string, string>
}

const DEFAULT_TIMEOUT_MS = 30_000

/** Sends requests to the patient directory. Every failure is a `PatientDirectoryError`; nothing is retried. */
export class PatientDirectoryHttpClient {
  private readonly config: SdkConfig & { baseUrl: string; accessToken: string; timeout: number }

  constructor(config: SdkConfig) {
    // The defaults come after the spread so that they also replace keys given as undefined. One
    // trailing slash goes from the base URL, since `urlOf` puts a slash before the path.
    this.config = {
      ...config,
      baseUrl: (config.baseUrl ?? '').replace(/\/$/, ''),
      accessToken: config.accessToken ?? '',
      timeout: config.timeout ?? DEFAULT_TIMEOUT_MS,
    }
  }

  getConfig() {
    return { ...this.config }
  }

  async request<T>(request: DirectoryRequest): Promise<DirectoryResponse<T>> {
    try {
      return await withTimeLimit(this.config.timeout, (signal) => this.send<T>(request, signal))
    } catch (error) {
      throw asDirectoryError(error)
    }
  }

  get<T>(path: string, query?: Query) {
    return this.request<T>({ method: 'GET', path, query })
  }

  post<T>(path: string, body: unknown) {
    return this.request<T>({ method: 'POST', path, body })
  }

  patch<T>(path: string, body: unknown) {
    return this.request<T>({ method: 'PATCH', path, body })
  }

  delete<T>(path: string) {
    return this.request<T>({ method: 'DELETE', path })
  }

  private async send<T>(request: DirectoryRequest, signal: AbortSignal): Promise<DirectoryResponse<T>> {
    const { method, body } = request
    // A body given with GET or DELETE is dropped. Null counts as a body and is sent as the JSON
    // text "null".
    const hasBody = body !== undefined && (method === 'POST' || method === 'PATCH')
    const response = await fetch(this.urlOf(request), {
      method,
      headers: this.headersWith(request.headers),
      credentials: 'include',
      signal,
      ...(hasBody && { body: JSON.stringify(body) }),
    })
    const data = await readBody(response)
    // The status is checked before the web page test, so an HTML page sent with a 502 still
    // becomes a server error with its status.
    if (!response.ok) throw errorForResponse(response.status, data)
    if (isWebPage(data)) throw new PatientDirectoryNetworkError('A web page came instead of a response')
    const { status, statusText } = response
    return { data: data as T, status, statusText, headers: Object.fromEntries(response.headers) }
  }

  /**
   * Undefined parameters are left out: path "list" with `{ page: 2, select: undefined }` ends in
   * "/list?page=2". Empty strings stay, as "name=". Without parameters no "?" is added, so a path
   * may bring its own query.
   */
  private urlOf({ path, query = {} }: DirectoryRequest): string {
    const given = Object.entries(query).filter(([, value]) => value !== undefined)
    const search = new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString()
    return `${this.config.baseUrl}${path.startsWith('/') ? '' : '/'}${path}${search && `?${search}`}`
  }

  /**
   * The order sets the precedence: a request's own headers replace the defaults and the token, but
   * not the client-id, which is set last.
   */
  private headersWith(extra: Record<string, string> = {}): Headers {
    const headers = new Headers({ 'Content-Type': 'application/json', Accept: 'application/json' })
    if (this.config.accessToken) headers.set('Authorization', `Bearer ${this.config.accessToken}`)
    for (const [name, value] of Object.entries(extra)) headers.set(name, value)
    headers.set('client-id', 'pt-directory-sdk')
    return headers
  }
}

async function readBody(response: Response): Promise<unknown> {
  const text = await response.text()
  if (!text || !response.headers.get('content-type')?.includes('application/json')) return text
  try {
    return JSON.parse(text)
  } catch (error) {
    // An error's status matters more than its body: a 401 must still lead to a token refresh.
    if (response.ok) throw error
    return text
  }
}

/**
 * Errors from `send` already have their class and pass unchanged. What matches no case, such as
 * malformed JSON in a successful response, becomes the base class without a status.
 */
function asDirectoryError(error: unknown): PatientDirectoryError {
  if (error instanceof PatientDirectoryError) return error
  if (error instanceof TimeLimitError) return new PatientDirectoryTimeoutError()
  if (error instanceof TypeError && error.message.includes('fetch'))
    return new PatientDirectoryNetworkError('Network connection failed')
  return new PatientDirectoryError(messageOf(error, 'Unknown error occurred'))
}
