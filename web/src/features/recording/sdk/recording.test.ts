// @vitest-environment node
import { randomBytes } from 'node:crypto'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { recordingSessions } from '@services/recording/index.ts'
import { startServices, type ServicesServer } from '@services/server.ts'
import { SessionStore } from '@services/recording/session-store.ts'
import type { AudioStore } from './contracts'
import { ZozivoZOV } from './zozivo-zov'
import { testRecorders, type TestMicrophone } from './test-recorder'

// Retry delays run 100 times faster.
vi.mock('@common/sleep.ts', async (load) => {
  const real = await load<typeof import('@common/sleep.ts')>()
  return { ...real, sleep: (ms: number, signal?: AbortSignal) => real.sleep(ms / 100, signal) }
})

let server: ServicesServer
let sessions: SessionStore
let microphones: TestMicrophone[]
let sdk: ZozivoZOV
let store: AudioStore & { files: Map<string, Blob> }

const open = () =>
  new ZozivoZOV(
    {
      baseUrl: `${server.url}/voice/v1`,
      accessToken: 'first',
      useWorker: false,
      flavour: 'test',
      audioStore: store,
    },
    testRecorders(microphones),
  )
const newId = () => `sc-${randomBytes(14).toString('hex')}`
const begin = async (sessionId = newId()) => {
  const started = await sdk.startRecording({ templates: [], sessionId, version: 'v2' })
  if (!started.success) throw started.error
  return { session: started.data, id: sessionId, microphone: microphones.at(-1)! }
}
const steer = (action: string) => fetch(`${server.url}/recording-sessions/${action}`, { method: 'POST' })
const held = (id: string) => {
  const { files, end } = sessions.get(id)!
  return { files: Array.from(files.keys()).sort(), end: end && [end.sent, end.uploaded, end.calls] }
}
const patiently = { interval: 5, timeout: 20_000 }
const uploadsDone = (id: string, count: number) =>
  expect.poll(() => sessions.get(id)!.files.size, patiently).toBe(count)
const requestsTo = (path: string) => server.log.filter((entry) => entry.path.includes(path)).length
/** Stalls the next requests until the returned function is called. */
const stall = (path: string, times: number) => {
  let release = () => {}
  server.fail({ path, times, heldUntil: new Promise<void>((resolve) => (release = resolve)) })
  return release
}

