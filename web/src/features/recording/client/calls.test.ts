// @vitest-environment node
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { settings } from '@/core/settings'
import { recordingSessions } from '@services/recording/index.ts'
import { pastSessions } from '@services/sample/past-sessions.ts'
import { sampleDoctor } from '@services/sample/people.ts'
import { clinicalNotesId } from '@services/sample/templates.ts'
import { startServices, type ServicesServer } from '@services/server.ts'
import { SessionStore } from '@services/recording/session-store.ts'
import { voiceApi } from '@services/voice-api/index.ts'
import { getInstance, type ScribeClient } from './index'
import { resultAfterTimeout } from './time-limit.testing'

/** Runs every call that needs no microphone against the stand-in service: success, failure and timeout. */

interface Setting {
  /**
   * Assigned in `beforeEach`, together with `document`, so a row may use it only inside `make`,
   * not while the table is being built.
   */
  client: ScribeClient
  /** The id of one of the session's notes. */
  document: string
}

/**
 * One row feeds three tests: a normal answer, a 409 from the service and a request that gets no
 * answer in time. A new client method is covered in all three by adding one row.
 */
interface Call {
  name: string
  /**
   * Runs anew in each test, so a row must not depend on what an earlier test left behind.
   */
  make: (setting: Setting) => Promise<unknown>
  /**
   * Compared as a subset, on top of `ok: true` and status 200. Because it is spread last, a row
   * can replace those defaults, as the 201 of `createTemplate` does.
   */
  expected: Record<string, unknown>
  /** A substring of the request path. */
  path: string
  /** Set only when the call sends another request before its own. */
  method?: string
  /**
   * The start of the message, with its comma. The tests append a space and the reason, which gives
   * for example "Failed to fetch templates, Not now."
   */
  failure: string
  /** Extra fields expected in the error result. */
  extra?: Record<string, unknown>
  /**
   * How long the client waits before it gives up; 10 s when left out.
   */
  limitMs?: number
}

/**
 * Has to be the newest past session as well, because the history row asks for one entry and
 * expects this id.
 */
const session = pastSessions[0]!.id
const section = { title: 'Diet', desc: 'What to eat', format: 'bullets', example: '- Soup' }
const template = { title: 'Diet plan', desc: '## Advice', section_ids: [] }
const anyText = expect.any(String) as string
const holding = (fields: object) => expect.objectContaining(fields) as unknown
/**
 * Passes when at least one element equals the entry. A plain object must then match in full; wrap
 * it in `holding` to allow further fields.
 */
const listWith = (entry: unknown) => expect.arrayContaining([entry]) as unknown
const textWith = (part: string) => expect.stringContaining(part) as unknown
const context = { past_sessions: [pastSessions[2]!.id] }
/**
 * Creates a template for the update and delete rows, so that they leave the sample ones alone.
 * This sends a request of its own first, which is why those rows set `method`.
 */
const ownTemplate = async ({ client }: Setting) =>
  (await client.documents.createTemplate(template)).template_id!
const ownSection = async ({ client }: Setting) =>
  (await client.documents.createTemplateSection(section)).section_id!
/**
 * An id for sessions that the tests start themselves, kept apart from the sample session.
 */
const fresh = `sc-${'f'.repeat(28)}`
/**
 * Commit and stop act on a transaction that has been started, so their rows run this first.
 */
const init = ({ client }: Setting) =>
  client.initTransaction({
    txn_id: fresh,
    output_format_template: [],
    model_type: 'pro',
    input_language: [],
    mode: 'consultation',
  })

/**
 * Where two rows share a path, nothing clashes: each test sets its own fault, and `method` is
 * needed only when a single `make` sends several requests.
 */
