/*
 * Runs the real loader against the real store, with only the service's calls replaced. A test
 * seeds session s1 with `known`, sets the answer with `respondWith`, loads, and reads the result
 * back through `session`. Most cases are about merging: what the service says has to be combined
 * with what this computer already holds or changes during the request. The store outlives a test,
 * so s1 is cleared before each one. The last table covers which session counts as the latest.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { clearLocalUserData } from '@/core/request'
import { useAppStore, type SessionContent, type SessionPatient } from '@/core/store'
import {
  getLatestSessionId,
  loadSessionDetails,
  scribeService,
  setLastSavedAt,
  splitSessionDocuments,
} from '..'
import { later } from '../sdk.testing'
import { rememberCreated } from './session-loader'

const server = (document_id: string, document_type: string, more = {}) => ({
  document_id,
  document_type,
  ...more,
})

/**
 * An ended session whose values need converting: age arrives as text, mobile and quality as
 * numbers. The language xx has no known name, and the second template has no id.
 */
const details = {
  user_status: 'commit',
  status: 'processed',
  created_at: 1_700_000_000,
  patient_details: { oid: 'p1', name: 'Asha', age: '42', mobile: 98765 },
  audio_matrix: { quality: 0.8 },
  input_language: ['hi', 'xx'],
  request_templates: { visual: [{ template_id: 't1' }, {}] },
  documents: [
    server('c', 'context'),
    server('t', 'transcript', { lang: 'hi' }),
    server('a', 'notes', { template_id: 't1', document_name: 'SOAP', presigned_url: 'https://read' }),
    server('b', 'custom', { errors: [{ code: 'x' }] }),
    server('i', 'integration'),
  ],
}

/**
 * Derives `ok` from the status code, so 500 gives a failed response. Without data the key is
 * absent, not undefined.
 */
const respondWith = (data: object | undefined, status_code = 200) =>
  vi
    .spyOn(scribeService, 'getSessionDetails')
    .mockResolvedValue({ ok: status_code < 400, status_code, ...(data && { data }) } as never)
const session = () => useAppStore.getState().sessionV2ContentById.s1
const known = (content: Partial<SessionContent>) => useAppStore.getState().setSessionV2Content('s1', content)

beforeEach(() => {
  useAppStore.getState().clearSessionV2Content('s1')
  vi.restoreAllMocks()
})

// The service lists note a before b, and the result is b, a. The integration document ends up in
// none of the three lists.
it('sorts documents into context, transcripts and notes, the newest note first', () => {
  const lists = splitSessionDocuments(details.documents)
  const ids = Object.values(lists).map((list) => list.map((document) => document.document_id))
  expect(ids).toEqual([['c'], ['t'], ['b', 'a']])
  expect(lists.documents[0]).toMatchObject({
    errors: [{ code: 'x', message: '' }],
    warnings: [],
    content: null,
  })
})

