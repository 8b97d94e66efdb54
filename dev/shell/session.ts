// The windows' shared session: permissions, header hooks and protocol handlers, built on DevTools request interception.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream as NodeReadableStream } from 'node:stream/web'
import type { Protocol } from 'devtools-protocol'
import type * as Electron from 'electron'
import { singleFlight } from '../../common/single-flight.ts'
import type { Browser } from './browser.ts'
import type { DevToolsSession } from './devtools.ts'

type HeaderMap = Record<string, string>
type MultiHeaderMap = Record<string, string[]>
type SchemeHandler = (request: Request) => Response | Promise<Response>

/**
 * The request stays paused until `result` is called, so a hook that never calls it leaves the
 * request hanging.
 */
interface BeforeSend {
  urls: string[]
  ask: (
    details: { url: string; method: string; requestHeaders: HeaderMap },
    result: (response: Electron.BeforeSendResponse) => void,
  ) => void
}
interface Received {
  urls: string[]
  ask: (
    details: { url: string; method: string; statusCode: number; responseHeaders: MultiHeaderMap },
    result: (response: Electron.HeadersReceivedResponse) => void,
  ) => void
}
type CompletedDetails = { url: string; method: string; statusCode: number }
/**
 * Unlike the other two hooks, this one gets no callback, so it can't delay or change a response.
 */
interface Completed {
  urls: string[]
  tell: (details: CompletedDetails) => void
}

/** The header that carries the original URL of a request that was redirected to the relay. */
const relayedUrl = 'x-shell-url'

export class Session {
  permission: Parameters<Electron.Session['setPermissionRequestHandler']>[0] = null
  permissionCheck: Parameters<Electron.Session['setPermissionCheckHandler']>[0] = null
  display: Parameters<Electron.Session['setDisplayMediaRequestHandler']>[0] = null
  private readonly browser: () => Promise<Browser>
  private readonly schemes = new Map<string, SchemeHandler>()
  private before: BeforeSend | null = null
  private received: Received | null = null
  private completed: Completed | null = null
  /**
   * Whether the requestPaused listener has been added. It must be added only once, however often
   * apply runs.
   */
  private intercepting = false

  constructor(browser: () => Promise<Browser>) {
    this.browser = browser
  }

  setPermissionRequestHandler(handler: Session['permission']): void {
    this.permission = handler
  }
  setPermissionCheckHandler(handler: Session['permissionCheck']): void {
    this.permissionCheck = handler
  }
  setSpellCheckerEnabled(_on: boolean): void {}
  setDisplayMediaRequestHandler(handler: Session['display'], _options?: object): void {
    this.display = handler
  }

  async clearCache(): Promise<void> {
    await (await this.browser()).clearCache()
  }
  async clearStorageData(_options: { storages: ['cookies', 'indexdb'] }): Promise<void> {
    // The options aren't read, because their type allows only this one pair of storages. Both are
    // cleared, one after the other.
    const browser = await this.browser()
    await browser.clearCookies()
    await browser.clearDatabases()
  }

  /**
   * Each hook has a single slot, so a new handler replaces the previous one and null clears it.
   * The slot is set before apply, which builds its patterns from the slots.
   */
  readonly webRequest = {
    onBeforeSendHeaders: (...args: [{ urls: string[] }, BeforeSend['ask']] | [BeforeSend['ask'] | null]) => {
      this.before = withFilter(args, (urls, ask) => ({ urls, ask }))
      this.apply()
    },
    onHeadersReceived: (...args: [{ urls: string[] }, Received['ask']] | [Received['ask'] | null]) => {
      this.received = withFilter(args, (urls, ask) => ({ urls, ask }))
      this.apply()
    },
    onCompleted: (...args: [{ urls: string[] }, Completed['tell']] | [Completed['tell'] | null]) => {
      this.completed = withFilter(args, (urls, tell) => ({ urls, tell }))
      this.apply()
    },
  }