const calls: Call[] = [
  {
    name: 'getAllTemplates',
    make: ({ client }) => client.documents.getAllTemplates(),
    expected: { items: listWith(holding({ id: clinicalNotesId })) },
    path: '/v1/template',
    failure: 'Failed to fetch templates,',
    extra: { items: [] },
  },
  {
    name: 'createTemplate',
    make: ({ client }) => client.documents.createTemplate(template),
    expected: { status_code: 201, template_id: anyText },
    path: '/v1/template',
    failure: 'Failed to create template,',
  },
  {
    name: 'updateTemplate',
    // The argument is evaluated first, so the template exists before the update is sent. PATCH
    // keeps the fault off that first request, which has to succeed.
    make: async (setting) =>
      setting.client.documents.updateTemplate({ ...template, template_id: await ownTemplate(setting) }),
    expected: { msg: 'The template was updated.' },
    path: '/v1/template/',
    method: 'PATCH',
    failure: 'Failed to update template,',
    extra: { msg: anyText },
  },
  {
    name: 'deleteTemplate',
    make: async (setting) => setting.client.documents.deleteTemplate(await ownTemplate(setting)),
    expected: { msg: 'The template was deleted.' },
    path: '/v1/template/',
    method: 'DELETE',
    failure: 'Failed to delete template,',
    extra: { msg: anyText },
  },
  {
    name: 'aiGenerateTemplate',
    // The title comes back without the outer spaces of the instruction, so this row also covers
    // the trimming.
    make: ({ client }) => client.documents.aiGenerateTemplate({ instruction: ' Short notes ' }),
    expected: { title: 'Short notes', template_instructions: anyText },
    path: '/template/ai-create-template',
    failure: 'Failed to AI generate template,',
    limitMs: 90_000,
  },
  {
    name: 'convertTranscriptionToTemplate',
    // Waits up to 60 s, six times the default, so a change to the general limit must leave this
    // call alone.
    make: ({ client }) =>
      client.documents.convertTranscriptionToTemplate({ txn_id: session, target_language: 'hi' }),
    expected: { status: 'success' },
    path: `/v1/transaction/${session}/convert-to-template`,
    failure: 'Failed to convert transcription to template,',
    limitMs: 60_000,
  },
  {
    name: 'getAllTemplateSections',
    make: ({ client }) => client.documents.getAllTemplateSections(),
    expected: { items: listWith(holding({ title: 'Diagnosis' })) },
    path: '/template/section',
    failure: 'Failed to fetch template sections,',
    extra: { items: [] },
  },
  {
    name: 'createTemplateSection',
    make: ({ client }) => client.documents.createTemplateSection(section),
    expected: { status_code: 201, section_id: anyText },
    path: '/template/section',
    failure: 'Failed to create template section,',
    extra: { msg: anyText, section_id: '' },
  },
  {
    name: 'updateTemplateSection',
    // On failure the result still has a `section_id`, unlike the template update, whose error
    // result adds only `msg`.
    make: async (setting) =>
      setting.client.documents.updateTemplateSection({ ...section, section_id: await ownSection(setting) }),
    expected: { msg: 'The section was updated.' },
    path: '/template/section/',
    method: 'PATCH',
    failure: 'Failed to update template section,',
    extra: { msg: anyText, section_id: anyText },
  },
  {
    name: 'deleteTemplateSection',
    make: async (setting) => setting.client.documents.deleteTemplateSection(await ownSection(setting)),
    expected: { msg: 'The section was deleted.' },
    path: '/template/section/',
    method: 'DELETE',
    failure: 'Failed to delete template section,',
    extra: { msg: anyText, section_id: anyText },
  },
  {
    name: 'getDocument',
    // Uses the note that `beforeEach` looked up, because the service assigns document ids and the
    // test can't know them beforehand.
    make: ({ client, document }) => client.documents.getDocument({ documentId: document }),
    expected: { data: holding({ presigned_url: anyText, status: 'success' }) },
    path: '/v1/documents/',
    failure: 'Failed to fetch document,',
  },
  {
    name: 'createDocument',
    make: ({ client }) => client.documents.createDocument({ session_id: session, type: 'context' }),
    expected: { data: { document_id: anyText, template_id: '', presigned_url: anyText } },
    path: '/v1/documents',
    failure: 'Failed to create document,',
  },
  {
    name: 'updateDocument',
    // Sends just the two ids and no content; the answer holds a URL, as it does for a new
    // document.
    make: ({ client, document }) =>
      client.documents.updateDocument({ session_id: session, document_id: document }),
    expected: { data: holding({ presigned_url: anyText }) },
    path: '/v1/documents',
    failure: 'Failed to update document,',
  },
  {
    name: 'publishDocument',
    make: ({ client, document }) =>
      client.documents.publishDocument({ session_id: session, document_id: document }),
    expected: { message: 'Document published' },
    path: '/publish',
    failure: 'Failed to publish document,',
  },
  {
    name: 'deleteDocument',
    // Later tests still need a `custom` note in this session, since `beforeEach` looks one up each
    // time and throws when there is none.
    make: ({ client, document }) => client.documents.deleteDocument(document),
    expected: { message: 'Document deleted' },
    path: '/v1/documents/',
    failure: 'Failed to delete document,',
  },
  {
    name: 'getSessionHistory',
    // An array in `toMatchObject` must have the same length, so this also proves that `txn_count:
    // 1` limits the answer to one session.
    make: ({ client }) => client.sessions.getSessionHistory({ txn_count: 1 }),
    expected: {
      data: [holding({ txn_id: session })],
      message: 'Past 1 transactions fetched successfully.',
    },
    path: '/v2/transaction/history',
    failure: 'Failed to fetch transactions,',
  },
  {
    name: 'getSessionDetails',
    make: ({ client }) => client.sessions.getSessionDetails({ session_id: session }),
    expected: { data: holding({ status: 'processed', user_status: 'commit' }) },
    path: `/v1/sessions/${session}`,
    failure: 'Failed to fetch session details,',
  },
  {
    name: 'getSuggestedMedications',
    // Any array passes, even an empty one; only the shape is checked here.
    make: ({ client }) => client.sessions.getSuggestedMedications(session),
    expected: { data: expect.any(Array) as unknown },
    path: `/voice/v1/session/${session}/suggested-medications`,
    failure: 'Failed to fetch suggested medications,',
  },
  {
    name: 'addSessionContext',
    make: ({ client }) => client.sessions.addSessionContext({ txn_id: session, context }),
    expected: { message: 'Context added' },
    path: '/context',
    failure: 'Failed to add session context,',
  },
  {
    name: 'removeSessionContext',
    // Adds no context beforehand: the service confirms the removal even though this test did not
    // add one.
    make: ({ client }) => client.sessions.removeSessionContext({ txn_id: session, context }),
    expected: { message: 'Context removed' },
    path: '/context',
    failure: 'Failed to remove session context,',
  },
  {
    name: 'updateResultSummary',
    make: ({ client }) => client.sessions.updateResultSummary({ txnId: session, data: [{ note: 'x' }] }),
    expected: { message: 'Result summary updated' },
    path: `/v3/status/${session}`,
    failure: 'Failed to update result summary,',
    limitMs: 30_000,
  },
  {
    name: 'getConfig',
    make: ({ client }) => client.sessions.getConfig(),
    expected: { data: holding({ onboarding_step: anyText }) },
    path: '/v2/config/',
    failure: 'Failed to fetch configurations,',
  },
  {
    name: 'getConfigMyTemplates',
    // Shares its path and failure text with `getConfig`. The listed entry is a plain object, so a
    // template with fields besides `id` and `name` would not match.
    make: ({ client }) => client.sessions.getConfigMyTemplates(),
    expected: {
      data: { my_templates: listWith({ id: clinicalNotesId, name: 'Clinical Notes' }) },
    },
    path: '/v2/config/',
    failure: 'Failed to fetch configurations,',
  },
  {
    name: 'updateConfig',
    // The extra query text must end up behind the path as `?a=b`; otherwise the fault in the
    // failure test would not apply. After a failure `data` is an empty object, not the settings
    // that were sent.
    make: ({ client }) =>
      client.sessions.updateConfig({
        request_type: 'user',
        data: { print_compact: true },
        query_params: 'a=b',
      }),
    expected: { request_type: 'user' },
    path: '/v2/config/?a=b',
    failure: 'Failed to update config,',
    extra: { msg: anyText, request_type: 'user', data: {} },
  },
  {
    name: 'getDoctorHeaderFooter',
    // Even a failed call returns data to print with: a header image and the height 3cm. The caller
    // can therefore print without checking for an error first.
    make: ({ client }) => client.sessions.getDoctorHeaderFooter({ doctor_oid: sampleDoctor.oid }),
    expected: { data: holding({ clinic_id: 'sample-clinic-1', show_nalvo_logo: false }) },
    path: '/profile/get/doctorprofile/',
    failure: 'Failed to fetch doctor header/footer,',
    extra: { data: holding({ header_img: anyText, header_height: '3cm' }) },
  },
  {
    name: 'getDoctorClinics',
    // Expects exactly two clinics, of which only the first is checked in detail; the second merely
    // has to be neither null nor undefined.
    make: ({ client }) => client.sessions.getDoctorClinics({ doctor_id: sampleDoctor.oid }),
    expected: { data: [{ clinic_id: 'sample-clinic-1', name: anyText }, expect.anything() as unknown] },
    path: '/dr/v1/business/entities',
    failure: 'Failed to fetch doctor clinics,',
    extra: { data: null },
  },
  {
    name: 'deleteSession',
    // Deletes the session that other rows read, so it has to be available again when the next
    // `beforeEach` fetches its details.
    make: ({ client }) => client.sessions.deleteSession({ txn_id: session }),
    expected: { message: 'Transaction deleted' },
    path: `/v2/transaction/${session}`,
    failure: 'Failed to delete transaction,',
  },
  {
    name: 'getTemplateOutput',
    // The value is checked as readable Markdown, so it must be decoded by the time the caller gets
    // it.
    make: ({ client }) => client.getTemplateOutput({ txn_id: session }),
    expected: {
      response: {
        data: holding({
          output: listWith(holding({ value: textWith('## Diagnosis') })),
        }),
      },
    },
    path: `/v3/status/${session}`,
    failure: 'Failed to fetch status,',
    limitMs: 20_000,
  },
  {
    name: 'getOutputTranscription',
    // Reads the same endpoint as `getTemplateOutput` with a flag in the query, but waits 15 s
    // rather than 20 s.
    make: ({ client }) => client.getOutputTranscription({ txn_id: session }),
    expected: { status_code: 200 },
    path: `/v3/status/${session}?transcript=true`,
    failure: 'Failed to fetch status,',
    limitMs: 15_000,
  },
  {
    name: 'commitTransactionCall',
    // The method is handed to `then` detached from the client and receives the result of `init` as
    // its argument, so it has to work without its receiver.
    make: (setting) => init(setting).then(setting.client.commitTransactionCall),
    expected: { message: 'Transaction committed' },
    path: `/v2/transaction/commit/${fresh}`,
    failure: 'Failed to commit transaction,',
  },
  {
    name: 'stopTransactionCall',
    make: (setting) => init(setting).then(setting.client.stopTransactionCall),
    expected: { message: 'Transaction stopped' },
    path: `/v2/transaction/stop/${fresh}`,
    failure: 'Failed to stop transaction,',
  },
]

