/*
 * Runs a list of services behind one HTTP server and, on request, an HTTPS one, both on the
 * loopback address. Control requests and CORS preflights are answered first and leave no trace in
 * the log. Any other request is logged, checked against the injected faults, and then answered by
 * the first matching route, by a raw handler or with a 404. Both listeners share the log and the
 * faults of one startServices call, so a reset affects them together.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { createServer as createTlsServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { pipeline } from 'node:stream'
import { sleep } from '../../common/sleep.ts'
import type { Route, Service, ServiceResponse, ServiceRequest } from './service.ts'

/**
 * An entry is added before the request is handled, and its body and status are filled in later.
 */
interface LoggedRequest {
  at: string
  /**
   * Null if no service has a route for the path, even when a raw handler answers.
   */
  service: string | null
  method: string
  /** Path and query. */
  path: string
  /**
   * Repeated headers are joined with ", ".
   */
  headers: Record<string, string>
  /** Text bodies verbatim, others as "<N bytes>". */
  body: string
  /** 0 while the response is pending, or if the connection was dropped. */
  status: number
}

/** A fault to inject into the next matching requests. */
export interface Fault {
  /**
   * Compared exactly, so it must be in capitals. If omitted, every method matches.
   */
  method?: string
  /** Part of the path, or a regular expression's source between slashes. */
  path: string
  /** How many matching requests to let through first. */
  after?: number
  /** How many requests to affect. If omitted, all of them until the next reset. */
  times?: number
  /**
   * Can be combined with the other effects. On its own it only postpones the service's normal
   * answer.
   */
  delayMs?: number
  /** Stalls the request until this settles, for tests in the same process. */
  heldUntil?: Promise<unknown>
  /** Responds with this status instead of calling the service. */
  status?: number
  /**
   * Sent only together with a status.
   */
  body?: unknown
  /** Closes the connection without a response. */
  drop?: boolean
  /** Lets the service handle the request, and then responds with the fault anyway. */
  afterWork?: boolean
}

export interface ServicesServer {
  /** Such as "http://127.0.0.1:4810". */
  url: string
  tlsUrl: string | null
  /**
   * Oldest first. It stays the same array for the server's whole life, so a reference to it
   * remains valid after a reset.
   */
  log: readonly LoggedRequest[]
  fail(fault: Fault): void
  clearFaults(): void
  /** Clears the faults and the log, and resets every service. */
  reset(): void
  close(): Promise<void>
}

/** Tests in other processes control the server with POSTs under this path. */
const control = '/_dev/'

/**
 * The port defaults to 4810, and 0 picks a free one. The TLS port defaults to a free one.
 */
