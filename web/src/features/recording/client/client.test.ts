// @vitest-environment node
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { settings } from '@/core/settings'
import { recordingSessions } from '@services/recording/index.ts'
import { pastSessions } from '@services/sample/past-sessions.ts'
import { startServices, type ServicesServer } from '@services/server.ts'
import { SessionStore } from '@services/recording/session-store.ts'
import { voiceApi } from '@services/voice-api/index.ts'
import { detectBrowser } from './browser-name'
import { getInstance, type PollUpdate, type ScribeClient } from './index'
import { decodeOutputValues } from './output-values'
import { resultAfterTimeout } from './time-limit.testing'
import { ScribeIpcTransport } from './transport/ipc-transport'

// Polling delays run 100 times faster.
vi.mock('@common/sleep.ts', async (load) => {
  const real = await load<typeof import('@common/sleep.ts')>()
  return { ...real, sleep: (ms: number, signal?: AbortSignal) => real.sleep(ms / 100, signal) }
})

let server: ServicesServer
let client: ScribeClient
const hosts = { ...settings.hosts.DEV }
const { connectivityCheck } = settings
const txn_id = pastSessions[0]!.id
const configuration = () => ({
  env: 'DEV',
  clientId: 'one',
  flavour: 'test',
  quorvelConfig: { baseUrl: `${server.url}/voice/v1`, useWorker: false },
})
const sent = (path: string) => server.log.filter((request) => request.path.includes(path))

beforeAll(async () => {
  const sessions = new SessionStore()
  const services = [...recordingSessions(sessions), voiceApi(sessions)]
  server = await startServices({ services, port: 0 })
  Object.assign(settings.hosts.DEV, { api: server.url, doctorProfiles: server.url })
  settings.connectivityCheck = `${server.url}/outside`
})
afterAll(async () => {
  Object.assign(settings.hosts.DEV, hosts)
  settings.connectivityCheck = connectivityCheck
  await server.close()
})
beforeEach(async () => {
  server.reset()
  client = getInstance(configuration())
  // Otherwise the discovery request could be the last one in the log.
  await client.quorvelClient.init()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(async () => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  await client.resetInstance()
})

it('starts without a token, and requests one only once for all 401s', async () => {
  const askForToken = vi.fn(async () => 'fresh')
  client.registerCallback('onTokenRequired', askForToken)
  const answers = await Promise.all([client.sessions.getConfig(), client.documents.getAllTemplates()])
  expect(answers.map((respond) => respond.status_code)).toEqual([200, 200])
  expect(askForToken).toHaveBeenCalledOnce()
  expect(sent('/v2/config/').map((request) => [request.status, request.headers['authorization']])).toEqual([
    [401, undefined],
    [200, 'Bearer fresh'],
  ])
  expect(sent('/v2/config/')[1]!.headers).toMatchObject({
    'client-id': 'one',
    flavour: 'test',
    'x-timezone': Intl.DateTimeFormat().resolvedOptions().timeZone,
  })
  expect(client.quorvelClient.config.accessToken).toBe('fresh')
})

it('reports a second 401 without refreshing again', async () => {
  server.fail({ path: '/v2/config/', status: 401 })
  const askForToken = vi.fn(() => 'fresh')
  client.registerCallback('onTokenRequired', askForToken)
  expect(await client.sessions.getConfig()).toEqual({
    ok: false,
    error_code: 'unauthorized',
    status_code: 401,
    message: 'Failed to fetch configurations, Authentication failed. Token may be expired.',
  })
  expect(askForToken).toHaveBeenCalledOnce()
})

it('reports an error code in a response with status 200 as a failure', async () => {
  server.fail({ path: '/v2/config/', status: 200, body: { error_code: 'forbidden' } })
  expect(await client.sessions.getConfig()).toMatchObject({ ok: false, status_code: 200 })
})

it('fails a request when no fresh token arrives', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    const asked = new Promise<void>((resolve) =>
      client.registerCallback('onTokenRequired', () => new Promise(() => resolve())),
    )
    const respond = client.sessions.getConfig()
    await asked
    await vi.advanceTimersByTimeAsync(10_000)
    expect(await respond).toEqual({
      ok: false,
      error_code: 'internal_server_error',
      status_code: 1005,
      message: 'Failed to fetch configurations, Error: [NalvoScribe] Token refresh timed out after 10s.',
    })
  } finally {
    vi.useRealTimers()
  }
})

