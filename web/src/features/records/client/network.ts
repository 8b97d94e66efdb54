/*
 * Sends JSON requests to the records service and the vault, posts files to storage, and turns
 * failures into NalvoCareApiError. Both request methods go through executeRequest, which builds
 * headers anew for each attempt, hands them to the desktop bridge or to fetch, and lets
 * repeatAfterRefresh try again once tryRefreshToken has stored a new token. The token belongs to
 * the instance, so a renewed one also serves later requests. File posts bypass all this: they have
 * their own time limit and a queue shared by all instances.
 */
import { concurrencyLimit } from '@common/concurrency-limit.ts'
import { isRecord } from '@common/is-record.ts'
import { parseJson } from '@common/parse-json.ts'
import { repeatAfterRefresh } from '@common/repeat-after-refresh.ts'
import { TimeLimitError, withTimeLimit } from '@common/time-limit.ts'
import { settings } from '@/core/settings'
import { NalvoCareApiError, toApiError } from './errors'
import type { FileContent } from './types'

export interface NetworkOptions {
  /** Selects the default hosts; "prod" when absent. */
  environment?: 'prod' | 'dev'
  /**
   * Replaces the environment's API host. Paths are appended unchanged and start with a slash, so
   * this should not end with one.
   */
  baseUrl?: string
  vaultBaseUrl?: string
  /** "bridge" sends JSON requests through the desktop host. Files are always sent directly from the page. */
  transport?: 'native' | 'bridge'
  /**
   * These override the JSON content headers, and are overridden in turn by the bearer token and by
   * a request's own headers.
   */
  defaultHeaders?: Record<string, string>
  /** Called for a new access token after a 401. */
  onUnauthorized?: () => Promise<string | null | undefined>
}

export type Method = 'GET' | 'POST' | 'PATCH' | 'DELETE'
type HeaderMap = Record<string, string>

interface Outgoing {
  url: string
  method: Method
  headers: HeaderMap
  body: string | null
}

const REQUEST_LIMIT_MS = 30_000
const RENEWAL_LIMIT_MS = 5000
const UPLOAD_MS_PER_MIB = 10_000
export const MIB = 1024 * 1024

/** Shared by all clients. A browser would queue further posts itself, with their timers already running. */
const storagePosts = concurrencyLimit(6)

/** JSON requests to the records service and the vault, and file posts to storage. Fails with NalvoCareApiError. */
export class RecordsNetwork {
  private readonly options: NetworkOptions
  private readonly baseUrl: string
  private readonly vaultBaseUrl: string
  private authToken: string | undefined

  constructor(options: NetworkOptions) {
    const hosts = options.environment === 'dev' ? settings.hosts.DEV : settings.hosts.PROD
    this.options = options
    this.baseUrl = options.baseUrl ?? hosts.api
    this.vaultBaseUrl = options.vaultBaseUrl ?? hosts.vault
  }

  setAuthToken(token: string | undefined): void {
    this.authToken = token
  }

  /** The parsed response body; null when it is not JSON. */
  request<T>(method: Method, path: string, body?: unknown, headers?: HeaderMap): Promise<T | null> {
    return this.executeRequest(this.baseUrl, method, path, body, headers)
  }

  requestVault<T>(method: Method, path: string, body?: unknown, headers?: HeaderMap): Promise<T | null> {
    return this.executeRequest(this.vaultBaseUrl, method, path, body, headers)
  }

