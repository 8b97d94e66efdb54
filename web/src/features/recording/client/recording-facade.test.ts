// @vitest-environment node
import { randomBytes } from 'node:crypto'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { recordingSessions } from '@services/recording/index.ts'
import { startServices, type ServicesServer } from '@services/server.ts'
import { SessionStore } from '@services/recording/session-store.ts'
import { voiceApi } from '@services/voice-api/index.ts'
import { ZozivoZOV } from '../sdk'
import { testRecorders, type TestMicrophone } from '../sdk/test-recorder'
import type { ScribeHosts } from './hosts'
import { ScribeRecordingFacade } from './recording-facade'
import { resultAfterTimeout } from './time-limit.testing'
import { ScribeTracker } from './tracker'
import { ScribeHttpTransport } from './transport/http-transport'

// Retry delays run 100 times faster.
vi.mock('@common/sleep.ts', async (load) => {
  const real = await load<typeof import('@common/sleep.ts')>()
  return { ...real, sleep: (ms: number, signal?: AbortSignal) => real.sleep(ms / 100, signal) }
})

let server: ServicesServer
let microphones: TestMicrophone[]
let sdk: ZozivoZOV
let recording: ScribeRecordingFacade

const newId = () => `sc-${randomBytes(14).toString('hex')}`
const start = (sessionId = newId()) => recording.startRecordingV2({ templates: [], sessionId, version: 'v2' })
const init = (txn_id: string) =>
  recording.initTransaction({
    txn_id,
    output_format_template: [],
    model_type: 'pro',
    input_language: [],
    mode: 'm',
  })
interface Held {
  id: string
  phase: string
  files: Record<string, number>
  end: { sent: number; uploaded: number } | null
}
const held = async (id: string) => {
  const all = (await (await fetch(`${server.url}/recording-sessions/held`)).json()) as Held[]
  return all.find((session) => session.id === id)
}
const endOf = (id: string) => expect.poll(async () => (await held(id))?.end, { timeout: 20_000 })