it('keeps one client per page, and a late reset of the old one leaves the new one alone', async () => {
  expect(getInstance({ ...configuration(), access_token: 'next' })).toBe(client)
  expect(client.config.access_token).toBe('next')
  const replaced = client
  client = getInstance({ ...configuration(), clientId: 'two' })
  expect(client).not.toBe(replaced)
  expect(console.warn).toHaveBeenCalledWith(
    '[NalvoScribe] Configuration changed (clientId: one → two). Resetting instance.',
  )
  await replaced.resetInstance()
  expect(getInstance({ ...configuration(), clientId: 'two' })).toBe(client)
  await expect(client.startForPatient({ txn_id })).rejects.toThrow('Widget is not enabled')
})

it('encodes ids in paths', async () => {
  client.updateAuthTokens({ access_token: 'token' })
  await client.documents.deleteDocument('../sessions/x?y')
  expect(server.log.at(-1)?.path).toBe('/voice/api/v1/documents/..%2Fsessions%2Fx%3Fy')
})

it('sends a file as a form, and leaves empty fields out', async () => {
  client.updateAuthTokens({ access_token: 'token' })
  const file = new File(['note'], 'note.txt', { type: 'text/plain' })
  expect(await client.documents.aiGenerateTemplate({ file, instruction: ' ' })).toMatchObject({
    status_code: 200,
  })
  expect(server.log.at(-1)).toMatchObject({
    headers: { 'content-type': expect.stringContaining('multipart/form-data; boundary=') as string },
    body: expect.not.stringContaining('instruction') as string,
  })
  await client.documents.createDocument({
    session_id: txn_id,
    type: 'markdown',
    document_name: '',
    publish: false,
  })
  expect(server.log.at(-1)?.body).toBe(JSON.stringify({ session_id: txn_id, type: 'markdown' }))
})

it('polls until the outputs are ready, and gives up after three failures in a row', async () => {
  client.updateAuthTokens({ access_token: 'token' })
  const updates: string[] = []
  const onPartialResultCb = ({ status_code, poll_status }: PollUpdate) =>
    updates.push(`${status_code} ${poll_status}`)
  const path = '/v3/status/'
  server.fail({ path, times: 2, status: 503 })
  server.fail({ path, times: 1, status: 202, body: { data: {} } })
  server.fail({ path, times: 2, status: 503 })
  expect(await client.pollSessionOutput({ txn_id, onPartialResultCb })).toMatchObject({
    status_code: 200,
    response: { data: { template_results: { transcript: [{ value: expect.any(String) as string }] } } },
  })
  expect(updates).toEqual(['202 in-progress', '202 in-progress', '200 success'])
  server.fail({ path, status: 503, body: { error: { message: 'Too busy.' } } })
  expect(await client.pollSessionOutput({ txn_id })).toEqual({
    response: null,
    status_code: 503,
    errorMessage: 'Too busy.',
  })
})

it('drops even a complete response that arrives after the timeout', async () => {
  client.updateAuthTokens({ access_token: 'token' })
  expect(await client.pollSessionOutput({ txn_id, max_polling_time: -1 })).toMatchObject({
    status_code: 500,
    errorMessage: 'Timeout while fetching analysis results.',
  })
})

it('decodes Base64 values by their type', () => {
  const base64 = (text: string) => Buffer.from(text).toString('base64')
  const values = [
    { type: 'json', value: base64('{"a":1}') },
    { type: 'json', value: base64('plain') },
    { type: 'markdown', value: base64('नमस्ते') },
    { type: 'markdown', value: ' ' },
    { value: 5 },
    { type: 'markdown', value: '%%' },
  ]
  expect(decodeOutputValues(values).map(({ value }) => value)).toEqual([
    { a: 1 },
    'plain',
    'नमस्ते',
    null,
    5,
    '',
  ])
})

it('runs each system check, and detects a wrong clock', async () => {
  client.updateAuthTokens({ access_token: 'token' })
  const stop = vi.fn()
  const track = { stop, getSettings: () => ({ deviceId: 'mic' }) }
  const getUserMedia = async () => ({ getAudioTracks: () => [track], getTracks: () => [track] })
  vi.stubGlobal('navigator', { onLine: true, userAgent: 'Chrome/156.0', mediaDevices: { getUserMedia } })
  const seen: string[] = []
  const run = () => client.runSystemCompatibilityTest((result) => seen.push(result.test_type))
  expect(await run()).toMatchObject({ allPassed: true, passedTests: 5 })
  expect(seen).toEqual(['INTERNET_CONNECTIVITY', 'SYSTEM_INFO', 'MICROPHONE', 'SHARED_WORKER', 'NETWORK_API'])
  expect(stop).toHaveBeenCalledOnce()

  const current_time_utc = new Date(Date.now() + 11 * 60_000).toISOString()
  server.fail({ path: 'config/?timezone=', status: 200, body: { current_time_utc } })
  server.fail({ path: '/voice/ping', status: 500 })
  vi.stubGlobal('navigator', { onLine: false, userAgent: '' })
  const { results, ...counts } = await run()
  expect(counts).toMatchObject({ allPassed: false, failedTests: 4 })
  expect(results.map((result) => result.message)).toEqual([
    'No internet connection detected',
    'System time is invalid. It differs from server time by 11 minutes.',
    'getUserMedia is not supported in this browser',
    'Your browser supports smooth background performance.',
    'Unable to access API',
  ])
})