  readonly protocol = {
    handle: (scheme: string, handler: SchemeHandler) => {
      this.schemes.set(scheme, handler)
      this.apply()
    },
    unhandle: (scheme: string) => {
      this.schemes.delete(scheme)
      this.apply()
    },
  }

  /** Interception only affects pages that loaded while it was on, so it is enabled at start-up and never disabled. */
  apply(): void {
    // The patterns are built after the browser promise resolves, so they reflect the hooks and
    // schemes set by then, not those at the time of the call.
    void this.browser().then(async ({ root }) => {
      if (!this.intercepting) {
        // The flag is set with no await after the check. Overlapping calls therefore can't both
        // add the listener, which would answer each paused request twice.
        this.intercepting = true
        root.when('Fetch.requestPaused', (event) => {
          // The page may be gone by the time we respond
          this.paused(root, event).catch(() => {})
        })
      }
      const requests = [...[...this.schemes.keys()].map((s) => `${s}://*`), ...anyPort(this.before?.urls)]
      // Both of these hooks need the status code, which only exists at the response stage.
      // Patterns that they share are merged into one.
      const responses = anyPort([...(this.received?.urls ?? []), ...(this.completed?.urls ?? [])])
      // The first entry is present even when there are no hooks or schemes, so the list is never
      // empty.
      const patterns: Protocol.Fetch.RequestPattern[] = [
        { urlPattern: 'shell-none:*' },
        ...requests.map((urlPattern) => ({ urlPattern })),
        ...responses.map((urlPattern) => ({ urlPattern, requestStage: 'Response' as const })),
      ]
      await root.send('Fetch.enable', { patterns })
    })
  }