/** These go through the recording SDK and return its result type. */
const protocolCalls: (Pick<Call, 'name' | 'make' | 'expected' | 'path'> & { addsStatus?: true })[] = [
  {
    name: 'createSession',
    // The second argument selects the version, which has to appear in the query for the fault to
    // match.
    make: ({ client }) =>
      client.sessions.createSession(
        { session_id: fresh, templates: [], upload_type: 'chunked', communication_protocol: 'http' },
        'v2',
      ),
    expected: { session_id: fresh, status: 'created' },
    path: '/sessions?version=v2',
  },
  {
    name: 'endSession',
    make: ({ client }) =>
      client.sessions.endSession({ audio_files_sent: 0, audio_files_uploaded: 0 }, session),
    expected: { session_id: session, message: 'Session ended.' },
    path: `/sessions/${session}/end`,
  },
  {
    name: 'patchSessionStatus',
    make: ({ client }) => client.sessions.patchSessionStatus({ conversation_id: 'c' }, session),
    expected: { session_id: session, message: 'Session updated.' },
    path: `/sessions/${session}`,
  },
  {
    name: 'convertToTemplate',
    make: ({ client }) => client.documents.convertToTemplate({ txn_id: session, template_id: 'sample-soap' }),
    expected: { session_id: session, template_id: 'sample-soap' },
    path: '/process/template/sample-soap',
  },
  {
    name: 'refreshDiscovery',
    // The same 25 s are expected from `getDiscoveryConfig` further down, so both change together
    // with the service's discovery document.
    make: ({ client }) => client.sessions.refreshDiscovery(),
    expected: { maxChunkDurationSeconds: 25 },
    path: '/.well-known/quorvel',
  },
  {
    name: 'getSessionStatus',
    // Unlike the rows above, the result also carries a `status_code`, which the test then checks
    // in each of its three steps.
    make: ({ client }) => client.getSessionStatus(session),
    expected: { session_id: session, status: 'completed' },
    path: `/sessions/${session}`,
    addsStatus: true,
  },
  {
    name: 'cancelSession',
    make: ({ client }) => client.cancelSession(session),
    expected: { session_id: session, status: 'cancelled' },
    path: `/sessions/${session}`,
    addsStatus: true,
  },
]