describe('loadSessionDetails', () => {
  it('loads the whole session into the store', async () => {
    useAppStore.getState().setAppConfig({
      ...useAppStore.getState().appConfig,
      supported_languages: [{ id: 'hi', name: 'Hindi' }],
    })
    // Only a has a real time. The 0 for b must come out as no `last_saved_at` at all, which the
    // end of this test checks.
    setLastSavedAt('a', 1_700_000_500)
    setLastSavedAt('b', 0)
    respondWith(details)
    expect(await loadSessionDetails('s1')).toBe('processed')
    // The template's name SOAP comes from note a, which has the same template id t1; the entry
    // without an id is dropped. The language xx falls back to its id as its name.
    expect(session()).toMatchObject({
      phase: 'output',
      created_at: '1700000000',
      patient_details: { oid: 'p1', username: 'Asha', age: 42, mobile: '98765' },
      audio_matrix: { quality: '0.8' },
      session_config: {
        input_languages: [
          { id: 'hi', name: 'Hindi' },
          { id: 'xx', name: 'xx' },
        ],
        output_format_template: [{ id: 't1', name: 'SOAP' }],
      },
      documents: [
        { document_id: 'b' },
        { document_id: 'a', last_saved_at: 1_700_000_500, get_url: 'https://read' },
      ],
    })
    expect(session()?.documents[0]?.last_saved_at).toBeUndefined()
  })

  // With `user_status` commit and no document array, the response is rejected before anything is
  // written, so both seeded notes stay.
  it('takes a finished session without its documents for a failed read, and keeps the notes', async () => {
    known(splitSessionDocuments(details.documents))
    respondWith({ ...details, documents: null })
    expect(await loadSessionDetails('s1')).toBeNull()
    expect(session()?.documents).toHaveLength(2)
  })

  it('keeps local-only content and publishing state', async () => {
    const publish = { emr_webhook: { status: 'published' } }
    // Skips b, since the newest note comes first; `old` is a, which is again at index 1 after
    // loading.
    const [, old] = splitSessionDocuments(details.documents).documents
    known({ documents: [{ ...old!, content: 'Typed', publish, publish_document_type: 'p' }] })
    respondWith(details)
    await loadSessionDetails('s1')
    expect(session()?.documents[1]).toMatchObject({ content: 'Typed', publish, publish_document_type: 'p' })
  })

  // The response says commit, which alone would lead to output. Busy phases resist that, and so
  // does the chunk_limit_reached error, while upload_failed gives way because the service has the
  // recording as ended. A requested phase beats even a busy one.
  it.each([
    ['recording', null, undefined, 'recording'],
    ['paused', null, undefined, 'paused'],
    ['processing', null, undefined, 'processing'],
    ['error', 'chunk_limit_reached', undefined, 'error'],
    ['error', 'upload_failed', undefined, 'output'],
    ['processing', null, 'output', 'output'],
  ] as const)(
    'with the session %s (%s) and the requested phase %s, ends up %s',
    async (phase, code, asked, after) => {
      // The response has no `session_duration`, so the 9 survives only if the known content is
      // spread first.
      known({ phase, error: code && { code, message: '' }, session_duration: 9 })
      respondWith(details)
      await loadSessionDetails('s1', asked)
      expect(session()).toMatchObject({ phase: after, session_duration: 9 })
    },
  )

  // Same error as in the table above, but here the service has not seen the recording end, so the
  // error stays.
  it('goes on showing that the audio could not be sent', async () => {
    known({ phase: 'error', error: { code: 'upload_failed', message: '' } })
    respondWith({ ...details, user_status: 'recording_started' })
    await loadSessionDetails('s1')
    expect(session()?.phase).toBe('error')
  })

  it('keeps local changes made while the request was in flight', async () => {
    const lists = splitSessionDocuments(details.documents)
    const [context] = lists.context
    known({ ...lists, context: [] })
    const { promise, settle } = later<object>()
    vi.spyOn(scribeService, 'getSessionDetails').mockReturnValue(promise as never)
    // Not awaited: the loader takes its snapshot of the session synchronously, before the request.
    // Everything changed below therefore counts as later than the snapshot and must win over the
    // response.
    const loading = loadSessionDetails('s1')
    const store = useAppStore.getState()
    store.addSessionV2Document('s1', { ...context!, document_id: 'own' })
    store.removeSessionV2Document('s1', 'a')
    store.setSessionV2Document('s1', 'b', { publish: { emr_webhook: { status: 'unpublished' } } })
    store.setSessionV2Content('s1', { patient_details: { oid: 'p2', username: 'Ravi' } as SessionPatient })
    // The response claims success for each note, but b's state was changed after the snapshot, so
    // the local unpublished stays.
    const olderPublish = { emr_webhook: { status: 'success' } }
    const documents = details.documents.slice(1).map((document) => ({ ...document, publish: olderPublish }))
    settle({ ok: true, status_code: 200, data: { ...details, documents } })
    await loading
    // Note a stays removed although the response lists it. `user_status` was not touched locally,
    // so it comes from the response.
    expect(session()).toMatchObject({
      context: [{ document_id: 'own' }],
      documents: [{ document_id: 'b', publish: { emr_webhook: { status: 'unpublished' } } }],
      patient_details: { username: 'Ravi' },
      user_status: 'commit',
    })
  })

  it('changes nothing when the request fails', async () => {
    known({ phase: 'output', user_status: 'commit' })
    const before = session()
    respondWith(undefined, 500)
    expect(await loadSessionDetails('s1')).toBeNull()
    // Compares identity, not content: a failed read must not write to the store at all.
    expect(session()).toBe(before)
  })
})

it.each([
  [{ ok: true, status_code: 200, data: [{ txn_id: 'new' }, { txn_id: 'old' }] }, 'new'],
  [{ ok: true, status_code: 200, data: [{ txn_id: 'own', user_status: 'init' }] }, 'own'],
  [{ ok: true, status_code: 200, data: [{ txn_id: 'of another computer', user_status: 'init' }] }, null],
  [{ ok: true, status_code: 200, data: [] }, null],
  [{ ok: false, status_code: 500 }, null],
])('finds the latest session in %j', async (response, id) => {
  rememberCreated('own')
  // Clears local data after the id is stored. The key is registered with `keepAfterSignOut`; if it
  // were lost here, the unfinished session "own" would be taken for another computer's and give
  // null.
  await clearLocalUserData()
  vi.spyOn(scribeService, 'getSessionHistory').mockResolvedValue(response)
  expect(await getLatestSessionId()).toBe(id)
})