it('reads a service time without a zone as UTC', async () => {
  vi.stubEnv('TZ', 'Asia/Kolkata')
  client.updateAuthTokens({ access_token: 'token' })
  vi.stubGlobal('navigator', { onLine: true, userAgent: '' })
  const current_time_utc = new Date().toISOString().slice(0, 19)
  server.fail({ path: 'config/?timezone=', status: 200, body: { current_time_utc } })
  const { results } = await client.runSystemCompatibilityTest(() => {})
  expect(results[1]).toMatchObject({ test_type: 'SYSTEM_INFO', status: 'success' })
  vi.unstubAllEnvs()
})

it.each([
  ['/outside', 5000, 0, 'Unable to reach internet'],
  ['config/?timezone=', 10_000, 1, 'Failed to validate timezone against system time'],
  ['/voice/ping', 10_000, 4, 'Unable to access API'],
])('times out the probe of %s', async (path, limitMs, index, message) => {
  client.updateAuthTokens({ access_token: 'token' })
  vi.stubGlobal('navigator', { onLine: true, userAgent: '' })
  const run = async () => (await client.runSystemCompatibilityTest(() => {})).results[index]
  expect(await resultAfterTimeout(server, { path, limitMs }, run)).toMatchObject({ status: 'error', message })
})

it('runs the remaining checks when one throws', async () => {
  client.updateAuthTokens({ access_token: 'token' })
  vi.stubGlobal('navigator', {
    onLine: true,
    userAgent: '',
    get mediaDevices() {
      throw new Error('Blocked')
    },
  })
  const { results, passedTests } = await client.runSystemCompatibilityTest(() => {})
  expect(results[2]).toMatchObject({ message: 'Error checking microphone permission', error: 'Blocked' })
  expect(passedTests).toBe(4)
})

it.each([
  ['Mozilla/5.0 Chrome/156.0.0.0 Safari/537.36 Edg/156.1', 'Edge', '156.1'],
  ['Mozilla/5.0 Chrome/156.0.0.0 Safari/537.36', 'Chrome', '156.0'],
  ['Mozilla/5.0 Version/19.2 Safari/605.1', 'Safari', '19.2'],
  ['curl', 'Unknown', 'Unknown'],
])('detects the browser of "%s"', (userAgent, browser, version) => {
  expect(detectBrowser(userAgent)).toEqual({ browser, version })
})

it('carries requests over a message bridge, and ignores replies that come too late', async () => {
  let reply: (message: never) => void = () => {}
  const messages: { correlationId: string; payload: unknown }[] = []
  const bridge = {
    send: (message: unknown) => void messages.push(message as never),
    onResponse: (listener: typeof reply) => void (reply = listener),
  }
  const transport = new ScribeIpcTransport({ bridge, access_token: 'a', defaultTimeout: 20 })
  const respond = (index: number, status: number, data?: unknown) =>
    reply({
      correlationId: messages[index]!.correlationId,
      type: 'response',
      payload: { status, data },
    } as never)

  const first = transport.request({ method: 'POST', url: 'u', body: { b: 1 } })
  expect(messages[0]).toMatchObject({
    type: 'request',
    payload: { method: 'POST', url: 'u', body: '{"b":1}', headers: { Authorization: 'Bearer a' } },
  })
  respond(0, 200, 'done')
  expect(await first).toEqual({ status: 200, data: 'done', headers: {} })
  const second = transport.request({ method: 'GET', url: 'u' })
  respond(1, 409, { msg: 'Taken' })
  await expect(second).rejects.toMatchObject({ status: 409, message: 'Taken' })
  await expect(transport.request({ method: 'GET', url: 'u' })).rejects.toMatchObject({ status: 408 })
  respond(2, 200)
  const last = transport.request({ method: 'GET', url: 'u' })
  transport.destroy()
  await expect(last).rejects.toMatchObject({ status: 0, message: 'Transport destroyed' })
})