/**
 * Shared by both services and the tests, so that a test can put a file straight into a session
 * without uploading it.
 */
const sessions = new SessionStore()
let server: ServicesServer
let setting: Setting
/**
 * A copy, taken before `beforeAll` overwrites the entries in place; a plain reference would change
 * along with them and leave nothing to restore.
 */
const hosts = { ...settings.hosts.DEV }

beforeAll(async () => {
  const services = [...recordingSessions(sessions), voiceApi(sessions)]
  // Port 0 lets the system pick a free port, so test files can run side by side. The address is
  // therefore known only once the server has started.
  server = await startServices({ services, port: 0 })
  // Changes the existing object instead of replacing it, so code that already holds a reference
  // sees the new hosts too.
  Object.assign(settings.hosts.DEV, { api: server.url, doctorProfiles: server.url })
})
afterAll(async () => {
  Object.assign(settings.hosts.DEV, hosts)
  // Comes before the server closes, so that the client is not left talking to a server that has
  // gone.
  await setting.client.resetInstance()
  await server.close()
})
beforeEach(async () => {
  // Must come before the requests below: a fault set without `times` by the previous test would
  // otherwise hit them.
  server.reset()
  const quorvelConfig = { baseUrl: `${server.url}/voice/v1`, useWorker: false }
  const client = getInstance({ env: 'DEV', access_token: 'token', quorvelConfig })
  // Loads the discovery document up front. The discovery test reads it synchronously, and no later
  // request is mixed up with this one.
  await client.quorvelClient.init()
  const { data } = await client.sessions.getSessionDetails({ session_id: session })
  const documents = data!['documents'] as { document_id: string; document_type: string }[]
  // Picks the document by its type, not its position, so the order in the answer doesn't matter.
  setting = { client, document: documents.find((one) => one.document_type === 'custom')!.document_id }
})