  /**
   * Sorts a paused event by its stage: an error reason means the request failed, no status code
   * means it hasn't been sent, and a status code means that response headers have arrived. Each
   * branch has to answer the event, or the request would stay paused.
   */
  private async paused(root: DevToolsSession, event: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId } = event
    // Chromium reports fonts as failed before requesting them. If continued, they load, and real failures still fail
    if (event.responseErrorReason) await root.send('Fetch.continueRequest', { requestId })
    else if (event.responseStatusCode === undefined) await this.pausedRequest(root, event)
    else await this.pausedResponse(root, event, event.responseStatusCode)
  }

  /**
   * Asks the before-send hook first, then either lets the request go to the network or, if its
   * scheme has a handler, redirects it to the relay.
   */
  private async pausedRequest(
    root: DevToolsSession,
    { requestId, request }: Protocol.Fetch.RequestPausedEvent,
  ): Promise<void> {
    const { url, method } = request
    let requestHeaders = request.headers
    const { before } = this
    // As in Electron, the hook never sees a request that a protocol handler takes
    if (before && !this.schemes.has(schemeOf(url)) && matches(before.urls, url)) {
      // The hook gets a copy of the headers, so changes to that object only count if the hook
      // returns it.
      const result = await new Promise<Electron.BeforeSendResponse>((done) =>
        before.ask({ url, method, requestHeaders: { ...requestHeaders } }, done),
      )
      if (result.cancel) {
        await root.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
        return
      }
      // Returned headers replace the whole set and are not merged: a header that the hook leaves
      // out is not sent. Without returned headers, the request keeps its own.
      requestHeaders = (result.requestHeaders as HeaderMap | undefined) ?? requestHeaders
    }
    if (!this.schemes.has(schemeOf(url))) {
      await root.send('Fetch.continueRequest', { requestId, headers: asList(requestHeaders) })
      return
    }
    // DevTools can only fulfil a request with a complete body. Redirecting it to a loopback server, invisibly to the
    // page, lets both the request and the response stream.
    const headers = asList({ ...requestHeaders, [relayedUrl]: url })
    // Chromium would send requests for the same URL one after the other.
    const relay = (await this.relay()) + requestId
    // The request id only makes the address unique. The relay doesn't read the path; it takes the
    // real URL from the added header.
    await root.send('Fetch.continueRequest', { requestId, url: relay, headers })
  }

  /**
   * Lets the received hook replace the headers, releases the response, and only then tells the
   * completed hook.
   */
  private async pausedResponse(
    root: DevToolsSession,
    { requestId, request, ...response }: Protocol.Fetch.RequestPausedEvent,
    statusCode: number,
  ): Promise<void> {
    const { url, method } = request
    const responseHeaders: MultiHeaderMap = {}
    // DevTools lists a repeated header as separate entries, while Electron's hook expects one
    // array per name. Two `set-cookie` entries become one key with two values.
    for (const { name, value } of response.responseHeaders ?? []) (responseHeaders[name] ??= []).push(value)
    // Both hooks are read before the first await, so replacing one while this response waits
    // doesn't affect it.
    const { received, completed } = this
    let changed: Electron.HeadersReceivedResponse = {}
    if (received && matches(received.urls, url))
      changed = await new Promise((done) => received.ask({ url, method, statusCode, responseHeaders }, done))
    // With only the request id, the response continues unchanged. Replaced headers are sent along
    // with the original status code.
    await root.send('Fetch.continueResponse', {
      requestId,
      ...(changed.responseHeaders
        ? { responseCode: statusCode, responseHeaders: asList(changed.responseHeaders as MultiHeaderMap) }
        : {}),
    })
    // Requests served by a protocol handler don't count as session requests
    if (completed && !this.schemes.has(schemeOf(url)) && matches(completed.urls, url))
      completed.tell({ url, method, statusCode })
  }

  /**
   * Empty until the relay is listening, which is how relay() knows whether it has to start it.
   */
  private relayUrl = ''
  private readonly startRelay = singleFlight(async () => {
    const server = createServer((request, response) => {
      // Chromium repeats a request when a connection that it has used before is dropped
      response.shouldKeepAlive = false
      // Dropping the connection fails the page's request, as a rejected handler does in Electron
      this.relayed(request, response).catch(() => response.destroy())
    })
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
    // Without this, the open server would keep the Node process running.
    server.unref()
    this.relayUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  })
  private async relay(): Promise<string> {
    if (!this.relayUrl) await this.startRelay()
    return this.relayUrl
  }

  /**
   * Rebuilds the original request from the relayed one, runs the scheme's handler, and streams its
   * response back with CORS headers that let the page read it.
   */
  private async relayed(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = String(request.headers[relayedUrl])
    // Node lower-cases incoming header names, so these lookups work however Chromium spells them.
    // The referrer is taken out because it is passed to Request as an option, not as a header.
    const { origin = '*', referer: referrer, ...others } = request.headers
    const requestedHeaders = others['access-control-request-headers']
    const readable = {
      'access-control-allow-origin': origin,
      'access-control-allow-credentials': 'true',
      'access-control-allow-methods': others['access-control-request-method'],
      'access-control-allow-headers': requestedHeaders,
    }
    // A preflight is an OPTIONS request that names the method it asks for. It is answered here and
    // granted what it asks. Any other OPTIONS request goes on to the handler.
    if (request.method === 'OPTIONS' && readable['access-control-allow-methods']) {
      response.writeHead(204, definedOnly(readable)).end()
      return
    }
    const headers = new Headers()
    for (const [name, value] of Object.entries(others))
      if (!addedLater.test(name)) headers.set(name, String(value))
    const { method = 'GET' } = request
    // The Request constructor rejects a body on GET and HEAD, so those get null. Other methods
    // stream theirs.
    const body = method === 'GET' || method === 'HEAD' ? null : Readable.toWeb(request)
    // Node requires `duplex: 'half'` when a request body is a stream.
    const init = { method, headers, body, duplex: 'half', ...(referrer && { referrer }) } as RequestInit
    // pausedRequest only redirects schemes that have a handler. If the scheme was unhandled in the
    // meantime, this throws and the connection is dropped.
    const result = await this.schemes.get(schemeOf(url))!(new Request(url, init))
    // The names are collected before the CORS headers are added, so only the handler's own headers
    // are listed. A response with just a content type exposes `content-type`.
    const exposed = Array.from(result.headers.keys()).join()
    for (const [name, value] of Object.entries(definedOnly(readable))) result.headers.set(name, value)
    result.headers.set('access-control-expose-headers', exposed)
    // writeHead accepts a flat list of alternating names and values. Unlike an object, the list
    // can hold several `set-cookie` headers, which Headers yields one by one.
    response.writeHead(result.status, result.statusText, [...result.headers].flat())
    // pipeline also ends the response, and rejects if either side fails. Without a body, the
    // response has to be ended here.
    if (result.body) await pipeline(Readable.fromWeb(result.body as NodeReadableStream), response)
    else response.end()
  }
}