export async function startServices(options: {
  services: Service[]
  port?: number
  tls?: { key: string; cert: string; port?: number }
}): Promise<ServicesServer> {
  const log: LoggedRequest[] = []
  let faults: (Fault & { seen: number })[] = []
  // Copies the fault, so that counting doesn't change the caller's object and the same object can
  // be injected again.
  const fail = (fault: Fault) => void faults.push({ ...fault, seen: 0 })
  const clearFaults = () => void (faults = [])
  const reset = () => {
    log.length = 0
    clearFaults()
    for (const service of options.services) service.reset?.()
  }

  // Only the first matching fault counts a request, so a second fault for the same path waits
  // until the first is used up.
  const takeFault = (method: string, path: string) => {
    const fault = faults.find((f) => matchesFault(f, method, path))
    if (!fault) return null
    // With after 1 and times 1, the first request makes seen 1, which is not above 1, and passes.
    // The second makes it 2, which is a hit and also reaches 1 + 1, so the fault is removed but
    // still returned for this request.
    const hit = ++fault.seen > (fault.after ?? 0)
    if (fault.times !== undefined && fault.seen >= (fault.after ?? 0) + fault.times)
      faults = faults.filter((f) => f !== fault)
    return hit ? fault : null
  }

  const respond = async (request: IncomingMessage, response: ServerResponse, secure: boolean) => {
    const host = request.headers.host ?? '127.0.0.1'
    const origin = `${secure ? 'https' : 'http'}://${host}`
    const url = new URL(request.url ?? '/', origin)
    const method = request.method ?? 'GET'
    // Comes before the faults, so that no fault can block the request that would clear it.
    if (url.pathname.startsWith(control)) {
      const body = await readBody(request)
      send(response, steer(url.pathname.slice(control.length), body, { log, fail, reset }))
      return
    }
    const found = findRoute(options.services, method, url.pathname)
    // Falls back to a service that knows the path under another method. A preflight needs this: no
    // route can have the method OPTIONS, yet the answer depends on the service's CORS mode.
    const service =
      found?.service ?? options.services.find((s) => s.routes?.some((r) => matchPath(r.path, url.pathname)))
    const crossOrigin = crossOriginHeaders(service?.crossOrigin ?? 'exact', request)
    if (method === 'OPTIONS' && request.headers['access-control-request-method']) {
      send(response, { status: 204, headers: crossOrigin })
      return
    }
    const entry: LoggedRequest = {
      at: new Date().toISOString(),
      service: service?.name ?? null,
      method,
      path: url.pathname + url.search,
      headers: plainHeaders(request),
      body: '',
      status: 0,
    }
    log.push(entry)
    // A destroyed response never finishes, so its status stays 0.
    response.on('finish', () => (entry.status = response.statusCode))
    const fault = takeFault(method, entry.path)
    if (fault?.delayMs) await sleep(fault.delayMs)
    if (fault?.heldUntil) await fault.heldUntil
    // The service is not called here, so its state doesn't change. With afterWork, the same fault
    // is applied further down, once the route has answered.
    if (fault && !fault.afterWork && (fault.drop || fault.status !== undefined)) {
      await readBody(request)
      if (fault.drop) response.destroy()
      else send(response, { status: fault.status!, headers: crossOrigin, body: fault.body })
      return
    }
    if (!found) {
      // Raw handlers get the request with its body still unread, so nothing before this line may
      // read it on this path. The first handler to return true ends the search.
      if (options.services.some((s) => s.raw?.(request, response))) return
      entry.body = printable(await readBody(request))
      send(response, {
        status: 404,
        headers: crossOrigin,
        body: { error: { code: 'not_found', message: `No service answers ${method} ${url.pathname}` } },
      })
      return
    }
    const body = await readBody(request)
    entry.body = printable(body)
    const answer = await found.route.answer(toServiceRequest(method, found.params, url, entry.headers, body))
    if (fault?.drop) response.destroy()
    else if (fault?.status !== undefined)
      send(response, { status: fault.status, headers: crossOrigin, body: fault.body })
    else send(response, { ...answer, headers: { ...crossOrigin, ...answer.headers } })
  }

  // Node ignores the promise of an async listener, so failures are caught here. Once the headers
  // are out, the status can't change any more and the connection is closed instead.
  const listener = (secure: boolean) => (request: IncomingMessage, response: ServerResponse) => {
    respond(request, response, secure).catch((error: unknown) => {
      console.error(`[services] ${request.method} ${request.url} failed`, error)
      if (!response.headersSent) send(response, { status: 500, body: { error: { message: String(error) } } })
      else response.destroy()
    })
  }
  const plain = createServer(listener(false))
  const secure = options.tls ? createTlsServer(options.tls, listener(true)) : null
  for (const server of [plain, secure])
    server?.on('upgrade', (request, socket, head) => {
      // With an upgrade listener in place, Node leaves the socket to it, so one that no service
      // takes must be closed here.
      if (!options.services.some((s) => s.upgrade?.(request, socket, head))) socket.destroy()
    })
  const port = await listen(plain, options.port ?? 4810)
  const tlsPort = secure ? await listen(secure, options.tls?.port ?? 0) : null
  return {
    url: `http://127.0.0.1:${port}`,
    tlsUrl: tlsPort === null ? null : `https://localhost:${tlsPort}`,
    log,
    fail,
    clearFaults,
    reset,
    // Services go first, because closeAllConnections doesn't reach upgraded sockets, and one left
    // open would keep the server from closing.
    close: async () => {
      for (const service of options.services) service.close?.()
      await Promise.all([close(plain), secure && close(secure)])
    },
  }
}

/**
 * Invalid JSON in a fault throws, which the listener turns into a 500.
 */
function steer(
  action: string,
  body: Buffer,
  server: Pick<ServicesServer, 'log' | 'fail' | 'reset'>,
): ServiceResponse {
  if (action === 'log') return { body: server.log }
  if (action === 'reset') server.reset()
  else if (action === 'fail') server.fail(JSON.parse(body.toString()) as Fault)
  else return { status: 404, body: { error: { message: `No such control: ${action}` } } }
  return { status: 204 }
}

function matchesFault(fault: Fault, method: string, path: string): boolean {
  if (fault.method && fault.method !== method) return false
  // A plain path can also begin and end with a slash. "/notes/" has no special characters between
  // them and is searched for as text, while "/notes\/\d+$/" is used as a regular expression.
  const pattern = /^\/(.*)\/$/.exec(fault.path)?.[1]
  return pattern && /[\\^$.*+?()[\]|]/.test(pattern)
    ? new RegExp(pattern).test(path)
    : path.includes(fault.path)
}

