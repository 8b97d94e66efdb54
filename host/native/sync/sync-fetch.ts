import { repeatAfterRefresh } from '../../../common/repeat-after-refresh.ts'
import { withTimeLimit } from '../../../common/time-limit.ts'
import type { ConnectAuthRefresh, TokenStore } from '../../contracts.ts'
import { sendDirect, type DirectRequest } from '../../network/direct-request.ts'

export interface SyncRequest {
  method: 'GET' | 'POST' | 'PATCH'
  headers?: Record<string, string>
  body?: string | Uint8Array
}

export interface SyncFetchOptions {
  /** "none" is for presigned storage forms, which must not see the token. */
  headerStyle?: 'auth' | 'bearer' | 'none'
  clientId?: string
  timeoutMs?: number
  retryOn401?: boolean
  /** The API host that refreshes the token. */
  nalvoHost: string
  /** Runs before the request and before its retry. Throwing prevents the send. */
  beforeSend?: () => void
}

/** The body has already been read, so that the time limit covers it. */
export interface SyncResponse {
  ok: boolean
  status: number
  statusText: string
  text: string
}

export type SyncFetch = ReturnType<typeof createSyncFetch>

class AuthRefreshError extends Error {
  readonly authRefreshFailed = true
  readonly isNetworkError: boolean

  constructor(isNetworkError: boolean) {
    super('NALVO auth refresh failed')
    this.isNetworkError = isNetworkError
  }
}

export const isAuthRefreshFailure = (error: unknown): error is AuthRefreshError =>
  error instanceof AuthRefreshError

/** Returns the response for any HTTP status. Throws if there is no response, or the token can't be refreshed. */
export function createSyncFetch(dependencies: {
  flavour: string
  tokens: Pick<TokenStore, 'getAuthToken'>
  connectAuthRefresh: ConnectAuthRefresh
}) {
  const { flavour, tokens, connectAuthRefresh } = dependencies

  return function syncFetch(
    url: string,
    request: SyncRequest,
    options: SyncFetchOptions,
  ): Promise<SyncResponse> {
    const { headerStyle = 'auth', clientId = 'doc-web', timeoutMs = 15_000, retryOn401 = true } = options

    function applySyncHeaders(headers: Headers): void {
      if (headerStyle === 'none') return
      const token = tokens.getAuthToken()
      headers.set('flavour', flavour)
      if (headerStyle === 'auth') {
        if (token && !headers.has('auth')) headers.set('auth', token)
        if (!headers.has('client-id')) headers.set('client-id', clientId)
      } else if (token && !headers.has('authorization')) headers.set('authorization', `Bearer ${token}`)
    }

    return repeatAfterRefresh({
      send(isRepeat) {
        options.beforeSend?.()
        const headers = new Headers(request.headers)
        if (isRepeat) for (const name of ['auth', 'authorization']) headers.delete(name)
        applySyncHeaders(headers)
        return fetchWithTimeout({ ...request, url, headers, cookies: headerStyle !== 'none' }, timeoutMs)
      },
      statusOf: ({ status }) => status,
      async refresh() {
        if (!retryOn401 || headerStyle === 'none') return false
        const { ok, isNetworkError } = await connectAuthRefresh(options.nalvoHost, clientId)
        if (!ok) throw new AuthRefreshError(isNetworkError)
        return true
      },
    })
  }
}

function fetchWithTimeout(request: DirectRequest, timeoutMs: number): Promise<SyncResponse> {
  return withTimeLimit(timeoutMs, async (signal) => {
    const response = await sendDirect({ ...request, signal })
    const { ok, status, statusText } = response
    return { ok, status, statusText, text: await response.text() }
  })
}