  /** Posts a file to a presigned form, without token or cookies. Only 204 means that it is stored. */
  async uploadToS3(url: string, fields: HeaderMap, file: FileContent, filename: string): Promise<void> {
    // FormData accepts a filename only together with a Blob, and the time limit below needs the
    // size.
    const blob = file instanceof Blob ? file : new Blob([file])
    const form = new FormData()
    for (const [name, value] of Object.entries(fields)) form.append(name, value)
    // S3 ignores form fields that follow the file, so the file goes last.
    form.append('file', blob, filename)
    const post = async (signal: AbortSignal) => {
      // No Content-Type is set here, because the browser must add the multipart boundary itself.
      const response = await fetch(url, { method: 'POST', body: form, credentials: 'omit', signal })
      if (response.status === 204) return
      const text = await response.text().catch(() => '')
      throw new NalvoCareApiError(`File upload failed with status ${response.status}`, response.status, text)
    }
    // A 5 MiB file gets 30,000 + 50,000 = 80,000 ms, so a large file is not cut off by the limit
    // meant for small requests.
    const limitMs = REQUEST_LIMIT_MS + Math.ceil((blob.size / MIB) * UPLOAD_MS_PER_MIB)
    try {
      // The limit starts inside the queued callback, so time spent waiting for a slot does not
      // count.
      await storagePosts(() => withTimeLimit(limitMs, post))
    } catch (error) {
      throw toApiError(error)
    }
  }

  private async executeRequest<T>(
    base: string,
    method: Method,
    path: string,
    body: unknown,
    headers: HeaderMap = {},
  ): Promise<T | null> {
    // Reads the token through commonHeaders at each attempt; headers built once outside would
    // repeat the rejected token.
    const send = (isRetry: boolean) => {
      const outgoing = {
        url: base + path,
        method,
        headers: mergeHeaders(...this.commonHeaders(), headers),
        body: body === undefined ? null : JSON.stringify(body),
      }
      const bridge = this.getBridge()
      return (
        bridge?.request?.({ ...outgoing, retry: !isRetry, nalvoHost: base }) ?? executeViaNative(outgoing)
      )
    }
    const result = await repeatAfterRefresh<{ status: number; ok: boolean; body: string }>({
      send,
      statusOf: ({ status }) => status,
      refresh: () => this.tryRefreshToken(),
    }).catch((error: unknown) => {
      throw toApiError(error)
    })
    // Error bodies are parsed too, since the service's own message is preferred over the generic
    // one.
    const data = parseJson(result.body) ?? null
    if (result.ok) return data as T | null
    const message = isRecord(data) && typeof data['message'] === 'string' && data['message']
    throw new NalvoCareApiError(message || `Request failed with status ${result.status}`, result.status, data)
  }

  private getBridge() {
    return this.options.transport === 'bridge' ? globalThis.window?.networkApi : undefined
  }

  private commonHeaders(): HeaderMap[] {
    return [
      { 'Content-Type': 'application/json', Accept: 'application/json' },
      this.options.defaultHeaders ?? {},
      this.authToken ? { Authorization: `Bearer ${this.authToken}` } : {},
    ]
  }

  private async tryRefreshToken(): Promise<boolean> {
    const { onUnauthorized } = this.options
    if (!onUnauthorized) return false
    // A renewal that takes longer than five seconds counts as no new token. Other errors pass
    // through to executeRequest, which converts them.
    const token = await withTimeLimit(RENEWAL_LIMIT_MS, () => onUnauthorized()).catch((error: unknown) => {
      if (error instanceof TimeLimitError) return undefined
      throw error
    })
    if (token) this.authToken = token
    return Boolean(token)
  }
}

/**
 * The body is read inside the limit, so a response that stalls after its headers is also cut off.
 */
const executeViaNative = ({ url, ...init }: Outgoing) =>
  withTimeLimit(REQUEST_LIMIT_MS, async (signal) => {
    const response = await fetch(url, { ...init, credentials: 'include', signal })
    return { status: response.status, ok: response.ok, body: await response.text() }
  })

/** A later header replaces an earlier one, whatever the case of its name. */
function mergeHeaders(...maps: HeaderMap[]): HeaderMap {
  const entries = maps.flatMap((map) => Object.entries(map))
  // The last of several equal keys wins: "Accept" from the defaults and "accept" from a caller
  // become one entry with the caller's value. Left in different case, fetch would join both
  // values.
  return Object.fromEntries(entries.map(([name, value]) => [name.toLowerCase(), value]))
}
