import { createServer, type IncomingHttpHeaders, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { net } from 'electron'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { pageKeyHeader } from '../bridge/arguments.ts'
import type { NetworkRequest } from '../bridge/contract.ts'
import { createSessionEnds } from '../process/session-end.ts'
import { silentReporting, testEnvironment } from '../testing.ts'
import { createHeaderProxy } from './header-proxy.ts'
import { installHeaderHook } from './maker-headers.ts'
import { createNetworkRequestHandler } from './request-channel.ts'

type BeforeSend = (
  details: { requestHeaders: Record<string, string> },
  answer: (response: { requestHeaders: Record<string, string> }) => void,
) => void
const windows = vi.hoisted(() => ({
  forward: null as ((request: Request) => Promise<Response>) | null,
  beforeSend: null as BeforeSend | null,
}))
vi.mock('electron', async () => ({
  net: { request: (await import('../../dev/shell/net-request.ts')).netRequest },
  session: {
    defaultSession: {
      protocol: { handle: (_scheme: string, forward: typeof windows.forward) => (windows.forward = forward) },
      webRequest: {
        onBeforeSendHeaders: (_filter: object, listener: BeforeSend) => (windows.beforeSend = listener),
      },
    },
  },
}))

// One server, reached under two host names: "localhost" is the maker's domain here, 127.0.0.1 is not.
const environment = testEnvironment({ makerDomain: 'localhost' })
let server: Server
let maker: string
let outside: string
let answer: RequestListener
const seen: { method: string; headers: IncomingHttpHeaders; body: string }[] = []

beforeEach(async () => {
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockReturnValue()
  seen.length = 0
  answer = (_request, response) => response.end('fine')
  server = createServer((request, response) => {
    let body = ''
    request.on('data', (part) => (body += part))
    request.on('end', () => {
      seen.push({ method: request.method!, headers: request.headers, body })
      answer(request, response)
    })
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  ;[maker, outside] = [`http://localhost:${port}`, `http://127.0.0.1:${port}`]
})
afterEach(() => {
  server.closeAllConnections()
  server.close()
  vi.restoreAllMocks()
})

describe('a request that the host sends on behalf of a page', () => {
  let token = 'old'
  const connectAuthRefresh = vi.fn(async () => {
    token = 'new'
    return { ok: true, isNetworkError: false }
  })
  const options = { environment, tokens: { getAuthToken: () => token }, connectAuthRefresh }
  const ask = (request: Partial<NetworkRequest>, timeLimitMs = 15_000) =>
    createNetworkRequestHandler({ ...options, timeLimitMs })({
      url: maker,
      method: 'GET',
      headers: {},
      body: null,
      retry: false,
      nalvoHost: maker,
      ...request,
    })
  beforeEach(() => {
    token = 'old'
    connectAuthRefresh.mockClear()
  })

  it('carries the client’s headers, and the token to the maker only', async () => {
    expect(await ask({ headers: { Flavour: 'web' }, body: 'not for a GET' })).toMatchObject({
      status: 200,
      ok: true,
      body: 'fine',
    })
    await ask({ url: outside, method: 'POST', headers: { 'client-id': 'x' }, body: 'text' })
    const common = { flavour: 'nalvoscribe-desktop-windows', 'app-version': '1.2.3' }
    expect(seen[0]).toMatchObject({ headers: { ...common, auth: 'old', 'client-id': 'doc-web' }, body: '' })
    expect(seen[1]).toMatchObject({ headers: { ...common, 'client-id': 'x' }, body: 'text' })
    expect(seen[1]!.headers).not.toHaveProperty('auth')
  })

  it('is retried with the fresh token after a 401', async () => {
    answer = ({ headers }, response) => response.writeHead(headers['auth'] === 'new' ? 200 : 401).end()
    expect((await ask({ retry: false })).status).toBe(401)
    expect(connectAuthRefresh).not.toHaveBeenCalled()
    expect((await ask({ retry: true })).status).toBe(200)
    expect((await ask({ url: outside, retry: true, headers: { auth: 'its own' } })).status).toBe(401)
    expect(seen.at(-1)!.headers['auth']).toBe('its own')
    connectAuthRefresh.mockResolvedValueOnce({ ok: false, isNetworkError: true })
    token = 'old'
    expect((await ask({ retry: true })).status).toBe(401)
  })

  it('drops the token on a cross-origin redirect', async () => {
    answer = ({ url }, response) => {
      if (url === '/there') response.end('there')
      else response.writeHead(307, { location: `${outside}/there` }).end()
    }
    expect(await ask({ method: 'POST', body: 'text' })).toMatchObject({ status: 200, body: 'there' })
    expect(seen.map(({ method, headers, body }) => [method, headers['auth'], body])).toEqual([
      ['POST', 'old', 'text'],
      ['POST', undefined, 'text'],
    ])
  })

  it.each([
    ['no answer', () => {}],
    ['a broken connection', (_request, response) => response.destroy()],
  ] satisfies [string, RequestListener][])('returns status 0 for %s', async (_what, listener) => {
    answer = listener
    expect(await ask({}, 200)).toEqual({
      status: 0,
      statusText: 'Network Error',
      ok: false,
      headers: {},
      body: '',
    })
  })
})

describe('a request from a window', () => {
  const page = 'http://127.0.0.1:3876'
  const reportError = vi.fn<() => void>()
  const forward = (url: string, init: RequestInit = {}) => windows.forward!(new Request(url, init))
  const sessionEnds = createSessionEnds('localhost')
  const makerHeaders = { environment, tokens: { getAuthToken: () => 'stored' }, pageKey: 'key' }
  beforeEach(() => {
    reportError.mockClear()
    createHeaderProxy({
      ...makerHeaders,
      reporting: { ...silentReporting, reportError },
      isOwnPage: (url) => URL.canParse(url) && new URL(url).origin === page,
      onCompleted: sessionEnds.requestCompleted,
    }).install()
  })

  it('can be read by the application’s pages, whatever the server allows', async () => {
    answer = (_request, response) =>
      response.writeHead(201, { 'Access-Control-Allow-Origin': 'null', 'x-kept': '1' }).end('body')
    const asked = { origin: page, 'access-control-request-headers': 'x-pt-id' }
    const preflight = { ...asked, 'access-control-request-method': 'PUT' }
    const answers = [
      await forward(maker, { method: 'OPTIONS', headers: preflight }),
      await forward(maker, { method: 'PUT', headers: asked, body: 'text' }),
    ]
    expect(answers.map(({ status }) => status)).toEqual([204, 201])
    for (const { headers } of answers) {
      expect(headers.get('access-control-allow-origin')).toBe(page)
      expect(headers.get('access-control-allow-credentials')).toBe('true')
      expect(headers.get('access-control-allow-headers')).toMatch(/flavour, app-version, x-pt-id$/)
    }
    expect([answers[1]!.headers.get('x-kept'), await answers[1]!.text()]).toEqual(['1', 'body'])
    expect(seen).toHaveLength(1)
    expect(seen[0]).toMatchObject({
      body: 'text',
      headers: { 'app-version': '1.2.3', 'content-length': '4' },
    })
  })

  it('keeps the server’s own CORS headers for other pages', async () => {
    answer = (_request, response) => response.writeHead(200, { 'Access-Control-Allow-Origin': 'null' }).end()
    const { headers } = await forward(outside, { headers: { origin: 'https://elsewhere.test' } })
    expect(headers.get('access-control-allow-origin')).toBe('null')
    expect(seen[0]!.headers).not.toHaveProperty('app-version')
  })

  it('rejects on network errors, and reports the first and every twentieth', async () => {
    answer = (_request, response) => response.destroy()
    for (let i = 0; i < 20; i++) await expect(forward(`${maker}/?secret`)).rejects.toThrow()
    expect(reportError).toHaveBeenCalledTimes(2)
    expect(JSON.stringify(vi.mocked(console.log).mock.calls)).not.toContain('secret')
  })

  it('notifies when the maker’s server confirms the end of a recording session', async () => {
    const ended: string[] = []
    const stop = sessionEnds.ended.add((id) => void ended.push(id))
    const end = `${maker}/v1/sessions/s%201/end`
    answer = (_request, response) => response.writeHead(503).end()
    await forward(end, { method: 'POST' })
    answer = (_request, response) => response.end()
    await forward(end, { method: 'GET' })
    await forward(`${maker}/v1/sessions/s2`, { method: 'POST' })
    await forward(`${outside}/v1/sessions/s3/end`, { method: 'POST' })
    expect(ended).toEqual([])
    await forward(end, { method: 'POST' })
    expect(ended).toEqual(['s 1'])
    stop()
  })

  it.each([
    ['a top-level page', { [pageKeyHeader]: 'key' }, 'stored'],
    ['a page with a token of its own', { [pageKeyHeader]: 'key', Auth: 'own' }, 'own'],
    ['a frame of the application’s origin', { origin: page }, undefined],
    ['a frame that guesses the key', { [pageKeyHeader]: 'guess' }, undefined],
    ['a frame that was handed a token', { auth: 'handed' }, 'handed'],
    ['the host', {}, undefined],
  ])('from %s has the right token, and never the page key', async (_who, headers, token) => {
    await forward(maker, { headers })
    installHeaderHook(makerHeaders)
    const sent = [seen[0]!.headers]
    windows.beforeSend!({ requestHeaders: headers }, (response) => sent.push(response.requestHeaders))
    expect(sent.map((one) => [one['auth'], one[pageKeyHeader]])).toEqual([
      [token, undefined],
      [token, undefined],
    ])
  })

  it('carries the session’s cookies only from a top-level page to the maker', async () => {
    const request = vi.spyOn(net, 'request')
    await forward(maker, { headers: { [pageKeyHeader]: 'key' } })
    await forward(maker, { headers: { origin: page, [pageKeyHeader]: 'guess' } })
    await forward(maker, { method: 'PUT', body: 'an upload to a presigned URL' })
    await forward(outside, { headers: { [pageKeyHeader]: 'key' } })
    expect(request.mock.calls).toMatchObject(
      ['include', 'omit', 'omit', 'omit'].map((credentials) => [{ credentials }]),
    )
  })

  // Electron gives the proxy a referrer and an Accept header, and none of the Sec-Fetch headers.
  it.each([
    ['the application’s fetch', '/away', { referrer: `${page}/` }, 200],
    ['a foreign fetch within its origin', '/near', { referrer: 'https://frame.test/' }, 200],
    ['a foreign fetch', '/away', { referrer: 'https://frame.test/' }, 'failed'],
    ['a fetch that hides its sender', '/away', {}, 'failed'],
    ['a foreign picture', '/away', { headers: { accept: 'image/avif,*/*' } }, 302],
    ['a foreign script', '/away.js', {}, 302],
  ])('is redirected safely: %s', async (_what, path, init, outcome) => {
    answer = ({ url }, response) => {
      if (url === '/there') response.end()
      else response.writeHead(302, { location: url === '/near' ? '/there' : `${maker}/there` }).end()
    }
    const status = await forward(outside + path, init).then(
      (response) => response.status,
      () => 'failed',
    )
    expect([status, seen.length]).toEqual([outcome, outcome === 200 ? 2 : 1])
  })
})