beforeEach(async () => {
  sessions = new SessionStore()
  server = await startServices({ services: recordingSessions(sessions), port: 0 })
  microphones = []
  const files = new Map<string, Blob>()
  store = {
    files,
    put: async (id, name, file) => void files.set(`${id}/${name}`, file),
    list: async (id) => Array.from(files.keys()).flatMap((key) => key.split(`${id}/`).slice(1)),
    get: async (id, name) => files.get(`${id}/${name}`) ?? null,
  }
  sdk = open()
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(async () => {
  vi.restoreAllMocks()
  await server.close()
})

it('ends a session with matching counts despite failed uploads, an expired form and an expired token', async () => {
  const { id, microphone } = await begin()
  const askedForTokens = vi.fn(({ resolve }: { resolve: (token: string) => void }) => resolve('second'))
  sdk.registerCallback('onTokenRequired', askedForTokens)
  server.fail({ path: '/storage/', times: 4, status: 503 })
  microphone.speak()
  await uploadsDone(id, 1)
  await steer('expire-forms')
  await steer('expire-token')
  microphone.speak()
  microphone.speak()
  microphone.speak({ pause: false })
  const ended = await sdk.endRecording()
  expect(ended).toMatchObject({
    success: true,
    httpStatus: 200,
    data: { failedUploads: [], totalFiles: 4, sessionEnded: true },
  })
  expect(held(id)).toEqual({ files: ['1.mp3', '2.mp3', '3.mp3', '4.mp3'], end: [4, 4, 1] })
  expect(askedForTokens).toHaveBeenCalledTimes(1)
  expect(microphone.isOpen).toBe(false)
})

it('ends both sessions correctly when the next patient starts during the previous one’s uploads', async () => {
  const first = await begin()
  const release = stall('/storage/', 1)
  first.microphone.speak()
  first.microphone.speak({ pause: false })
  const firstEnd = sdk.endRecording()
  sdk.clearRecordingState()
  await expect.poll(() => requestsTo('/storage/'), patiently).toBe(1)
  const second = await begin()
  second.microphone.speak()
  expect(held(first.id).end).toBeNull()
  release()
  expect(await firstEnd).toMatchObject({ data: { totalFiles: 2, sessionEnded: true } })
  expect(sdk.isRecording()).toBe(true)
  second.microphone.speak()
  second.microphone.speak()
  await sdk.endRecording()
  expect(held(first.id)).toEqual({ files: ['1.mp3', '2.mp3'], end: [2, 2, 1] })
  expect(held(second.id)).toEqual({ files: ['1.mp3', '2.mp3', '3.mp3'], end: [3, 3, 1] })
})

it('keeps what could not be uploaded across the next recording', async () => {
  const first = await begin()
  first.microphone.speak()
  await uploadsDone(first.id, 1)
  // Two rounds of three attempts, the retry on stop, and one manual retry.
  server.fail({ path: '/storage/', times: 8, drop: true })
  first.microphone.speak()
  const missing = { failedUploads: ['2.mp3'], sessionEnded: false }
  expect(await sdk.endRecording()).toMatchObject({ success: true, data: missing })
  expect(await sdk.retryFailedUploads()).toMatchObject({ error: { failedFiles: ['2.mp3'] } })

  sdk.clearRecordingState()
  const second = await begin()
  second.microphone.speak()
  expect(await sdk.retryFailedUploads(second.id)).toMatchObject({
    error: { message: 'Cannot retry uploads while recording is active.' },
  })
  expect(await sdk.retryFailedUploads()).toMatchObject({ data: { retried: 1, succeeded: 1 } })
  const counts = { audio_files_sent: 1, audio_files_uploaded: 1 }
  expect(await sdk.endSession(counts, first.id)).toMatchObject({ success: true })
  expect(held(first.id)).toEqual({ files: ['1.mp3', '2.mp3'], end: [2, 2, 1] })
  expect(sdk.isRecording()).toBe(true)
  expect(await sdk.endRecording()).toMatchObject({ data: { totalFiles: 1, sessionEnded: true } })
})

/** Reloads the page while two of its three files are not uploaded. */
const reloadWithMissingFiles = async () => {
  const { id, session, microphone } = await begin()
  microphone.speak()
  await uploadsDone(id, 1)
  server.fail({ path: '/storage/', times: 6, drop: true })
  microphone.speak()
  microphone.speak()
  await expect.poll(() => requestsTo('/storage/'), patiently).toBe(7)
  await steer('expire-forms')
  sdk = open()
  return { id, session }
}

it('continues a session that a reload cut short', async () => {
  const { id, session: old } = await reloadWithMissingFiles()
  await sdk.init()
  const status = await sdk.getSessionStatus(id, { version: 'v2' })
  if (!status.success) throw status.error
  const session = { ...old, upload_url: status.data['upload_url'] as typeof old.upload_url }
  expect(await sdk.startRecordingWithSession(session, { version: 'v2' })).toMatchObject({ success: true })
  microphones.at(-1)!.speak()
  await uploadsDone(id, 2)
  await steer('expire-forms')
  microphones.at(-1)!.speak()
  expect(await sdk.endRecording()).toMatchObject({ data: { totalFiles: 5, sessionEnded: true } })
  expect(held(id)).toEqual({ files: ['1.mp3', '2.mp3', '3.mp3', '4.mp3', '5.mp3'], end: [5, 5, 1] })
})

it('continues a session that another computer recorded', async () => {
  const { id, session, microphone } = await begin()
  microphone.speak()
  await uploadsDone(id, 1)
  store.files.clear()
  sdk = open()
  server.fail({ path: `/sessions/${id}`, times: 1, status: 500 })
  expect(await sdk.startRecordingWithSession(session, { version: 'v2' })).toMatchObject({ success: false })
  expect(await sdk.startRecordingWithSession(session, { version: 'v2' })).toMatchObject({ success: true })
  microphones.at(-1)!.speak()
  expect(await sdk.endRecording()).toMatchObject({ data: { totalFiles: 2, sessionEnded: true } })
  expect(held(id)).toEqual({ files: ['1.mp3', '2.mp3'], end: [2, 2, 1] })
})

it('records nothing into a session that has just ended', async () => {
  const { session, microphone } = await begin()
  microphone.speak()
  const ended = sdk.endRecording()
  const again = await sdk.startRecordingWithSession(session, { version: 'v2' })
  expect(again).toMatchObject({
    error: { message: 'The session was ended and takes no more audio. Start a new one.' },
  })
  expect(await ended).toMatchObject({ data: { sessionEnded: true } })
  expect(microphones).toEqual([microphone])
})

const takesNoMore = { error: { message: expect.stringContaining('takes no more audio') as string } }
const oneFile = { audio_files_sent: 1, audio_files_uploaded: 1 }

it('records nothing into a session whose end request got no response, even after a reload', async () => {
  const { id, session, microphone } = await begin()
  microphone.speak()
  server.fail({ path: '/end', times: 1, drop: true, afterWork: true })
  expect(await sdk.endRecording()).toMatchObject({ success: false })
  expect(await sdk.startRecordingWithSession(session)).toMatchObject(takesNoMore)
  expect(await sdk.endSession(oneFile, id)).toMatchObject({ success: true })
  sdk = open()
  expect(await sdk.startRecordingWithSession(session)).toMatchObject(takesNoMore)
  expect(microphones).toEqual([microphone])
})

it('ends a session after its last upload, and records nothing into it meanwhile', async () => {
  const { id, session, microphone } = await begin()
  const release = stall('/storage/', 1)
  microphone.speak()
  sdk.clearRecordingState()
  const ended = sdk.endSession({ audio_files_sent: 0, audio_files_uploaded: 0 }, id)
  await expect.poll(() => requestsTo('/storage/'), patiently).toBe(1)
  const again = sdk.startRecordingWithSession(session)
  release()
  expect(await again).toMatchObject(takesNoMore)
  expect(await ended).toMatchObject({ success: true })
  expect(held(id)).toEqual({ files: ['1.mp3'], end: [1, 1, 1] })
})

/** A recording whose only file is still missing after its stop. */
const stopWithMissingFile = async () => {
  const recording = await begin()
  server.fail({ path: '/storage/', status: 403 })
  recording.microphone.speak()
  expect(await sdk.endRecording()).toMatchObject({ data: { failedUploads: ['1.mp3'] } })
  server.clearFaults()
  return recording
}

it('overwrites no file when a session continues after a reset', async () => {
  const { id, session } = await stopWithMissingFile()
  await sdk.reset()
  await sdk.startRecordingWithSession(session, { version: 'v2' })
  microphones.at(-1)!.speak()
  await sdk.endRecording()
  expect(held(id)).toEqual({ files: ['1.mp3', '2.mp3'], end: [2, 2, 1] })
})

it('does not cancel the previous patient’s session by mistake', async () => {
  const first = await stopWithMissingFile()
  expect(sdk.getCurrentSession()?.session_id).toBe(first.id)
  sdk.clearRecordingState()
  const body = { templates: [], session_id: newId(), upload_type: 'chunked', communication_protocol: 'http' }
  await sdk.createSession(body, 'v2')
  expect(await sdk.cancelSession()).toMatchObject({ data: { session_id: body.session_id } })
  await begin()
  await sdk.endRecording()
  expect(await sdk.cancelSession()).toMatchObject({ success: false })
  expect(await sdk.retryFailedUploads(first.id)).toMatchObject({ data: { succeeded: 1 } })
})

it('uploads a single-file recording after a reload', async () => {
  const body = { templates: [], session_id: newId(), upload_type: 'single', communication_protocol: 'http' }
  await sdk.init()
  await sdk.createSession(body, 'v2')
  await store.put(body.session_id, '1.webm', new Blob(['sound']))
  sdk = open()
  expect(await sdk.retryFailedUploads(body.session_id)).toMatchObject({ data: { succeeded: 1 } })
  expect(held(body.session_id).files).toEqual(['1.webm'])
})

it('cancels a start without cancelling the previous patient’s uploads', async () => {
  const first = await begin()
  server.fail({ path: '/storage/', times: 2, drop: true })
  first.microphone.speak()
  const firstEnd = sdk.endRecording()
  const overtaken = expect(begin()).rejects.toThrow('superseded')
  await sdk.cancelSession()
  await overtaken
  expect(await firstEnd).toMatchObject({ data: { totalFiles: 1, sessionEnded: true } })
  expect(held(first.id)).toEqual({ files: ['1.mp3'], end: [1, 1, 1] })
})

it('uploads only the missing files after a reload', async () => {
  const { id } = await reloadWithMissingFiles()
  await sdk.init()
  expect(await sdk.retryFailedUploads(id)).toMatchObject({ data: { retried: 2, succeeded: 2 } })
  const noCounts = { audio_files_sent: 0, audio_files_uploaded: 0 }
  expect(await sdk.endSession(noCounts, id)).toMatchObject({ success: true })
  expect(held(id)).toEqual({ files: ['1.mp3', '2.mp3', '3.mp3'], end: [3, 3, 1] })
  expect(sessions.get(id)!.received).toHaveLength(3)
})

it('sends what the service lacks after it has refused to end a session', async () => {
  const { id, microphone } = await begin()
  const lose = (fileName: string) => sessions.get(id)!.files.delete(fileName)
  microphone.speak()
  microphone.speak()
  await uploadsDone(id, 2)
  lose('1.mp3')
  expect(await sdk.endRecording()).toMatchObject({ success: false })
  expect(await sdk.retryFailedUploads(id)).toMatchObject({ data: { succeeded: 1 } })
  lose('2.mp3')
  expect(await sdk.endSession(oneFile, id)).toMatchObject({ success: false })
  expect(await sdk.retryFailedUploads(id)).toMatchObject({ data: { succeeded: 1 } })
  expect(await sdk.endSession(oneFile, id)).toMatchObject({ success: true })
  expect(held(id)).toEqual({ files: ['1.mp3', '2.mp3'], end: [2, 2, 1] })
})

it('fails a retry when a missing file cannot be found', async () => {
  const { id } = await reloadWithMissingFiles()
  store.files.delete(`${id}/2.mp3`)
  expect(await sdk.retryFailedUploads(id)).toMatchObject({ error: { failedFiles: ['2.mp3'] } })
  expect(sdk.hasFailedUploads(id)).toBe(true)
})

it('cancels one session while another records', async () => {
  const first = await begin()
  stall('/storage/', 1)
  first.microphone.speak()
  await expect.poll(() => requestsTo('/storage/'), patiently).toBe(1)
  const firstEnd = sdk.endRecording()
  const second = await begin()
  const states: string[] = []
  sdk.registerCallback('onRecordingStateChange', ({ type, sessionId }) => states.push(`${type} ${sessionId}`))
  expect(await sdk.cancelSession(first.id)).toMatchObject({ success: true })
  expect(await firstEnd).toMatchObject({ data: { sessionEnded: false } })
  expect(await sdk.retryFailedUploads(first.id)).toMatchObject({ data: { retried: 0 } })
  expect(held(first.id)).toEqual({ files: [], end: null })
  expect(states).toEqual([`ended ${first.id}`])

  second.microphone.speak()
  await sdk.endRecording()
  expect(held(second.id)).toEqual({ files: ['1.mp3'], end: [1, 1, 1] })
})

it('saves the audio of a recording that a new one replaces', async () => {
  const first = await begin()
  first.microphone.speak()
  first.microphone.speak({ pause: false })
  sdk.clearRecordingState()
  expect([sdk.isRecording(), first.microphone.isOpen]).toEqual([false, false])
  await uploadsDone(first.id, 2)
  expect(held(first.id).end).toBeNull()
})

it('reports a start that fails, and can start again', async () => {
  const errors: string[] = []
  sdk.registerCallback('onError', ({ error }) => errors.push(error.code))
  server.fail({ path: '/sessions', times: 1, status: 500, body: { error: { message: 'Try later' } } })
  await expect(begin()).rejects.toThrow('Try later')
  const [one, other] = await Promise.allSettled([begin(), begin()])
  expect([one.status, other.status]).toEqual(['fulfilled', 'rejected'])
  expect(errors).toEqual(['session_creation_failed'])
})

it('creates a session after a discovery that failed', async () => {
  server.fail({ path: '/.well-known/', times: 1, drop: true })
  expect(await sdk.init()).toMatchObject({ success: false })
  const body = { templates: [], upload_type: 'chunked', communication_protocol: 'http' }
  expect(await sdk.createSession(body, 'v2')).toMatchObject({ success: true })
})

it('abandons a superseded start and releases its microphone', async () => {
  const errors = vi.fn()
  sdk.registerCallback('onError', errors)
  await sdk.init()
  server.fail({ path: '/sessions', times: 1, delayMs: 5000 })
  const overtaken = expect(begin()).rejects.toThrow('superseded')
  sdk.clearRecordingState()
  const next = await begin()
  await overtaken
  expect(errors).not.toHaveBeenCalled()
  expect(microphones).toEqual([next.microphone])
})

it('uploads an existing audio file, to a presigned form or a URL', async () => {
  await sdk.init()
  const create = async () => {
    const body = { templates: [], upload_type: 'single', communication_protocol: 'http' }
    const session = await sdk.createSession(body, 'v2')
    if (!session.success) throw session.error
    return session.data
  }
  const file = new Blob(['sound'], { type: 'audio/wav' })
  const [form, address] = [await create(), await create()]
  const { baseUrl } = sdk.discoveryManager.getResolvedConfig()
  const targets = [form.upload_url, `${baseUrl}/sessions/${address.session_id}/files/`]
  for (const target of targets)
    expect(await sdk.uploadAudioFile(file, 'audio 1.wav', target)).toMatchObject({ success: true })
  for (const { session_id: id } of [form, address]) expect(held(id).files).toEqual(['audio 1.wav'])
  expect(await sdk.uploadAudioFile(new Blob(), '1.mp3', targets[0]!)).toMatchObject({
    error: { message: 'A non-empty audio file is required' },
  })
})