/**
 * The first match wins, in the order of the services and then of their routes, so a specific path
 * must stand before a parameter that would also match it.
 */
function findRoute(services: Service[], method: string, path: string) {
  for (const service of services)
    for (const route of service.routes ?? []) {
      if (route.method !== method) continue
      const params = matchPath(route.path, path)
      if (params) return { service, route, params }
    }
  return null
}

/**
 * Compares segment by segment and returns the parameters, which are an empty object for a fixed
 * path, or null if the path doesn't match.
 */
export function matchPath(pattern: Route['path'], path: string): Record<string, string> | null {
  const wanted = pattern.split('/')
  const given = path.split('/')
  const params: Record<string, string> = {}
  for (const [i, part] of wanted.entries()) {
    if (part === '*' && i === wanted.length - 1) {
      params['*'] = given.slice(i).join('/')
      return params
    }
    const value = given[i]
    if (value === undefined) return null
    // Decoding after the split keeps "a%2Fb" in one segment, as "a/b". An empty segment doesn't
    // fill a parameter: it is compared with the literal ":id" and fails.
    if (part.startsWith(':') && value) params[part.slice(1)] = decodeURIComponent(value)
    else if (part !== value) return null
  }
  return wanted.length === given.length ? params : null
}

function toServiceRequest(
  method: string,
  params: Record<string, string>,
  url: URL,
  headers: Record<string, string>,
  body: Buffer,
): ServiceRequest {
  return {
    method,
    params,
    url,
    headers,
    body,
    origin: url.origin,
    // Parsed only when a service asks for it, so a body that isn't JSON does no harm elsewhere. An
    // empty body gives null.
    json: () => (body.length ? (JSON.parse(body.toString()) as unknown) : null),
    // Response does the parsing, and it needs the original content type for the boundary of a
    // multipart form.
    form: () =>
      new Response(new Uint8Array(body), {
        headers: { 'content-type': headers['content-type'] ?? '' },
      }).formData(),
  }
}

function crossOriginHeaders(kind: 'exact' | 'any', request: IncomingMessage): Record<string, string> {
  const origin = request.headers.origin
  if (!origin) return {}
  const common = {
    'access-control-allow-methods': 'GET, POST, PUT, PATCH, DELETE, OPTIONS',
    'access-control-allow-headers': request.headers['access-control-request-headers'] ?? 'content-type',
  }
  // Browsers refuse "*" for requests with credentials, which is why the exact mode below repeats
  // the origin instead.
  if (kind === 'any')
    return { ...common, 'access-control-allow-origin': '*', 'access-control-expose-headers': '*' }
  return {
    ...common,
    'access-control-allow-origin': origin,
    'access-control-allow-credentials': 'true',
    vary: 'origin',
  }
}

function plainHeaders(request: IncomingMessage): Record<string, string> {
  return Object.fromEntries(
    Object.entries(request.headers).map(([name, value]) => [name, [value].flat().join(', ')]),
  )
}

function send(response: ServerResponse, answer: ServiceResponse): void {
  const { status = 200, headers = {}, body, stream } = answer
  if (stream) {
    // A client that disconnects only ends the stream
    pipeline(stream, response.writeHead(status, headers), () => {})
    return
  }
  // A missing body counts as raw and gets no content type, whereas null is sent as the JSON text
  // "null".
  const raw = body === undefined || typeof body === 'string' || body instanceof Uint8Array
  response.writeHead(status, raw ? headers : { 'content-type': 'application/json', ...headers })
  response.end(raw ? body : JSON.stringify(body))
}

async function readBody(request: IncomingMessage): Promise<Buffer> {
  const parts: Buffer[] = []
  for await (const part of request) parts.push(part as Buffer)
  return Buffer.concat(parts)
}

/**
 * A zero byte among the first 4000 marks the body as binary. Text of more than 100,000 bytes is
 * shortened too, to keep the log readable.
 */
function printable(body: Buffer): string {
  return body.length > 100_000 || body.subarray(0, 4000).includes(0)
    ? `<${body.length} bytes>`
    : body.toString()
}

/**
 * Rejects if the port is taken. Returns the actual port, which matters when 0 was asked for.
 */
async function listen(server: Server, port: number): Promise<number> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, '127.0.0.1', resolve)
  })
  return (server.address() as AddressInfo).port
}

/**
 * Closing alone would wait for open connections, so these are ended too. An error from a server
 * that is already closed is ignored.
 */
async function close(server: Server): Promise<void> {
  await new Promise<void>((resolve) => {
    server.close(() => resolve())
    server.closeAllConnections()
  })
}
