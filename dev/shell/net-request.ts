// Electron's net.request on Node's own HTTP client, which never passes through Chromium.
import { EventEmitter } from 'node:events'
import http, { type ClientRequest, type IncomingMessage } from 'node:http'
import https from 'node:https'
import type * as Electron from 'electron'

/** Electron's client is Chromium's, so it follows Chromium's host rules: "MAP localhost:4810 127.0.0.1:5000". */
const hostRules = new Map(
  Array.from((process.env['SHELL_CHROMIUM_ARGS'] ?? '').matchAll(/MAP (\S+) ([^\s",]+)/g), ([, from, to]) => [
    from,
    to!,
  ]),
)

/** The cookies of the windows' session. Set by electron.ts; there are none in unit tests. */
export const sessionCookies = { headerFor: null as ((url: string) => Promise<string>) | null }

/** Chromium refuses a request with one of these. */
const restrictedHeaders =
  /^(content-length|host|trailer|te|upgrade|cookie2|keep-alive|transfer-encoding)$|^connection: *upgrade$/i

/** Chromium's names for Node's errors. Node reports a connection that was closed without a response as reset. */
const netErrors: Record<string, string> = {
  ECONNREFUSED: 'CONNECTION_REFUSED',
  ECONNRESET: 'EMPTY_RESPONSE',
  ENOTFOUND: 'NAME_NOT_RESOLVED',
  EAI_AGAIN: 'NAME_NOT_RESOLVED',
  ETIMEDOUT: 'CONNECTION_TIMED_OUT',
  DEPTH_ZERO_SELF_SIGNED_CERT: 'CERT_AUTHORITY_INVALID',
  UNABLE_TO_VERIFY_LEAF_SIGNATURE: 'CERT_AUTHORITY_INVALID',
  restricted: 'INVALID_ARGUMENT',
}
/**
 * A code that is not in the table, or an error without a code, gives net::ERR_FAILED.
 */
const netError = ({ code = '' }: NodeJS.ErrnoException) =>
  new Error(`net::ERR_${netErrors[code] ?? 'FAILED'}`)

/** Over HTTP/1.1, Chromium opens this many connections to a server. Further requests wait for one to become free. */
const connections = { maxSockets: 6, keepAlive: true, timeout: 5000 }
/**
 * Shared by all requests, because Node counts sockets per agent: an agent for each request would
 * never reach the limit, nor reuse an open connection.
 */
const agents = { http: new http.Agent(connections), https: new https.Agent(connections) }

class NetRequest extends EventEmitter {
  private readonly mode: Electron.ClientRequestConstructorOptions['redirect']
  private readonly method: string
  private outgoing: ClientRequest
  private aborted = false
  private followed = false
  private readonly withCookies: boolean
  private isRefused = false
  private url = ''

  constructor(options: Electron.ClientRequestConstructorOptions) {
    super()
    this.mode = options.redirect ?? 'follow'
    this.method = options.method ?? 'GET'
    this.withCookies = options.credentials === 'include'
    // Must come before the headers, which are stored on the outgoing request. Node sends nothing
    // of it until the first write() or end(), and reports errors later, so the caller still has
    // time to attach listeners.
    this.outgoing = this.open(urlOf(options), this.method)
    for (const [name, value] of Object.entries(options.headers ?? {})) this.setHeader(name, String(value))
  }

  private open(url: URL, method: string): ClientRequest {
    this.url = url.href
    const options = { method, ...mappedHost(url) }
    const outgoing =
      url.protocol === 'https:'
        ? https.request(url, { ...options, agent: agents.https })
        : http.request(url, { ...options, agent: agents.http })
    outgoing.on('response', (incoming) => this.answered(url, incoming))
    outgoing.on('error', (error) => {
      // Destroying a request that has no response yet makes Node report an error too. After
      // abort(), listeners get 'abort' instead.
      if (!this.aborted) this.emit('error', netError(error))
    })
    return outgoing
  }

  private answered(url: URL, incoming: IncomingMessage): void {
    const { statusCode = 0, headers } = incoming
    // Other 3xx codes, such as 304, and redirects without a Location header reach the caller as
    // ordinary responses.
    if (![301, 302, 303, 307, 308].includes(statusCode) || !headers.location) {
      this.emit('response', incoming)
      return
    }
    // Discards the redirect's body. Left unread, it would keep its socket from going back to the
    // agent, which has only six for each server.
    incoming.resume()
    const next = new URL(headers.location, url)
    // 307 and 308 keep the method, 301 and 302 change only POST, and 303 changes everything except
    // HEAD. So a PUT stays PUT after a 302 but becomes GET after a 303.
    const keepsMethod = statusCode > 303 || (statusCode < 303 && this.method !== 'POST')
    const method = keepsMethod || this.method === 'HEAD' ? this.method : 'GET'
    this.emit('redirect', statusCode, method, next.href, headers)
    // Listeners have run by now, so this sees an abort() made while handling 'redirect'. In the
    // modes other than 'follow', followRedirect() likewise has to be called during that event, or
    // the request fails below.
    if (this.aborted) return
    if (this.mode === 'follow' || this.followed) {
      this.outgoing = this.open(next, method)
      this.end()
    } else this.emit('error', new Error('Redirect was cancelled'))
  }

  followRedirect(): void {
    this.followed = true
  }
  setHeader(name: string, value: string): void {
    // The name is tested alone and then with its value, since Connection is refused only when it
    // is "upgrade". The refusal is just noted here; send() acts on it.
    if (restrictedHeaders.test(name) || restrictedHeaders.test(`${name}: ${value}`)) this.isRefused = true
    this.outgoing.setHeader(name, value)
  }
  getHeader(name: string) {
    return this.outgoing.getHeader(name)
  }
  removeHeader(name: string): void {
    this.outgoing.removeHeader(name)
  }
  write(chunk: string | Buffer): void {
    this.outgoing.write(chunk)
  }
  end(chunk?: string | Buffer): this {
    void this.send(chunk)
    return this
  }
  private async send(chunk?: string | Buffer): Promise<void> {
    const { outgoing } = this
    if (this.isRefused) {
      // Destroying with this code takes the same path as a network failure: the 'error' listener
      // from open() turns it into net::ERR_INVALID_ARGUMENT.
      outgoing.destroy(Object.assign(new Error('A restricted header was set'), { code: 'restricted' }))
      return
    }
    if (this.withCookies && sessionCookies.headerFor) {
      // Uses the address of the current hop, so a followed redirect, which calls end() again, gets
      // the cookies of its new address. A cookie header that the caller set takes precedence.
      const cookies = await sessionCookies.headerFor(this.url)
      if (cookies && !outgoing.hasHeader('cookie')) outgoing.setHeader('cookie', cookies)
    }
    outgoing.end(chunk)
  }
  abort(): void {
    this.aborted = true
    this.outgoing.destroy()
    this.emit('abort')
  }
}

export function netRequest(options: Electron.ClientRequestConstructorOptions | string): NetRequest {
  return new NetRequest(typeof options === 'string' ? { url: options } : options)
}

function urlOf({
  url,
  protocol = 'http:',
  host,
  hostname,
  port,
  path = '/',
}: Electron.ClientRequestConstructorOptions) {
  return new URL(url ?? `${protocol}//${host ?? `${hostname}${port ? `:${port}` : ''}`}${path}`)
}

function mappedHost(url: URL) {
  const [host, port] = hostRules.get(url.host)?.split(':') ?? []
  // The Host header and the TLS server name stay those of the requested URL, so a mapped server
  // still sees the original host. Without a matching rule, nothing is overridden.
  return host ? { host, port, headers: { host: url.host }, servername: url.hostname } : {}
}
