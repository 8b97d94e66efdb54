/*
 * Tests what becomes of the requests of a page, its frames and its printed HTML, with one local
 * server reached under two hosts. The server notes each request in `seen` before it answers or
 * holds it, and the tests look requests up by path prefix. Program, page and notes are shared and
 * not reset, so order counts: the first test expects a single request in all, and the last one
 * closes the window that the others use. New tests therefore need path prefixes of their own.
 */
import { rmSync, writeFileSync } from 'node:fs'
import type { IncomingHttpHeaders, ServerResponse } from 'node:http'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createCertificate } from '@services/certificate.ts'
import { startServices, type ServicesServer } from '@services/server.ts'
import type { Service } from '@services/service.ts'
import { pageKeyHeader, requestIdHeader } from '../host/bridge/arguments.ts'
import type { BridgeObjects } from '../host/bridge/contract.ts'
import { applicationPage } from './harness/consultation.ts'
import { startProgram, type Program } from './harness/program.ts'
import { signedInFolder } from './harness/signed-in.ts'
import { appFolderWith } from './harness/test-page.ts'
import { until } from './harness/until.ts'

declare const printApi: BridgeObjects['printApi']

const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>'
const seen: { path: string; headers: IncomingHttpHeaders }[] = []
/**
 * Responses held open on purpose, each of which keeps its connection busy until the client gives
 * up or the clean-up ends it.
 */
const unanswered: ServerResponse[] = []
const requestsTo = (prefix: string) => seen.filter(({ path }) => path.startsWith(prefix))

/** A server that sends no CORS headers. As "localhost" it counts as the maker's, and as 127.0.0.1 as a foreign host. */
const closed: Service = {
  name: 'closed',
  raw(request, response) {
    // `request.url` holds only the path and query. The base merely makes it parseable, and its
    // host is not used.
    const { pathname: path, searchParams } = new URL(request.url!, 'https://any')
    seen.push({ path, headers: request.headers })
    const location = searchParams.get('to')
    // The redirect is decided before the path is looked at. "/moved?to=…/logo.svg" has the path
    // "/moved", so it is redirected, and the picture comes from the second request.
    if (location) response.writeHead(302, { location }).end()
    else if (path.endsWith('.svg')) response.writeHead(200, { 'content-type': 'image/svg+xml' }).end(picture)
    else if (path.startsWith('/silent/')) unanswered.push(response)
    else response.writeHead(200, { 'content-type': 'text/html' }).end(`${request.method} answered`)
    return true
  },
}

let appFolder: string
let services: ServicesServer
let program: Program
let page: Page
let maker: string
let foreign: string

beforeAll(async () => {
  const testPage = '<!doctype html><title>Test</title>'
  appFolder = appFolderWith({ 'index.html': testPage, 'frame.html': testPage })
  const certificate = await createCertificate()
  // Written to disk because Node takes additional certificates as a file path, given in
  // `NODE_EXTRA_CA_CERTS` below. It must exist before the program starts.
  writeFileSync(join(appFolder, 'certificate.pem'), certificate.cert)
  // Port 0 lets the system choose free ports, so the addresses are known only after this line.
  services = await startServices({ services: [closed], port: 0, tls: { ...certificate, port: 0 } })
  maker = services.tlsUrl!
  // The same server and port under another host name, which makes it a different origin for the
  // browser.
  foreign = maker.replace('localhost', '127.0.0.1')
  program = await startProgram({
    userData: signedInFolder(),
    services,
    settings: { appFolder, platform: 'win32' },
    env: { NODE_EXTRA_CA_CERTS: join(appFolder, 'certificate.pem') },
  })
  page = await applicationPage(program)
  // The bridge patches fetch once the document has a root element, and `evaluate` can run before that.
  await page.waitForLoadState()
})

afterAll(async () => {
  // dev/shell can't close a window that is still loading, and would have to be killed.
  for (const response of unanswered) response.end()
  // The program stops before the services it talks to, and its folders go last, when it no longer
  // has files open in them.
  await program.stop()
  await services.close()
  for (const folder of [program.userData, appFolder])
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
})

/**
 * Adds a frame and resolves once it has loaded, as the promise's resolver serves as its `onload`
 * handler. The frame is then found by the end of its address, which covers relative paths such as
 * "/frame.html". An address embedded twice would return the first frame.
 */
async function embed(src: string) {
  await page.evaluate(
    (url) =>
      new Promise((onload) =>
        document.body.append(Object.assign(document.createElement('iframe'), { src: url, onload })),
      ),
    src,
  )
  return until('the frame', () => page.frames().find((frame) => frame.url().endsWith(src)))
}

