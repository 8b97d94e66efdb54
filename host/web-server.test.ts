/*
 * Tests the web server over real HTTP against a small build tree in a temporary folder. Before
 * each test the tree is written and a server started; `ask` sends it raw paths, and afterwards
 * both are removed. Each file contains its own name, so a response body shows which file was
 * chosen. The reporting mocks are shared between the tests, so a test that counts calls clears the
 * mock first.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, get } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Reporting, WebServer } from './contracts.ts'
import { silentReporting, testEnvironment } from './testing.ts'
import { createWebServer } from './web-server.ts'
import { readEnvFile } from './web-server/env-file.ts'

let folder: string
let server: WebServer
let url: string
const reportEvent = vi.fn<Reporting['reportEvent']>()
const reportError = vi.fn<Reporting['reportError']>()

/**
 * Port 0 lets the system pick a free port, so the tests do not collide with a running application.
 */
const make = (port = 0) => {
  const folders = { app: folder, resources: folder, userData: folder }
  const reporting = { ...silentReporting, reportEvent, reportError }
  return createWebServer({ environment: testEnvironment({}, { folders }), reporting, port })
}

/** Sends the path verbatim; fetch would resolve "..". */
const ask = (path: string) =>
  new Promise<{ status: number; type: string; cache: string; body: string }>((resolve) => {
    // Read at each call, because every test's server has its own port.
    const { port } = new URL(url)
    get({ host: '127.0.0.1', port, path }, (response) => {
      let body = ''
      response.on('data', (part: Buffer) => (body += part.toString()))
      response.on('end', () =>
        resolve({
          status: response.statusCode ?? 0,
          type: response.headers['content-type'] ?? '',
          cache: response.headers['cache-control'] ?? '',
          body,
        }),
      )
    })
  })

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'web-server-'))
  const pages = [
    'index.html',
    '404.html',
    'session.html',
    'session.txt',
    'template/edit.html',
    'template/view/_.html',
  ]
  // '../secret.txt' lands next to the `out` folder, outside the served root but really there, so a
  // 403 for it can't be mistaken for a missing file.
  for (const file of [...pages, 'docs/index.html', '_next/static/app.js', '../secret.txt']) {
    const path = join(folder, 'external/nalvoscribe-web/out', file)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, file)
  }
  server = make()
  url = await server.startWebServer()
})
afterEach(async () => {
  await server.stopWebServer()
  rmSync(folder, { recursive: true, force: true })
})

it('serves each route’s page', async () => {
  // Covers each way to find a file: the root page, an added ".html", the data payload, the "_"
  // placeholder page, the nearest index above, and an exact match.
  const answers = {
    '/': 'index.html',
    '/session?id=42': 'session.html',
    '/session?_rsc=1': 'session.txt',
    '/template/edit': 'template/edit.html',
    '/template/view/any-id': 'template/view/_.html',
    '/docs/some/page': 'docs/index.html',
    '/_next/static/app.js': '_next/static/app.js',
  }
  for (const [path, body] of Object.entries(answers))
    expect(await ask(path), path).toMatchObject({ status: 200, body })
  expect((await ask('/')).cache).toContain('no-store')
  expect((await ask('/_next/static/app.js')).cache).toContain('immutable')
})

it('rejects paths outside the root, and never serves a page for a missing asset', async () => {
  // The encoded dots only become ".." after decoding, so this checks that the path is decoded
  // before it is compared with the root.
  expect(await ask('/%2e%2e/secret.txt')).toMatchObject({ status: 403, body: 'Forbidden' })
  expect(await ask('/../secret.txt')).toMatchObject({ status: 403 })
  expect(await ask('/_next/static/gone.js')).toMatchObject({ status: 404, body: 'Not Found' })
  expect(await ask('/no/such/page')).toMatchObject({ status: 404, body: '404.html' })
  // The page itself exists but has no .txt file beside it, and a data request must not receive
  // HTML instead.
  expect(await ask('/template/edit?_rsc=1')).toMatchObject({ status: 404, body: 'Not Found' })
})

it('reports a missing path once, since any page in a browser can ask for it', async () => {
  // Events from earlier tests would otherwise be counted here.
  reportEvent.mockClear()
  for (const path of ['/gone.js?1', '/gone.js?2', '/no/page', '/no/page']) await ask(path)
  expect(reportEvent.mock.calls.map(([name]) => name)).toEqual([
    'static_asset_missing',
    'static_route_unresolved',
  ])
  // Two paths are already reported, so the first 18 guesses reach the limit of 20 and the other 12
  // go unreported.
  for (let i = 0; i < 30; i++) await ask(`/guess-${i}`)
  expect(reportEvent).toHaveBeenCalledTimes(20)
  // A lone "%" can't be decoded. It is the client's mistake, so it must not reach the error
  // reports.
  expect(await ask('/%')).toMatchObject({ status: 400 })
  expect(reportError).not.toHaveBeenCalled()
})

it('starts once for concurrent callers, and falls back to the same port each time if its own is taken', async () => {
  // Holds its port until the end of the test, so that the second start has to fall back as well.
  const other = createServer()
  await new Promise<void>((done) => other.listen(0, '127.0.0.1', done))
  const taken = (other.address() as AddressInfo).port
  const second = make(taken)
  const [a, b] = await Promise.all([second.startWebServer(), second.startWebServer()])
  expect(a).toBe(b)
  expect(new URL(a).port).not.toBe(String(taken))
  await second.stopWebServer()
  expect(second.getWebServerUrl()).toBeNull()
  expect(await second.startWebServer()).toBe(a)
  await second.stopWebServer()
  other.close()
})

it('serves a print page only once', async () => {
  // The path is unknown to the static files, so once the stored page is used up the same request
  // ends in a 404.
  const path = new URL(server.serveOnce('<p>नमस्ते</p>')!).pathname
  expect(await ask(path)).toMatchObject({ status: 200, body: '<p>नमस्ते</p>' })
  expect(await ask(path)).toMatchObject({ status: 404 })
})

it('names the missing folder when there is nothing to serve', async () => {
  rmSync(join(folder, 'external'), { recursive: true })
  // Starting fails before a port is bound, so this extra server needs no stopping.
  await expect(make().startWebServer()).rejects.toThrow(/node_modules is missing/)
})

it('parses the environment file', () => {
  const file = join(folder, 'host.env')
  // Only the first "=" separates key and value, so "A=b=c" gives "b=c". Lines with no "=" or no
  // key are skipped.
  writeFileSync(file, `# comment\n\nKEY="value"\nKEY2='v'\nno equals\nA=b=c\n=x\n`)
  expect(Object.fromEntries(readEnvFile(file))).toEqual({ KEY: 'value', KEY2: 'v', A: 'b=c' })
})