it.each(calls)('$name succeeds', async ({ make, expected }) => {
  // Says nothing about the path that was used; a wrong `path` in a row shows up in the next two
  // tests, where the fault would miss the request.
  expect(await make(setting)).toMatchObject({ ok: true, status_code: 200, ...expected })
})

it.each(calls)(
  '$name returns an error result on failure',
  async ({ make, path, method, failure, extra = {} }) => {
    // Without a `method` the key is left out altogether, because spreading undefined adds nothing.
    server.fail({ path, ...(method && { method }), status: 409, body: { error: { message: 'Not now.' } } })
    // `toEqual` is deliberate here: a field missing from `extra` fails the test, so the full shape
    // of each error result is pinned down.
    expect(await make(setting)).toEqual({
      ok: false,
      error_code: 'bad_request',
      status_code: 409,
      message: `${failure} Not now.`,
      ...extra,
    })
  },
)

it.each(calls)('$name times out', async ({ make, path, method, failure, limitMs = 10_000 }) => {
  // A dropped connection also gives `network_error` and 1005, as shown further down; only the
  // message tells a timeout from it.
  expect(await resultAfterTimeout(server, { path, method, limitMs }, () => make(setting))).toMatchObject({
    error_code: 'network_error',
    status_code: 1005,
    message: `${failure} Request aborted (timeout).`,
  })
})

it('extends the timeout of a save by 10 s per MB of body', async () => {
  // About 2 MB of body: the default 10 s plus 2 × 10 s gives the 30 s expected below.
  const data = { header: 'x'.repeat(2_000_000) }
  const save = () => setting.client.sessions.updateConfig({ request_type: 'user', data })
  expect(await resultAfterTimeout(server, { path: '/config/', limitMs: 30_000 }, save)).toMatchObject({
    status_code: 1005,
  })
})

it.each(protocolCalls)('$name handles success, failure and timeout', async (call) => {
  const { make, path, expected, addsStatus } = call
  // Gives undefined for a row without `addsStatus`, and spreading that adds no expectation.
  const status = (status_code: number) => addsStatus && { status_code }
  expect(await make(setting)).toMatchObject({ success: true, data: expected, ...status(200) })
  // `times: 1` uses the fault up with this call. If it stayed, the last step would get another 409
  // instead of running into the timeout.
  server.fail({ path, times: 1, status: 409, body: { error: { message: 'Not now.' } } })
  expect(await make(setting)).toMatchObject({
    success: false,
    error: { message: textWith('Not now.') },
    ...status(409),
  })
  // These calls wait 30 s, not 10 s, and word the timeout differently from the rows in `calls`.
  expect(await resultAfterTimeout(server, { path, limitMs: 30_000 }, () => make(setting))).toMatchObject({
    success: false,
    error: { message: textWith('No answer within') },
    ...status(1005),
  })
})

