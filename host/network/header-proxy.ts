import { session } from 'electron'
import { belongsToDomain } from '../../common/maker-url.ts'
import { requestIdHeader } from '../bridge/arguments.ts'
import type { Reporting } from '../contracts.ts'
import type { CompletedRequest } from '../process/session-end.ts'
import { sendDirect, withoutQuery } from './direct-request.ts'
import { redirectRule } from './foreign-redirects.ts'
import { addMakerHeaders, hasPageKey, type MakerHeaderOptions } from './maker-headers.ts'

interface HeaderProxyOptions extends MakerHeaderOptions {
  reporting: Reporting
  /** Only the application's own pages get permissive CORS headers. */
  isOwnPage: (url: string) => boolean
  onCompleted: (request: CompletedRequest) => void
}

/** For requests that no page can give up, such as those of images, workers and a page that has crashed. */
const unnamedLimitMs = 120_000
const allowedMethods = 'GET, POST, PUT, DELETE, PATCH, OPTIONS, HEAD'
const allowedHeaders =
  'Content-Type, Authorization, auth, client-id, X-Requested-With, Accept, Accept-Language, Content-Language, ' +
  'Range, Cache-Control, Pragma, flavour, app-version'

/**
 * Forwards every HTTPS request of the windows, rewriting CORS headers so that the application can read the responses.
 */
export function createHeaderProxy(options: HeaderProxyOptions) {
  const { environment, reporting, isOwnPage, onCompleted } = options
  let totalFailures = 0
  /** The requests without a response yet, by the ids that their pages gave them. */
  const waiting = new Map<string, { method: string; waits: AbortController }>()

  async function forward(request: Request): Promise<Response> {
    const { url, method } = request
    const shownUrl = withoutQuery(url)
    const requested = request.headers
    const origin = requested.get('origin')
    const readable = origin === null || isOwnPage(`${origin}/`)
    console.log(`[proxy] ${method} ${shownUrl}`)
    if (readable && method === 'OPTIONS' && requested.has('access-control-request-method'))
      return new Response(null, { status: 204, headers: crossOriginHeaders(requested) })

    const isMakerUrl = belongsToDomain(url, environment.settings.makerDomain)
    const headers = new Headers(requested)
    headers.delete(requestIdHeader)
    // The maker's services also accept the session cookie, so only requests that get the token may carry it.
    const cookies = isMakerUrl && hasPageKey(headers, options.pageKey)
    if (isMakerUrl) addMakerHeaders(headers, options)
    const redirects = redirectRule(request, isOwnPage)
    // Electron's own signal never aborts. Once there is a response, Electron closes its body when the page is done with it.
    const waits = new AbortController()
    const id = requested.get(requestIdHeader)
    if (id) waiting.set(id, { method, waits })
    const limit = id ? undefined : setTimeout(() => waits.abort(), unnamedLimitMs)
    let response: Response
    try {
      // Buffered: storage hosts require Content-Length, and a redirect may need the body again.
      const body = request.body ? new Uint8Array(await request.arrayBuffer()) : null
      response = await sendDirect({
        url,
        method,
        headers,
        body,
        cookies,
        redirects,
        signal: waits.signal,
      })
    } catch (error) {
      if (!waits.signal.aborted) reportFailure(error, url)
      throw error
    } finally {
      clearTimeout(limit)
      if (id) waiting.delete(id)
    }
    console.log(`[proxy] ${method} ${shownUrl} -> ${response.status}`)
    onCompleted({ method, url, statusCode: response.status })
    if (!readable) return response
    const { status, statusText } = response
    return new Response(response.body, {
      status,
      statusText,
      headers: crossOriginHeaders(requested, response.headers),
    })
  }

  function reportFailure(error: unknown, url: string): void {
    console.error(`[proxy] fetch error for ${withoutQuery(url)}:`, error)
    totalFailures++
    if (totalFailures !== 1 && totalFailures % 20 !== 0) return
    const host = URL.canParse(url) ? new URL(url).host : 'unparseable'
    reporting.reportError(error, {
      domain: 'infra',
      component: 'https_proxy',
      extra: { host, totalFailures },
    })
  }

  return {
    /** A page has given up a request, which would keep its connection: Chromium opens only six to a server. */
    abort: (requestId: string) => waiting.get(requestId)?.waits.abort(),
    /** The page is gone, and needs no response any more. What it was saving still arrives. */
    pageLost: () =>
      waiting.forEach(({ method, waits }) => {
        if (method === 'GET') waits.abort()
        else setTimeout(() => waits.abort(), unnamedLimitMs)
      }),
    install(): void {
      session.defaultSession.protocol.handle('https', forward)
      console.log('[proxy] HTTPS protocol handler registered')
    },
    remove(): void {
      try {
        session.defaultSession.protocol.unhandle('https')
      } catch {
        // It was never installed.
      }
      console.log('[proxy] HTTPS protocol handler unregistered')
    },
  }
}

/** The response's headers, with the server's CORS headers replaced by ones that allow the requesting page. */
function crossOriginHeaders(requested: Headers, responseHeaders = new Headers()): Headers {
  const headers = new Headers()
  responseHeaders.forEach((value, name) => {
    if (!name.startsWith('access-control-')) headers.append(name, value)
  })
  const origin = requested.get('origin')
  headers.set('Access-Control-Allow-Origin', origin ?? '*')
  if (origin) headers.set('Access-Control-Allow-Credentials', 'true')
  headers.set('Access-Control-Allow-Methods', allowedMethods)
  const wanted = requested.get('access-control-request-headers')
  headers.set('Access-Control-Allow-Headers', wanted ? `${allowedHeaders}, ${wanted}` : allowedHeaders)
  headers.set('Access-Control-Max-Age', '86400')
  return headers
}