it('lets the application read a service host that sends no CORS headers', async () => {
  const answer = await page.evaluate(async (url) => {
    // By the browser's own rules, PUT and these headers would call for a preflight request across
    // origins. The single entry in `seen` shows that none reached the server.
    const response = await fetch(url, {
      method: 'PUT',
      headers: { 'x-timezone': 'Asia/Kolkata', 'x-pt-id': '7' },
      body: 'text',
    })
    return response.text()
  }, `${maker}/notes`)
  expect(answer).toBe('PUT answered')
  expect(seen).toHaveLength(1)
  expect(seen[0]!.headers).toMatchObject({
    auth: 'access',
    'app-version': expect.stringMatching(/^\d/) as string,
    'x-timezone': 'Asia/Kolkata',
    'x-pt-id': '7',
    'content-length': '4',
  })
  // These two headers serve the bridge between page and host, and must be taken off before a
  // request leaves the program.
  for (const name of [pageKeyHeader, requestIdHeader]) expect(seen[0]!.headers).not.toHaveProperty(name)
})

it('sends the requests of frames and of printed HTML without the doctor’s token', async () => {
  // One frame has the application's origin and the other the service's. Each sends one fetch,
  // which accounts for the two "fetch" entries below.
  for (const frame of [await embed('/frame.html'), await embed(`${maker}/other/frame`)])
    await frame.evaluate((url) => fetch(url).then(() => {}), `${maker}/other/fetch`)
  await page.evaluate(
    (html) => printApi.htmlToPdf(html).then(() => {}),
    `<img src="${maker}/other/letterhead.svg"><iframe src="${maker}/other/printed"></iframe>`,
  )
  const others = requestsTo('/other/')
  // Sorted, since the order in which frames and printed parts ask is not fixed.
  expect(others.map(({ path }) => path.slice('/other/'.length)).toSorted()).toEqual([
    'fetch',
    'fetch',
    'frame',
    'letterhead.svg',
    'printed',
  ])
  expect(others.filter(({ headers }) => headers['auth'])).toEqual([])
})

it('fails a foreign frame’s fetch that is redirected to another origin, and still shows its pictures', async () => {
  const frame = await embed(`${foreign}/chat`)
  const outcome = await frame.evaluate(async (target) => {
    // The picture follows the redirect to the other origin, and its width of 7 proves that the
    // real image was decoded.
    const image = Object.assign(new Image(), { src: `/moved?to=${target}/logo.svg` })
    await image.decode()
    const read = await fetch(`/moved?to=${target}/private`).then(
      (response) => response.text(),
      () => 'failed',
    )
    return { width: image.naturalWidth, read }
  }, maker)
  expect(outcome).toEqual({ width: 7, read: 'failed' })
  // The fetch must fail before the redirect is followed, so the target is never asked. A blocked
  // answer alone would not be enough.
  expect(requestsTo('/private')).toEqual([])
  // The counterpart: the application itself may follow the same kind of redirect and read the
  // result.
  const own = await page.evaluate(
    async (url) => (await fetch(url)).text(),
    `${foreign}/moved?to=${maker}/own`,
  )
  expect(own).toBe('GET answered')
})

it('frees the connections of requests that the page has given up, or left behind', async () => {
  const answered = () => page.evaluate(async (url) => (await fetch(url)).text(), `${maker}/notes`)
  const askSixTimes = (path: string) =>
    page.evaluate((url) => {
      const limit = new AbortController()
      // Six is the number of HTTP/1.1 connections that Chromium opens to one host, so these
      // requests leave none for the next.
      for (let i = 0; i < 6; i++) fetch(url, { signal: limit.signal }).catch(() => {})
      // The controller can't be passed out of the page, so its abort is left on `window` for a
      // later `evaluate` to call.
      Object.assign(window, { giveUp: () => limit.abort() })
    }, maker + path)
  await askSixTimes('/silent/given-up')
  // Giving up before all six have arrived would prove nothing, as a connection might still have
  // been free.
  await until('the requests', () => requestsTo('/silent/given-up').length === 6)
  await page.evaluate('giveUp()')
  expect(await answered()).toBe('GET answered')

  await askSixTimes('/silent/left-behind')
  await until('the requests', () => requestsTo('/silent/left-behind').length === 6)
  // Here nothing is aborted by the page's code, and leaving the page alone has to free the
  // connections.
  await page.reload()
  expect(await answered()).toBe('GET answered')
})

it('opens a new main window, not the print window, when it is started again during a stuck print', async () => {
  // `void` keeps the promise from being returned. Otherwise `evaluate` would wait for a print
  // whose picture never arrives.
  await page.evaluate((html) => void printApi.htmlToPdf(html), `<img src="${maker}/silent/picture">`)
  await until('the request for the picture', () => requestsTo('/silent/picture').length > 0)
  await program.call('closeWindow')
  // The one window left is the print window, which must not be taken for the main one.
  await until('the main window to close', async () => (await program.call('windows')).length === 1)
  // For a second after the close, the program may be quitting
  await until('a new window', async () => {
    await program.call('emitApp', 'second-instance', [])
    return (await program.call('windows')).length === 2
  })
  // The print window is the older of the two and is expected first, still hidden.
  const [printing, main] = await program.call('windows')
  expect([printing?.visible, main?.title]).toEqual([false, 'NalvoScribe'])
})
