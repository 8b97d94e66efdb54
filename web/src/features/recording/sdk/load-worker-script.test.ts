// @vitest-environment node
import { createHash } from 'node:crypto'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startServices, type ServicesServer } from '@services/server.ts'
import { loadWorkerScript } from './load-worker-script'

const script = 'onconnect = () => {}'
/**
 * The form that fetch expects as integrity: the algorithm, a dash and the hash in base64.
 */
const digestOf = (text: string) => `sha384-${createHash('sha384').update(text).digest('base64')}`

let server: ServicesServer
beforeEach(async () => {
  const routes = [{ method: 'GET', path: '/worker.js', answer: () => ({ body: script }) }] as const
  // Port 0 means any free port, so the tests take the address from server.url.
  server = await startServices({ services: [{ name: 'files', routes: [...routes] }], port: 0 })
})
afterEach(async () => {
  vi.unstubAllGlobals()
  await server.close()
})

it("loads the application's own script, and says why a load failed", async () => {
  // Node has no location. With the server's address as the page's, the script has the same origin
  // and needs no digest.
  vi.stubGlobal('location', new URL(server.url))
  expect(await (await fetch(await loadWorkerScript(`${server.url}/worker.js`))).text()).toBe(script)
  await expect(loadWorkerScript(`${server.url}/gone.js`)).rejects.toThrow(
    'Failed to fetch worker script: 404 Not Found',
  )
})

it('accepts an external script only when it matches its digest', async () => {
  // Now the page has another origin, so the same script counts as external.
  vi.stubGlobal('location', new URL('https://pages.invalid'))
  const url = `${server.url}/worker.js`
  // This load is refused before any request; the next one is fetched, and fetch itself rejects the
  // wrong hash.
  await expect(loadWorkerScript(url)).rejects.toThrow('has no digest')
  await expect(loadWorkerScript(url, digestOf('another script'))).rejects.toThrow('fetch failed')
  expect(await loadWorkerScript(url, digestOf(script))).toMatch(/^blob:/)
})