it('exposes the discovery result', () => {
  const api = setting.client.sessions
  expect(api.getDiscoveryDocument()).toMatchObject({ protocol: 'quorvel' })
  // Neither getter is awaited: both return what `init` loaded in `beforeEach`.
  expect(api.getDiscoveryConfig()).toMatchObject({ success: true, data: { maxChunkDurationSeconds: 25 } })
})

it('returns the transcript of one chunk, or an error code', async () => {
  const read = () => setting.client.getChunkTranscript(session, '1.mp3')
  expect(await read()).toEqual({ success: false, error: 'chunk_not_found' })
  // One zero byte is enough, as the service answers with its sample dialogue whatever the chunk
  // holds. From here on the chunk exists, so the last error can come only from the timeout.
  sessions.get(session)!.files.set('1.mp3', new Uint8Array(1))
  expect(await read()).toEqual({ success: true, data: { transcript: textWith('Doctor: Good morning.') } })
  expect(await resultAfterTimeout(server, { path: '/v3/transcript/', limitMs: 10_000 }, read)).toEqual({
    success: false,
    error: 'network_error',
  })
})

// For 403, 404 and 408 without a body the client supplies its own wording, while a plain-text
// body, as with the 502, is passed on. A 408 counts as a network error, like a timeout on the
// client's side.
it.each([
  [{ status: 403 }, 'forbidden', 403, 'Access forbidden.'],
  [{ status: 404 }, 'not_found', 404, 'Requested resource not found.'],
  [{ status: 408 }, 'network_error', 408, 'Request timed out.'],
  [{ status: 502, body: 'No upstream' }, 'internal_server_error', 502, 'No upstream'],
  [{ drop: true }, 'network_error', 1005, 'Network error.'],
])('recognises the failure %j', async (fault, error_code, status_code, detail) => {
  server.fail({ path: '/v2/config/', ...fault })
  expect(await setting.client.sessions.getConfig()).toEqual({
    ok: false,
    error_code,
    status_code,
    message: `Failed to fetch configurations, ${detail}`,
  })
})

/**
 * Has a height but no image, so 9cm must not show up in any result below.
 */
const print = (clinicId: string, type = 'PRINT') => ({ type, clinicId, header_height: '9cm' })

// The wanted clinic wins if it has a PRINT template. In the second case its only template is of
// type EMAIL, so the default clinic `home` is used; in the third neither has one and the id is
// null.
it.each([
  ['the wanted clinic', [print('home'), print('wanted')], 'wanted'],
  ['the default clinic', [print('wanted', 'EMAIL'), print('home')], 'home'],
  ['no clinic', [print('other')], null],
])('uses the letterhead of %s, and ignores a height without an image', async (_, templates_v2, clinic_id) => {
  const body = { profile: { professional: { templates_v2, default_clinic: 'home' } } }
  // With status 200 the same mechanism serves a prepared answer instead of an error.
  server.fail({ path: '/doctorprofile/', status: 200, body })
  const { data } = await setting.client.sessions.getDoctorHeaderFooter({
    doctor_oid: 'd',
    clinic_id: 'wanted',
  })
  // Image and height go together: without an image of its own, the letterhead gets the default
  // image and its 3cm, even where a clinic was found.
  expect(data).toMatchObject({ clinic_id, header_img: settings.print.headerImage, header_height: '3cm' })
})

// Both cases count as success with `data: null`; only the message separates an unknown doctor from
// an answer that has no clinic list.
it('says why a doctor has no clinics', async () => {
  const read = () => setting.client.sessions.getDoctorClinics({ doctor_id: 'unknown' })
  expect(await read()).toEqual({
    ok: true,
    data: null,
    status_code: 200,
    message: 'No clinics found for this doctor',
  })
  server.fail({ path: '/business/entities', status: 200, body: { data: {} } })
  expect(await read()).toEqual({ ok: true, data: null, status_code: 200, message: 'No clinics found' })
})
