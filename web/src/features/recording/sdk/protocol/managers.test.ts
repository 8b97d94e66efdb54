/*
 * Runs the discovery and session managers with real validators over one mocked transport, so the
 * canned answers must satisfy the schemas. Both managers live through all the cases, while the
 * mock's calls and answers are reset after each one. Fake timers drive the cache's age and the
 * waits between polls.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { DiscoveryManager } from './discovery-manager'
import { SessionManager } from './session-manager'
import type { ProtocolRequest, ProtocolTransport } from './transport'
import { RequestValidator } from './validator'

const request = vi.fn<ProtocolTransport['request']>()
const transport: ProtocolTransport = { request, setAuthToken: () => {}, destroy: () => {} }
/**
 * Sets the answer for all requests until the next call.
 */
const respond = (data: unknown, status = 200) => request.mockResolvedValue({ status, headers: {}, data })
const urls = () => request.mock.calls.map(([{ url }]: [ProtocolRequest]) => url)
const discovery = new DiscoveryManager(transport, new RequestValidator())
const sessions = new SessionManager(transport, new RequestValidator())
const status = (text: string) => ({
  session_id: 's',
  status: text,
  created_at: '',
  audio_files_received: 0,
  audio_files: [],
})

beforeEach(() => vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  request.mockReset()
})

it('caches the discovery document for an hour, and keeps the last good one', async () => {
  // Just enough to satisfy the schema. The provider names differ in case and spacing and include
  // an empty one; they come out as aws and backend.
  const document = {
    protocol: 'p',
    protocol_version: '1',
    endpoints: { base_url: 'http://b' },
    authentication: { supported_methods: [] },
    capabilities: {
      audio_formats: ['mp3'],
      max_chunk_duration_seconds: 20,
      storage_providers: [' AWS ', 'aws', '', 'Backend'],
    },
    languages: { supported: [] },
  }
  expect(() => discovery.getResolvedConfig()).toThrow('Call init() first.')
  respond(document)
  expect(await discovery.fetchDiscovery('http://c')).toMatchObject({
    data: { storageProviders: ['aws', 'backend'] },
    httpStatus: 200,
  })
  // The second call is answered from the cache, so there is no HTTP status to report.
  expect((await discovery.fetchDiscovery('http://c')).httpStatus).toBeUndefined()
  expect(urls()).toEqual(['http://c/.well-known/quorvel'])
  // At exactly one hour the cached copy no longer counts as fresh, and a new request goes out. Its
  // document lacks languages and fails validation.
  vi.advanceTimersByTime(3_600_000)
  respond({ ...document, languages: undefined })
  await expect(discovery.fetchDiscovery('http://c')).rejects.toMatchObject({ code: 'discovery_failed' })
  // The failed refresh has not replaced the earlier configuration.
  expect(discovery.getResolvedConfig().baseUrl).toBe('http://b')
})

it('encodes ids in paths, and sends nothing without a session', async () => {
  respond(status('created'), 410)
  expect(await sessions.getSessionStatus('http://b', 'a/../b', 'transcript', 'v2')).toMatchObject({
    httpStatus: 410,
  })
  // The slashes in the id are escaped, so it stays a single path segment.
  expect(urls()).toEqual(['http://b/sessions/a%2F..%2Fb?template_id=transcript&version=v2'])
  const counts = { audio_files_sent: 0, audio_files_uploaded: 0 }
  // No case here creates a session, so there is none to fall back on. The single request counted
  // below is the earlier status read.
  await expect(sessions.endSession('http://b', counts)).rejects.toThrow('No active session to end.')
  expect(request).toHaveBeenCalledTimes(1)
})

it('polls until done, timed out or cancelled', async () => {
  respond(status('processing'))
  // Turns a rejection into a value at once, so it is handled before the clock moves.
  const poll = (options: object) =>
    sessions.pollForCompletion('http://b', 's', options).catch((error: unknown) => error)
  const timedOut = poll({ timeoutMs: 5000 })
  // Reads happen at 0, 2000 and 4000 ms. The last wait is cut to 1000 ms, and at 5000 ms the
  // deadline stops the poll before a fourth read.
  await vi.advanceTimersByTimeAsync(5000)
  expect(await timedOut).toMatchObject({ code: 'polling_timeout' })
  expect(request).toHaveBeenCalledTimes(3)

  const controller = new AbortController()
  const aborted = poll({ signal: controller.signal })
  // The default interval is 2000 ms, so the abort lands in the middle of the first wait.
  await vi.advanceTimersByTimeAsync(1000)
  controller.abort()
  expect(await aborted).toMatchObject({ code: 'polling_aborted' })

  const done = poll({})
  await vi.advanceTimersByTimeAsync(1000)
  // The first read has already seen processing; the one at 2000 ms gets this answer, and partial
  // counts as final.
  respond(status('partial'), 206)
  await vi.advanceTimersByTimeAsync(1000)
  expect(await done).toMatchObject({ data: { status: 'partial' }, httpStatus: 206 })
})