beforeEach(async () => {
  const sessions = new SessionStore()
  const services = [...recordingSessions(sessions), voiceApi(sessions)]
  server = await startServices({ services, port: 0 })
  microphones = []
  const accessToken = 'token'
  sdk = new ZozivoZOV(
    { baseUrl: `${server.url}/voice/v1`, accessToken, useWorker: false },
    testRecorders(microphones),
  )
  void sdk.init()
  recording = new ScribeRecordingFacade(
    sdk,
    new ScribeHttpTransport({ access_token: accessToken }),
    { voiceV2: `${server.url}/voice/api/v2` } as ScribeHosts,
    new ScribeTracker(false),
  )
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(async () => {
  vi.restoreAllMocks()
  await server.close()
})

it('records, pauses and ends, and returns the same result for a second end', async () => {
  const txn_id = newId()
  expect(await recording.startRecording()).toMatchObject({
    status_code: 1003,
    error_code: 'txn_status_mismatch',
  })
  expect(await recording.endRecording()).toMatchObject({
    status_code: 1003,
    message: 'No active recording to end. Call startRecording() first.',
  })
  const begun = await recording.initTransaction({
    txn_id,
    output_format_template: [{ template_id: 'a' }],
    model_type: 'pro',
    input_language: ['hi'],
    mode: 'consultation',
    patient_details: { username: 'Ravi Sample', age: 46, biologicalSex: 'M', mobile: '9000000001' },
    version: '1',
    additional_data: { version: '2' },
    api_version: 'v2',
  })
  expect(begun).toEqual({
    ok: true,
    status_code: 201,
    message: 'Transaction initialized successfully.',
    txn_id,
  })
  expect(
    JSON.parse(server.log.find(({ path }) => path.endsWith('/sessions?version=v2'))!.body),
  ).toMatchObject({
    patient_details: { name: 'Ravi Sample', age: '46', gender: 'M', mobile: 9_000_000_001 },
    additional_data: { version: '2' },
  })
  expect(await recording.startRecording()).toMatchObject({ status_code: 200, txn_id })
  microphones[0]!.speak()
  expect(recording.pauseRecording()).toMatchObject({ status_code: 200, is_paused: true })
  expect(recording.resumeRecording()).toMatchObject({ status_code: 200, is_paused: false })
  microphones[0]!.speak()
  const total_audio_files = ['1.mp3', '2.mp3']
  expect(await recording.endRecording()).toMatchObject({ status_code: 200, total_audio_files })
  expect(await recording.endRecording()).toEqual({
    ok: true,
    status_code: 200,
    message: 'Recording already ended.',
    total_audio_files,
  })
  expect(await recording.commitTransactionCall()).toEqual({
    ok: true,
    status_code: 200,
    message: 'Transaction committed',
  })
})

it('ends the previous recording when the next one starts, keeping their files apart', async () => {
  const first = (await start()).txn_id!
  microphones[0]!.speak()
  microphones[0]!.speak({ pause: false })
  const second = (await start()).txn_id!
  expect(microphones[0]!.isOpen).toBe(false)
  microphones[1]!.speak()
  await endOf(first).toMatchObject({ sent: 2, uploaded: 2 })
  // Ending the first recording leaves the second one's state alone.
  expect(recording.transactionId).toBe(second)
  expect(recording.currentSession?.session_id).toBe(second)
  expect(await recording.endRecording()).toMatchObject({ total_audio_files: ['1.mp3'] })
})

it('leaves the next recording alone when the previous one is ended again', async () => {
  const first = (await start()).txn_id!
  const second = newId()
  microphones[0]!.speak()
  await init(second)
  await recording.startRecording()
  expect(await recording.endRecording(first)).toMatchObject({ error_code: 'txn_status_mismatch' })
  await endOf(first).toMatchObject({ sent: 1 })
  expect(recording.currentSession?.session_id).toBe(second)
  expect(microphones[1]!.isOpen).toBe(true)
  expect(await recording.endRecording(second)).toMatchObject({ status_code: 200, total_audio_files: [] })
})

it('never returns the end result of the previous session, which is still uploading', async () => {
  const first = (await start()).txn_id!
  server.fail({ path: '/storage/', delayMs: 30_000 })
  microphones[0]!.speak()
  const second = newId()
  await init(second)
  expect(await recording.endRecording(second)).toMatchObject({ error_code: 'txn_status_mismatch' })
  await endOf(first).toMatchObject({ sent: 1, calls: 1 })
})

it('lets the later of two starts win while the previous recording uploads', async () => {
  const first = (await start()).txn_id!
  microphones[0]!.speak()
  const last = newId()
  const [overtaken, started, ended] = await Promise.all([start(), start(last), recording.endRecording(first)])
  expect(overtaken).toMatchObject({ error_code: 'txn_init_failed' })
  expect(started).toMatchObject({ txn_id: last })
  expect(ended).toMatchObject({ status_code: 200, total_audio_files: ['1.mp3'] })
  expect(await recording.endRecording(last)).toMatchObject({ status_code: 200, total_audio_files: [] })
  expect(microphones.filter((microphone) => microphone.isOpen)).toEqual([])
  expect((await held(first))?.end).toMatchObject({ sent: 1, calls: 1 })
})

it('refuses a second start on a session that is recording, and keeps recording', async () => {
  const id = (await start()).txn_id!
  expect(await recording.startRecording()).toMatchObject({
    error_code: 'start_recording_failed',
    message: 'Recording is already in progress. Stop the current recording first.',
  })
  microphones[0]!.speak()
  expect(await recording.endRecording()).toMatchObject({ status_code: 200, total_audio_files: ['1.mp3'] })
  expect((await held(id))?.end).toMatchObject({ sent: 1 })
})

it('lists files that were not uploaded, and retries them for their own session', async () => {
  const id = (await start()).txn_id!
  server.fail({ path: '/storage/', status: 503 })
  microphones[0]!.speak()
  expect(await recording.endRecording()).toMatchObject({
    error_code: 'audio_upload_failed',
    status_code: 1001,
    message: 'Recording ended but 1 audio file(s) failed to upload.',
    failed_files: ['1.mp3'],
  })
  expect(await recording.getSessionStatus()).toMatchObject({ success: true, data: { session_id: id } })
  await start()
  expect(await recording.retryUploadRecording(id)).toMatchObject({
    status_code: 1001,
    failed_files: ['1.mp3'],
  })
  server.clearFaults()
  expect(await recording.retryUploadRecording(id)).toEqual({
    ok: true,
    status_code: 200,
    message: 'Retried 1 files. 1 succeeded.',
  })
  expect(Object.keys((await held(id))!.files)).toEqual(['1.mp3'])
  await recording.cancelSession()
})

it.each([
  { name: 'initTransaction', make: () => init(newId()), path: '/v2/sessions', code: 'txn_init_failed' },
  { name: 'startRecordingV2', make: () => start(), path: '/v2/sessions', code: 'txn_init_failed' },
  {
    name: 'endRecording',
    make: () => start().then(() => recording.endRecording()),
    path: '/end',
    code: 'end_recording_failed',
  },
])('$name returns an error result on failure and on timeout', async ({ make, path, code }) => {
  await sdk.init()
  server.fail({ path, times: 1, status: 409, body: { error: { message: 'Not now.' } } })
  expect(await make()).toEqual({ ok: false, error_code: code, status_code: 409, message: 'Not now.' })
  server.fail({ path, times: 1, status: 403 })
  expect(await make()).toMatchObject({ error_code: 'forbidden', status_code: 403 })
  expect(await resultAfterTimeout(server, { path, limitMs: 30_000 }, make)).toMatchObject({
    error_code: code,
    status_code: 1005,
  })
  expect(microphones.filter((microphone) => microphone.isOpen)).toEqual([])
})

it('reports a failed resume', async () => {
  await start()
  recording.pauseRecording()
  vi.spyOn(sdk, 'resumeRecording').mockImplementation(() => {})
  expect(recording.resumeRecording()).toMatchObject({ status_code: 1005, is_paused: true })
  await recording.cancelSession()
})

it('discards another session without touching the one that is recording', async () => {
  const other = (await start()).txn_id!
  microphones[0]!.speak()
  await recording.endRecording()
  const current = (await start()).txn_id!
  expect(await recording.cancelSession(other)).toMatchObject({ success: true, status_code: 200 })
  expect(recording.transactionId).toBe(current)
  microphones[1]!.speak()
  expect(await recording.endRecording()).toMatchObject({ status_code: 200 })
  await recording.reset()
  expect(await recording.cancelSession()).toMatchObject({ success: false, status_code: 1003 })
})

it('starts on an existing session, and uploads a whole file', async () => {
  const created = await sdk.createSession(
    { session_id: newId(), templates: [], upload_type: 'chunked', communication_protocol: 'http' },
    'v2',
  )
  if (!created.success) throw created.error
  const { session_id: txn_id, expires_at, upload_url } = created.data
  const request = { txn_id, expires_at, upload_url, created_at: Date.now() / 1000, version: 'v2' }
  expect(await recording.startRecordingForExistingSession({ ...request, created_at: NaN })).toMatchObject({
    error_code: 'internal_server_error',
  })
  expect(await recording.startRecordingForExistingSession(request)).toMatchObject({
    status_code: 200,
    txn_id,
  })
  microphones[0]!.speak()
  expect(await recording.endRecording()).toMatchObject({ status_code: 200 })

  const single = await sdk.createSession(
    { session_id: newId(), templates: [], upload_type: 'single', communication_protocol: 'http' },
    'v2',
  )
  if (!single.success) throw single.error
  const upload = single.data.upload_url
  const audioFile = new Blob(['audio'], { type: 'audio/mpeg' })
  expect(await recording.processPreRecordedAudio({ upload, audioFile })).toEqual({
    ok: true,
    status_code: 204,
    message: 'Audio file uploaded successfully.',
  })
  expect(await recording.processPreRecordedAudio({ upload, audioFile: new Blob() })).toMatchObject({
    error_code: 'audio_upload_failed',
    message: 'A non-empty audio file is required',
  })
  server.fail({ path: '/storage/', status: 400 })
  expect(await recording.processPreRecordedAudio({ upload, audioFile })).toMatchObject({
    error_code: 'audio_upload_failed',
    status_code: 400,
  })
})
