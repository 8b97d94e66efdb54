/*
 * Sends HTTP requests on behalf of the pages and hands back plain response objects. A request goes
 * through header completion and a time-limited send; on a 401 whose request allows a retry, a
 * token refresh and a second send follow. The token store links the two sends, as it is read while
 * the headers are built and again after the refresh. A send that throws becomes a status 0
 * response instead of a rejection.
 */
import { belongsToDomain } from '../../common/maker-url.ts'
import { withTimeLimit } from '../../common/time-limit.ts'
import type { HostChannels } from '../bridge/channels.ts'
import type { NetworkRequest, NetworkResponse } from '../bridge/contract.ts'
import type { ConnectAuthRefresh, TokenStore } from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'
import { sendDirect, withoutQuery } from './direct-request.ts'
import { clientFlavour } from './client-flavour.ts'

interface RequestChannelOptions {
  environment: HostEnvironment
  tokens: Pick<TokenStore, 'getAuthToken'>
  connectAuthRefresh: ConnectAuthRefresh
  timeLimitMs?: number
}

const networkErrorResponse: NetworkResponse = {
  status: 0,
  statusText: 'Network Error',
  ok: false,
  headers: {},
  body: '',
}

/** Sends requests for the pages, with the client's headers and the doctor's token. Network failures return status 0. */
export function createNetworkRequestHandler(options: RequestChannelOptions) {
  // The limit applies to one send, not to the whole exchange: at the default, two sends may take
  // 30 seconds, and the refresh between them adds to that.
  const { environment, tokens, connectAuthRefresh, timeLimitMs = 15_000 } = options
  const { platform, version, settings } = environment
  const flavour = clientFlavour(platform)
  const isMakerUrl = (url: string) => belongsToDomain(url, settings.makerDomain)

  // The page's own auth and client-id win over the defaults, while flavour and app-version are
  // overwritten with the host's values.
  function completeHeaders(request: NetworkRequest): Headers {
    const headers = new Headers(request.headers)
    const token = tokens.getAuthToken()
    // The token is added for the maker's domain only, so a request to another host carries just
    // what the page supplied.
    if (!headers.has('auth') && token && isMakerUrl(request.url)) headers.set('auth', token)
    if (!headers.has('client-id')) headers.set('client-id', 'doc-web')
    headers.set('flavour', flavour)
    headers.set('app-version', version)
    return headers
  }

  const send = ({ url, method, body }: NetworkRequest, headers: Headers): Promise<NetworkResponse> =>
    withTimeLimit(timeLimitMs, async (signal) => {
      const sentBody = method === 'GET' || method === 'HEAD' ? null : body
      const response = await sendDirect({ url, method, headers, body: sentBody, cookies: true, signal })
      // The body is read inside the limited callback, so a response that stalls after its headers
      // still counts against the time.
      return {
        status: response.status,
        statusText: response.statusText,
        ok: response.ok,
        headers: Object.fromEntries(response.headers),
        body: await response.text(),
      }
    })

  return async function handleNetworkRequest(request: NetworkRequest): Promise<NetworkResponse> {
    const { url, method, body, retry, nalvoHost } = request
    console.log('[networkManager] request', {
      method,
      url: withoutQuery(url),
      retry,
      hasBody: body !== null,
      bodyLength: body?.length ?? 0,
      headers: redacted(request.headers),
    })
    let headers: Headers
    let first: NetworkResponse
    try {
      // This belongs in the try because Headers throws on an invalid name or value, which then
      // also yields status 0.
      headers = completeHeaders(request)
      first = await send(request, headers)
    } catch (error) {
      console.log('[networkManager] request failed (network/timeout)', String(error))
      return networkErrorResponse
    }
    console.log('[networkManager] response', first.status)
    if (first.status !== 401 || !retry) return first

    console.log('[networkManager] 401 received, attempting refresh+retry')
    // The assertion holds because completeHeaders has filled in a client-id where the page gave
    // none.
    const refresh = await connectAuthRefresh(nalvoHost, headers.get('client-id')!)
    console.log('[networkManager] refresh result', refresh)
    if (!refresh.ok) return first
    // Read again because the refresh may have replaced the token. For the maker's domain it now
    // overwrites even an auth header that the page set itself.
    const token = tokens.getAuthToken()
    // An "auth" header for an outside host is not the doctor's token, so it is left unchanged.
    if (token && isMakerUrl(url)) headers.set('auth', token)
    try {
      // This answer is final whatever its status, so a second 401 reaches the page without another
      // refresh.
      return await send(request, headers)
    } catch (error) {
      console.log('[networkManager] retry request failed (network/timeout)', String(error))
      return networkErrorResponse
    }
  }
}

export function registerNetworkChannel(channels: HostChannels, options: RequestChannelOptions): void {
  const handleNetworkRequest = createNetworkRequestHandler(options)
  channels.handle('network:request', (_page, request) => handleNetworkRequest(request))
}

/**
 * Builds a copy for the log and leaves the request's headers intact. Names match whole and in any
 * case: "Cookie" is masked, "client-id" is not.
 */
function redacted(headers: Record<string, string>): Record<string, string> {
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [
      name,
      /^(auth|authorization|cookie)$/i.test(name) ? '<redacted>' : value,
    ]),
  )
}