/**
 * Electron intercepts a request before Chromium's network service adds these headers, and applies its CORS rules: a
 * handler sees no preflights, and the page can read every response.
 */
const addedLater =
  /^(x-shell-url|host|connection|transfer-encoding|content-length|cookie|sec-fetch-.*|access-control-.*)$/

/**
 * Drops empty values as well as undefined ones, so a request without preflight headers gets no
 * blank CORS headers back.
 */
const definedOnly = (headers: Record<string, string | undefined>) =>
  Object.fromEntries(Object.entries(headers).filter((entry): entry is [string, string] => !!entry[1]))

/**
 * Accepts both of Electron's call forms: a filter with a handler, or a handler alone, which then
 * applies to all URLs. A lone null gives null, which clears the hook.
 */
function withFilter<F, T>(
  args: [{ urls: string[] }, F] | [F | null],
  make: (urls: string[], ask: F) => T,
): T | null {
  if (args.length === 2) return make(args[0].urls, args[1])
  return args[0] ? make(['<all_urls>'], args[0]) : null
}

const schemeOf = (url: string) => new URL(url).protocol.slice(0, -1)

/**
 * Makes one entry per value: `{ a: ['1', '2'], b: '3' }` gives three entries, two of them named
 * `a`.
 */
const asList = (headers: Record<string, string | string[]>) =>
  Object.entries(headers).flatMap(([name, values]) => [values].flat().map((value) => ({ name, value })))

/** Electron's patterns match any port unless they specify one. DevTools patterns can't, so they get only the scheme. */
const anyPort = (patterns: string[] = []) => [
  ...new Set(patterns.map((p) => (p === '<all_urls>' ? '*' : p.replace(/^([^:]+:\/\/).*/, '$1*')))),
]

/**
 * Checks the URL against Electron's patterns exactly, which is needed because the DevTools
 * patterns were widened to the scheme and pause more than was asked for.
 */
export function matches(patterns: string[], url: string): boolean {
  const { protocol, host, hostname, pathname, search } = new URL(url)
  return patterns.some((pattern) => {
    if (pattern === '<all_urls>') return true
    // A pattern without a path matches any path. One that doesn't parse gets an empty scheme,
    // which matches no URL.
    const [, scheme = '', wantedHost = '', path = '/*'] = /^([^:]+):\/\/([^/]*)(\/.*)?$/.exec(pattern) ?? []
    if (!wildcard(scheme).test(protocol.slice(0, -1)) || !wildcard(path).test(pathname + search)) return false
    // `*.example.com` also covers `example.com` itself, which the wildcard alone would miss
    // because of its dot.
    const parent = wantedHost.startsWith('*.') ? wantedHost.slice(2) : null
    // `host` includes a non-default port and `hostname` doesn't. So `localhost` matches
    // `localhost:5173`, while `localhost:3000` doesn't.
    return wildcard(wantedHost).test(host) || wildcard(wantedHost).test(hostname) || hostname === parent
  })
}

/**
 * Escapes every special character except the asterisk, which then becomes `.*`. `*.example.com`
 * turns into `^.*\.example\.com$`; the anchors make it match the whole text.
 */
const wildcard = (text: string) =>
  new RegExp(`^${text.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replace(/\*/g, '.*')}$`)
