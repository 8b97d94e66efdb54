/*
 * Tests the voice service over real HTTP, against a server started afresh for each test. The tests
 * hold the same SessionStore as the server, so they create and end sessions directly and see the
 * effect in the answers. Processing time is set by hand instead of waited for. One test follows a
 * session from recording to a rewritten note, and the other checks what a different doctor or an
 * unsigned request gets.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { transcript } from '../sample/consultation.ts'
import { otherSampleDoctor, sampleDoctor } from '../sample/people.ts'
import { clinicalNotesId } from '../sample/templates.ts'
import { startServices, type ServicesServer } from '../server.ts'
import { SessionStore } from '../recording/session-store.ts'
import { createToken } from '../sign-in/tokens.ts'
import { voiceApi } from './index.ts'

interface Details {
  status: string
  documents: { document_id: string; document_type: string; template_id: string; presigned_url: string }[]
}

let server: ServicesServer
let sessions: SessionStore
/**
 * Calls the API as the sample doctor unless another is given; a body turns the default method into
 * POST. The HTTP status is merged with the parsed JSON, and a top-level status in the JSON would
 * overwrite it.
 */
const call = async <T>(path: string, options: { body?: unknown; method?: string; doctor?: string } = {}) => {
  const { body, method = body ? 'POST' : 'GET', doctor = sampleDoctor.uuid } = options
  const response = await fetch(`${server.url}/voice/api${path}`, {
    method,
    headers: { authorization: `Bearer ${createToken(doctor)}` },
    ...(body !== undefined && { body: JSON.stringify(body) }),
  })
  return { status: response.status, ...((await response.json()) as { data: T }) }
}
const detailsOf = async (id: string) => (await call<Details>(`/v1/sessions/${id}?presigned=true`)).data

beforeEach(async () => {
  // With endless processing time an ended session stays in progress until a test lowers the value,
  // so no test depends on timing. Port 0 lets the system pick a free port.
  sessions = new SessionStore({ processingMs: Infinity })
  server = await startServices({ services: [voiceApi(sessions)], port: 0 })
})
afterEach(() => server.close())

it('gives a recorded session its transcript and a note of each template, which can be rewritten', async () => {
  const session = sessions.create('recorded', {
    owner: sampleDoctor.oid,
    templates: [clinicalNotesId, 'sample-soap'],
  })
  expect(await detailsOf('recorded')).toMatchObject({ status: 'init', documents: [] })
  // Changes the object that the server reads too, which stands for the end of a recording.
  session.end = { sent: 1, uploaded: 1, calls: 1, at: Date.now() }
  expect((await detailsOf('recorded')).status).toBe('in-progress')
  // With no processing time left, the next request already finds the session completed.
  sessions.processingMs = 0
  expect((await detailsOf('recorded')).status).toBe('processed')

  const { documents } = await detailsOf('recorded')
  expect(documents.map((one) => one.template_id)).toEqual(['transcript', clinicalNotesId, 'sample-soap'])
  // Presigned links are fetched without a token, since the link itself grants access.
  const read = async (url: string) => (await fetch(url)).text()
  expect(await read(documents[0]!.presigned_url)).toBe(transcript)
  // The second note has no text until its template is run, hence no link. The transcript, in
  // contrast, can be read at once.
  expect(documents[2]).toMatchObject({ status: 'in-progress', presigned_url: null })
  const run = await fetch(
    `${server.url}/voice/v1/scribe/agent/runs/sample-soap?document_id=${documents[2]!.document_id}`,
    {
      method: 'POST',
      headers: { authorization: `Bearer ${createToken(sampleDoctor.uuid)}`, 'x-protocol': 'ag-ui' },
      body: JSON.stringify({ thread_id: 'recorded' }),
    },
  )
  // The s flag lets the dots match line breaks, so the pattern checks the order of events across
  // the whole stream.
  expect(await run.text()).toMatch(/RUN_STARTED.*"Diagnosis".*RUN_FINISHED/s)
  // The details are fetched again because the link exists only after the run. The note is stored
  // in Base64, unlike the transcript, and is decoded before the comparison.
  const note = (await detailsOf('recorded')).documents[2]!
  expect(Buffer.from(await read(note.presigned_url), 'base64').toString()).toContain('## Diagnosis')

  const body = { session_id: 'recorded', document_id: note.document_id }
  const { data } = await call<{ presigned_url: string }>('/v1/documents', { body })
  // A link made for reading refuses a write, while the one from the documents request accepts the
  // same body.
  expect((await fetch(note.presigned_url, { method: 'PUT', body: 'bmV3' })).status).toBe(403)
  expect((await fetch(data.presigned_url, { method: 'PUT', body: 'bmV3' })).status).toBe(200)
  // The earlier read link stays valid after the rewrite and returns the new content.
  expect(await read(note.presigned_url)).toBe('bmV3')
})

it('hides other doctors’ sessions', async () => {
  const [past] = (await call<{ txn_id: string }[]>('/v2/transaction/history?count=1')).data
  const doctor = otherSampleDoctor.uuid
  // The same history request is empty for the other doctor, although the call above found a
  // session.
  expect((await call('/v2/transaction/history?count=9', { doctor })).data).toEqual([])
  // The answer is 404 rather than 403, the same as for an id that does not exist.
  expect((await call(`/v1/sessions/${past!.txn_id}`, { doctor })).status).toBe(404)
  // Sent without an authorization header, so the service refuses it before any doctor is known.
  expect((await fetch(`${server.url}/voice/api/v2/config/`)).status).toBe(401)
})
