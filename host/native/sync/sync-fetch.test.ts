/*
 * Checks against a real local server that the time limit covers the reading of the body, and not
 * just the wait for the headers. The resulting error must count as a network error, so that the
 * upload is tried again.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it, onTestFinished } from 'vitest'
import { classifyTransportError } from './errors.ts'
import { createSyncFetch } from './sync-fetch.ts'

it('times out on a response whose body never ends', async () => {
  const server = createServer((_request, response) => response.write('{')).listen(0, '127.0.0.1')
  // The response stays open, so `close()` alone would wait for its connection.
  onTestFinished(() => server.close().closeAllConnections())
  await once(server, 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const syncFetch = createSyncFetch({
    flavour: 'test',
    tokens: { getAuthToken: () => null },
    connectAuthRefresh: async () => ({ ok: false, isNetworkError: false }),
  })
  const error = await syncFetch(url, { method: 'GET' }, { nalvoHost: url, timeoutMs: 100 }).catch(
    (error: unknown) => error,
  )
  expect(classifyTransportError(error, 'read')).toMatchObject({ code: 'network', network: true })
})
