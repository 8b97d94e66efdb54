// @vitest-environment node
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ProtocolHttpTransport } from './http-transport'
import type { ProtocolRequest } from './transport'

const fetch = vi.fn<typeof globalThis.fetch>()
/**
 * Queues one response for each status, in order. The body is null because a Response with status
 * 204 may not have one.
 */
const answers = (...statuses: number[]) =>
  statuses.forEach((status) => fetch.mockImplementationOnce(async () => new Response(null, { status })))
const upload: ProtocolRequest = {
  method: 'POST',
  url: 'http://storage.test',
  isUpload: true,
  attachAuth: false,
  uploadBlob: new Blob(['sound'], { type: 'audio/mpeg' }),
  uploadFormFields: { key: 'a/1.mp3', policy: 'p' },
  uploadFileName: '1.mp3',
}
const read: ProtocolRequest = { method: 'GET', url: 'http://voice.test/sessions/1' }
/**
 * The options passed to a fetch call, counted from 0.
 */
const sent = (call = 0) => fetch.mock.calls[call]![1]!
const make = (onUnauthorized?: () => Promise<string | null>) =>
  new ProtocolHttpTransport({ accessToken: 'old', flavour: 'desktop', onUnauthorized })

beforeEach(() => {
  // Lets the tests step through retry pauses and timeouts without waiting for them.
  vi.useFakeTimers()
  vi.stubGlobal('fetch', fetch)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  // Also drops queued responses, so that none left over reaches the next test.
  fetch.mockReset()
})

it('sends identity headers to the service, but not to storage', async () => {
  answers(200, 204)
  await make().request(read)
  expect(sent()).toMatchObject({
    credentials: 'include',
    headers: { Authorization: 'Bearer old', flavour: 'desktop', Accept: 'application/json' },
  })
  await make().request(upload)
  expect(sent(1)).toMatchObject({ credentials: 'omit', headers: {} })
  // toMatchObject accepts extra keys, so only this exact comparison proves that no identity header
  // was sent.
  expect(sent(1).headers).toEqual({})
  // The file comes last, because S3-style form uploads ignore the fields that follow it.
  expect(Array.from((sent(1).body as FormData).keys())).toEqual(['key', 'policy', 'file'])
})

// Each row holds the responses, the expected number of sends and the outcome. Statuses 500, 429
// and 503 are retried, up to three sends in all; 403 fails at once.
it.each([
  [[500, 429, 200], 3, 'OK'],
  [[503, 503, 503], 3, { httpStatus: 503, code: 'http_error' }],
  [[403], 1, { name: 'ForbiddenError' }],
])('retries an upload only for retryable errors: %j', async (statuses, sends, outcome) => {
  answers(...statuses)
  const result = make()
    .request(upload)
    .then(({ data }) => (data as { success: string }).success)
    .catch((error: unknown) => error)
  // The first retry is due at 2000 ms, so one millisecond earlier there is still a single send.
  // The next step brings the clock to 4000 ms, by which time both retries are out.
  await vi.advanceTimersByTimeAsync(1999)
  expect(fetch).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(2001)
  expect(fetch).toHaveBeenCalledTimes(sends)
  if (typeof outcome === 'string') expect(await result).toBe(outcome)
  else expect(await result).toMatchObject(outcome)
})

it("does not take a Wi-Fi network's login page for a successful upload", async () => {
  // This response has status 200, so only its content shows that the upload failed. The retry then
  // gets the 204.
  fetch.mockImplementationOnce(async () => new Response('<!DOCTYPE html><html>Log in</html>'))
  answers(204)
  const result = make().request(upload)
  await vi.advanceTimersByTimeAsync(2000)
  expect(await result).toMatchObject({ status: 204 })
})

it('times out a stalled attempt, and aborts all when the upload is cancelled', async () => {
  // Never settles and ignores the abort signal, so the transport itself has to end the attempt.
  fetch.mockImplementation(() => new Promise(() => {}))
  const controller = new AbortController()
  const result = make()
    .request({ ...upload, signal: controller.signal })
    .catch((error: unknown) => error)
  // Enough time for the first attempt to time out, the pause to pass and the second send to start.
  await vi.advanceTimersByTimeAsync(33_000)
  expect(fetch).toHaveBeenCalledTimes(2)
  controller.abort(new Error('discarded'))
  expect(await result).toMatchObject({ name: 'TransportError' })
  // Gives a third send ample time to appear, which it must not after the abort.
  await vi.advanceTimersByTimeAsync(100_000)
  expect(fetch).toHaveBeenCalledTimes(2)
})

it('refreshes the token once for all requests, and retries each once', async () => {
  const transport = make(async () => {
    await Promise.resolve()
    // The callback stores the token itself, since the transport doesn't take it from the return
    // value.
    transport.setAuthToken('new')
    return 'new'
  })
  const refresh = vi.spyOn(transport, 'setAuthToken')
  // Both first sends get a 401 and both repeats a 200, so call 3 is a repeat and must carry the
  // new token.
  answers(401, 401, 200, 200)
  await Promise.all([transport.request(read), transport.request(read)])
  expect(refresh).toHaveBeenCalledTimes(1)
  expect(sent(3).headers).toMatchObject({ Authorization: 'Bearer new' })

  // A refresh that gives null leaves the 401 as it is. Nothing is sent again: after the four calls
  // above, this request adds only the fifth.
  answers(401)
  await expect(make(async () => null).request(read)).rejects.toMatchObject({ name: 'AuthenticationError' })
  expect(fetch).toHaveBeenCalledTimes(5)
})

it('takes the error message from the response body', async () => {
  const respond = (status: number, body: unknown, headers = {}) =>
    fetch.mockImplementationOnce(async () => Response.json(body, { status, headers }))
  respond(422, { error: { code: 'audio_too_short', message: 'Too short', details: { seconds: 1 } } })
  respond(404, {})
  respond(429, {}, { 'retry-after': '30' })
  // The requests start in order, so each takes its own queued response. allSettled collects all
  // three failures instead of stopping at the first.
  const failures = await Promise.allSettled([1, 2, 3].map(() => make().request(read)))
  // A request that succeeded would give false here and fail the match.
  expect(failures.map((one) => one.status === 'rejected' && (one.reason as object))).toMatchObject([
    { code: 'audio_too_short', message: 'Too short', httpStatus: 422, details: { seconds: 1 } },
    { message: `Session '${read.url}' does not exist` },
    { message: 'Rate limit exceeded. Retry after 30 seconds', details: { retry_after_seconds: 30 } },
  ])
})
