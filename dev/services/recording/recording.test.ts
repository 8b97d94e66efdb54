/*
 * Runs the recording services on a real HTTP server and drives them as a client would, from
 * creating a session to reading its transcript. Before each test, a fresh store and server are
 * made and one session is created, whose answer supplies the upload form kept in `form`. `upload`
 * posts to that form without a token, while `call` sends JSON with one. The tests share `sessions`
 * with the server, so they can inspect a session or change the processing time directly.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { recordingSessions } from './index.ts'
import { startServices, type ServicesServer } from '../server.ts'
import { SessionStore } from './session-store.ts'

const id = `sc-${'0'.repeat(28)}`
/**
 * Four bytes are enough for the header check in storage.ts: 0xf3 & 0xfe is 0xf2, 0xc8 & 0xfc is
 * 0xc8, and 0xc4 >> 6 is 3. The rest stays zero, so two files of one size are equal and count as a
 * repeat, while another size counts as another file.
 */
const mp3 = (size = 400) => {
  const bytes = new Uint8Array(size)
  bytes.set([0xff, 0xf3, 0xc8, 0xc4])
  return bytes
}

interface Answer {
  error?: { message: string }
  audio_files: string[]
  transcript?: string
  upload_url: { uploadData: { url: string; fields: Record<string, string> } }
}

let server: ServicesServer
let sessions: SessionStore
let form: Answer['upload_url']['uploadData']
/**
 * `headers` is spread last, so a test can replace the token. Without a body, JSON.stringify gives
 * undefined and fetch sends none, as a GET requires.
 */
const call = async (method: string, path: string, body?: unknown, headers = {}) => {
  const response = await fetch(`${server.url}/voice/recordings/v2/sessions${path}`, {
    method,
    headers: { authorization: 'Bearer t', 'x-timezone': 'Asia/Kolkata', ...headers },
    body: JSON.stringify(body),
  })
  return { status: response.status, body: (await response.json()) as Answer }
}
/**
 * Resolves to "taken" or to the server's error message. `${filename}` stands in single quotes
 * because it is a literal placeholder in the form's fields, which the client fills in.
 */
const upload = async (name: string, bytes: Uint8Array<ArrayBuffer>, options = {}) => {
  const data = new FormData()
  for (const [field, value] of Object.entries(form.fields))
    data.append(field, value.replace('${filename}', name))
  data.append('Content-Type', 'audio/mpeg')
  data.append('file', new Blob([bytes], { type: 'audio/mpeg' }), name)
  const response = await fetch(form.url, { method: 'POST', body: data, ...options })
  return response.ok ? 'taken' : ((await response.json()) as Answer).error?.message
}
const end = (sent: number, uploaded = sent) =>
  call('POST', `/${id}/end`, { audio_files_sent: sent, audio_files_uploaded: uploaded })

beforeEach(async () => {
  // With Infinity, an ended session stays in "processing" however slow the test is, until a test
  // lowers the value.
  sessions = new SessionStore({ processingMs: Infinity })
  server = await startServices({ services: recordingSessions(sessions), port: 0 })
  const fields = { session_id: id, templates: [], upload_type: 'chunked', communication_protocol: 'http' }
  form = (await call('POST', '?version=v2', fields)).body.upload_url.uploadData
})
afterEach(() => server.close())

it('takes a session from its first file to its transcript', async () => {
  // The uploads run one after the other, with chunk 2 first, so the list expected below shows
  // order of arrival and not of number.
  expect([await upload('2.mp3', mp3()), await upload('1.mp3', mp3())]).toEqual(['taken', 'taken'])
  expect((await end(2)).body.audio_files).toEqual(['2.mp3', '1.mp3'])
  // Ending again is accepted but keeps the first counts: `sent` stays 2 and only `calls` rises.
  expect((await end(0)).status).toBe(200)
  expect(sessions.get(id)?.end).toMatchObject({ sent: 2, calls: 2 })
  expect((await call('GET', `/${id}?template_id=transcript&version=v2`)).status).toBe(202)
  // No elapsed time is less than 0, so the session counts as completed at once.
  sessions.processingMs = 0
  expect((await call('GET', `/${id}`)).body.transcript).toBeTruthy()
  const held = await fetch(`${server.url}/recording-sessions/held`)
  expect(await held.json()).toMatchObject([{ id, phase: 'completed', files: { '1.mp3': 400, '2.mp3': 400 } }])
})

it('rejects requests that would lose audio or leak the token', async () => {
  expect(await upload('1.mp3', new Uint8Array())).toBe('1.mp3 is empty.')
  expect(await upload('one.mp3', mp3())).toContain('no name of a chunk')
  expect(await upload('1.mp3', new Uint8Array(400))).toContain('no MP3')
  expect(await upload('1.mp3', mp3(), { headers: { authorization: 'Bearer t' } })).toContain('authorization')
  expect(await upload('1.mp3', mp3())).toBe('taken')
  expect(await upload('1.mp3', mp3(500))).toContain('another file')
  expect(await upload('3.mp3', mp3())).toBe('taken')
  // Chunks 1 and 3 are stored. Announcing 3 fails on the count; announcing 2 fits the count but
  // fails on the gap in the numbers.
  expect((await end(3)).body.error?.message).toContain('2 files are here')
  expect((await end(2)).body.error?.message).toBe('2.mp3 is missing.')
})

it('expires forms and tokens', async () => {
  for (const what of ['forms', 'token'])
    await fetch(`${server.url}/recording-sessions/expire-${what}`, { method: 'POST' })
  expect(await upload('1.mp3', mp3())).toBe('The form has expired.')
  expect((await call('GET', `/${id}?version=v2`)).status).toBe(401)
  // A different token is accepted, and the answer brings a new form for the same session, so
  // uploading can go on.
  const fresh = await call('GET', `/${id}?version=v2`, undefined, { authorization: 'Bearer new' })
  form = fresh.body.upload_url.uploadData
  expect(await upload('1.mp3', mp3())).toBe('taken')
})
