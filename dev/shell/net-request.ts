// Electron's net.request on Node's own HTTP client, which never passes through Chromium.
import { EventEmitter } from 'node:events'
import { request as httpRequest, type ClientRequest, type IncomingMessage } from 'node:http'
import { request as httpsRequest } from 'node:https'
import type * as Electron from 'electron'

/** Electron's client is Chromium's, so it follows Chromium's host rules: "MAP localhost:4810 127.0.0.1:5000". */
const hostRules = new Map(
  Array.from((process.env['SHELL_CHROMIUM_ARGS'] ?? '').matchAll(/MAP (\S+) ([^\s",]+)/g), ([, from, to]) => [
    from,
    to!,
  ]),
)

class NetRequest extends EventEmitter {
  private readonly mode: Electron.ClientRequestConstructorOptions['redirect']
  private readonly method: string
  private outgoing: ClientRequest
  private aborted = false
  private followed = false

  constructor(options: Electron.ClientRequestConstructorOptions) {
    super()
    this.mode = options.redirect ?? 'follow'
    this.method = options.method ?? 'GET'
    this.outgoing = this.open(urlOf(options), this.method)
    for (const [name, value] of Object.entries(options.headers ?? {})) this.outgoing.setHeader(name, value)
  }

  private open(url: URL, method: string): ClientRequest {
    const send = url.protocol === 'https:' ? httpsRequest : httpRequest
    const outgoing = send(url, { method, ...mappedHost(url) })
    outgoing.on('response', (incoming) => this.answered(url, incoming))
    outgoing.on('error', (error) => {
      if (!this.aborted) this.emit('error', error)
    })
    return outgoing
  }

  private answered(url: URL, incoming: IncomingMessage): void {
    const { statusCode = 0, headers } = incoming
    if (![301, 302, 303, 307, 308].includes(statusCode) || !headers.location) {
      this.emit('response', incoming)
      return
    }
    incoming.resume()
    const next = new URL(headers.location, url)
    const keepsMethod = statusCode > 303 || (statusCode < 303 && this.method !== 'POST')
    const method = keepsMethod || this.method === 'HEAD' ? this.method : 'GET'
    this.emit('redirect', statusCode, method, next.href, headers)
    if (this.aborted) return
    if (this.mode === 'follow' || this.followed) this.outgoing = this.open(next, method).end()
    else this.emit('error', new Error('Redirect was cancelled'))
  }

  followRedirect(): void {
    this.followed = true
  }
  setHeader(name: string, value: string): void {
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
    this.outgoing.end(chunk)
    return this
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
  return host ? { host, port, headers: { host: url.host }, servername: url.hostname } : {}
}
