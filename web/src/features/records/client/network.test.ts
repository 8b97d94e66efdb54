// @vitest-environment node
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { RecordsNetwork } from './network'
import { documentPath, patientHeader } from './paths'

const fetched = vi.fn<(url: string, init: RequestInit) => Promise<Response>>()
const never = () => new Promise<never>(() => {})
/**
 * Queues one answer. Requests beyond the queue get whatever fetch is mocked to do by default.
 */
const answerOnce = (status: number, body: string | null = null) =>
  fetched.mockResolvedValueOnce(new Response(body, { status }))

beforeEach(() => {
  vi.stubGlobal('fetch', fetched.mockReset())
  // Only the timeouts are faked, so the tests can run through long limits at once while promises
  // settle as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it('renews the token once after a 401', async () => {
  const onUnauthorized = vi.fn(async () => 'fresh')
  const network = new RecordsNetwork({ onUnauthorized, defaultHeaders: { 'client-id': 'scribe-web' } })
  answerOnce(401)
  // The retry is refused too. The error must then reach the caller with the service's own message,
  // without a second renewal.
  answerOnce(401, '{"message": "Not this one either"}')
  await expect(network.request('GET', '/x')).rejects.toMatchObject({
    statusCode: 401,
    message: 'Not this one either',
  })
  expect(onUnauthorized).toHaveBeenCalledOnce()
  // The second call is the retry, which has to carry the new token as well as the default headers.
  expect(fetched.mock.calls[1]![1].headers).toMatchObject({
    authorization: 'Bearer fresh',
    'client-id': 'scribe-web',
  })
})

it('waits five seconds for a renewal, and thirty for a response', async () => {
  const network = new RecordsNetwork({ onUnauthorized: never })
  answerOnce(401)
  // The queued 401 goes to the first path, and the second path never gets an answer.
  fetched.mockImplementation(never)
  const statuses: unknown[] = []
  for (const path of ['/refused', '/silent'])
    network.request('GET', path).catch((error: { statusCode?: number }) => statuses.push(error.statusCode))
  await vi.advanceTimersByTimeAsync(5100)
  // The renewal was given up after five seconds, and the caller gets the original 401. The silent
  // request is still waiting, and later fails without a status.
  expect(statuses).toEqual([401])
  await vi.advanceTimersByTimeAsync(25_000)
  expect(statuses).toEqual([401, undefined])
})

it('goes through the host when asked to, where status 0 is a failure', async () => {
  const request = vi.fn(async () => ({ status: 0, ok: false, body: '' }))
  vi.stubGlobal('window', { networkApi: { request } })
  const network = new RecordsNetwork({ transport: 'bridge', baseUrl: 'https://api.test' })
  await expect(network.request('GET', '/x')).rejects.toMatchObject({ statusCode: 0 })
  expect(request).toHaveBeenCalledWith(
    expect.objectContaining({ retry: true, nalvoHost: 'https://api.test' }),
  )
})

it('posts six files at a time without credentials, each with a timeout based on its size', async () => {
  const network = new RecordsNetwork({})
  network.setAuthToken('secret')
  fetched.mockImplementation(never)
  const failed = vi.fn()
  // One more upload than may run at once, each of 2 MiB.
  for (let i = 0; i < 7; i++)
    network.uploadToS3('https://storage.test', {}, new Uint8Array(2 * 2 ** 20), 'scan.pdf').catch(failed)
  await vi.advanceTimersByTimeAsync(49_000)
  // After 49 seconds six are running and none has timed out. After 98 the six have failed, and the
  // seventh has taken a free place.
  expect([fetched.mock.calls.length, failed.mock.calls.length]).toEqual([6, 0])
  await vi.advanceTimersByTimeAsync(49_000)
  expect([fetched.mock.calls.length, failed.mock.calls.length]).toEqual([7, 6])
  await vi.advanceTimersByTimeAsync(3000)
  expect(fetched.mock.calls[0]![1]).toMatchObject({ credentials: 'omit' })
  // A token was set above, but it must not go to the storage host.
  expect(fetched.mock.calls[0]![1].headers).toBeUndefined()
})

it('keeps ids from changing the path, and sends no patient when there is none', () => {
  expect(documentPath('a/b?c')).toBe('/mr/api/v1/docs/a%2Fb%3Fc')
  // Percent-encoding leaves dots as they are, and a URL parser would resolve ".." to the parent
  // path, so such an id has to be refused.
  expect(() => documentPath('..')).toThrow('not a valid id')
  expect(patientHeader('')).toEqual({})
})
