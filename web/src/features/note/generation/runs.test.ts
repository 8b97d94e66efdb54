/*
 * Drives note generation end to end, from starting a run through its event stream to the saved
 * text and the note in the store. `agent` takes the place of fetch and answers with a stream,
 * `storage` is the transport that receives the saved texts, and the methods of `scribeService` are
 * spied on. A typical test prepares these answers, calls `run`, which waits until the snapshot is
 * no longer active, and then checks the phase, the requests and the saves. The registry, the store
 * and localStorage are shared between tests, so the hooks reset them.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { setHostConfig } from '@/core/hosts'
import { handleAuthDead, refreshUserToken, setTransport } from '@/core/request'
import { sessionOf, useAppStore } from '@/core/store'
import {
  contextLinkChanges,
  discardSessionById,
  scribeService,
  sessionDiscarded,
  splitSessionDocuments,
} from '@/features/recording/engine'
import {
  cancelAgentRun,
  cancelSessionRuns,
  decodeMarkdown,
  discardUnsavedNotes,
  documentBackendVerified,
  documentSaveQueue,
  getAgentRunSnapshot,
  isRunActive,
  retryFailedRuns,
  startAgentRun,
  startSessionRuns,
  subscribeAgentRun,
  type AgentRunSnapshot,
} from '..'
import { hasFailedSave } from '../documents'
import { aguiRunRegistry } from './run-registry'

// Pauses made through this helper end at once, so no test sits through them. The module's other
// exports stay real.
vi.mock('@common/sleep.ts', async (load) => ({ ...(await load<object>()), sleep: async () => {} }))
// Replaces just the three functions that deal with a refused request; `setTransport` has to stay
// real, since the tests install their storage with it.
vi.mock('@/core/request', async (load) => ({
  ...(await load<object>()),
  refreshUserToken: vi.fn(),
  handleAuthDead: vi.fn(),
  handleForbidden: vi.fn(),
}))

/**
 * Each of these Devanagari characters takes three bytes in UTF-8, so the five-byte chunks of
 * `stream` cut through the text.
 */
const section = {
  key: 'plan',
  display_name: 'Plan',
  kind: 'NARRATIVE',
  order: 0,
  payload: { markdown: 'आराम' },
}
/**
 * A note that is written but not finished: tests append `FINISHED` or leave it out to imitate a
 * broken run. The id in the snapshot is what the run compares with the requested document.
 */
const written = (document_id: string) => [
  { type: 'RUN_STARTED' },
  { type: 'STATE_SNAPSHOT', snapshot: { document_id } },
  { type: 'STATE_DELTA', delta: [{ op: 'add', path: '/sections/-', value: section }] },
]
const FINISHED = { type: 'RUN_FINISHED' }

/** Arrives in chunks that split lines and multi-byte characters. */
function stream(events: object[], { lineEnd = '\n', breaks = false, stalls = false } = {}): Response {
  // A comment line and a block of broken JSON come first; the reader has to skip both without
  // ending the run.
  const blocks = [': alive', 'data: {half', ...events.map((event) => `data: ${JSON.stringify(event)}`)]
  // Normally the last event has no blank line after it, so the reader must still deliver what is
  // left when the stream closes. A stream that breaks or stalls gets the blank line, or its last
  // event would never be delivered.
  const bytes = new TextEncoder().encode(blocks.join(lineEnd + lineEnd) + (breaks || stalls ? '\n\n' : ''))
  let sent = 0
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      // The first argument is evaluated before `sent` grows, so the chunks are bytes 0 to 4, then
      // 5 to 9, and so on. After the last one the stream fails, hangs on a promise that never
      // settles, or closes.
      if (sent < bytes.length) controller.enqueue(bytes.slice(sent, (sent += 5)))
      else if (breaks) controller.error(new TypeError('network error'))
      else if (stalls) return new Promise(() => {})
      else controller.close()
    },
  })
  // Has just the fields that are read from a successful response.
  return { ok: true, status: 200, body } as Response
}

const agent = vi.fn<(url: string, init: RequestInit) => Promise<Response>>()
const storage = vi.fn(async (_url: string, _init?: RequestInit) => new Response())
/**
 * Lists every attempt in order, so a save that failed and was repeated appears twice.
 */
const savedTexts = () => storage.mock.calls.map(([, init]) => decodeMarkdown(init!.body as string))
/**
 * Keeps the encoded template id and the query, such as `t%2F1?document_id=d1`.
 */
const requested = () => agent.mock.calls.map(([url]) => url.split('/runs/')[1])
const note = () => sessionOf('s1')!.documents[0]!
const saveStatus = (key: string) => sessionOf('s1')!.ui.save_status_by_doc[key]

/**
 * Replaces all documents of the session. The slash in the template id shows whether it is encoded
 * in the address.
 */
function setNotes(...notes: [id: string, status: string][]): void {
  const documents = notes.map(([document_id, status]) => ({
    document_id,
    status,
    document_type: 'custom',
    template_id: 't/1',
  }))
  useAppStore.getState().setSessionV2Content('s1', splitSessionDocuments(documents))
}

const start = (streamKey = 'auto:d1') =>
  startAgentRun({ sessionId: 's1', templateId: 't/1', documentId: 'd1', streamKey })

/** Waits for the end of the run as a view would. */
const ended = (streamKey = 'auto:d1') =>
  new Promise<AgentRunSnapshot>((resolve) => {
    // Resolves on the first event that finds the run inactive. A cancelled run counts too, since
    // its key then reads as idle.
    const stop = subscribeAgentRun(streamKey, () => {
      if (isRunActive(getAgentRunSnapshot(streamKey))) return
      stop()
      resolve(getAgentRunSnapshot(streamKey))
    })
  })

function run(streamKey = 'auto:d1'): Promise<AgentRunSnapshot> {
  // Subscribes before the start: a run that is refused its lease emits its one event inside
  // `startAgentRun`, and a later subscriber would wait in vain.
  const outcome = ended(streamKey)
  start(streamKey)
  return outcome
}

beforeEach(() => {
  // `true` replaces the whole state instead of merging, so nothing that an earlier test added
  // remains. The notes must be set after this.
  useAppStore.setState(useAppStore.getInitialState(), true)
  setNotes(['d1', 'in-progress'])
  vi.stubGlobal('fetch', agent)
  // Builds a new response per call, because a body can be read only once. A test that uses
  // `mockResolvedValue` with a single stream can therefore serve one request.
  agent.mockImplementation(async () => stream([...written('d1'), FINISHED]))
  setTransport({ request: storage })
  vi.spyOn(scribeService, 'updateDocument').mockResolvedValue({
    ok: true,
    status_code: 200,
    data: { presigned_url: 'put' },
  })
  // By default the service has no text for the note, so the run's own text gets saved.
  vi.spyOn(scribeService, 'getDocument').mockResolvedValue({ ok: true, status_code: 200, data: {} })
})
afterEach(() => {
  // Deleting the current key while walking a Map is allowed. The cancel also aborts runs whose
  // fake request never settles.
  for (const streamKey of aguiRunRegistry.keys()) cancelAgentRun(streamKey)
  localStorage.clear()
  vi.resetAllMocks()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

it.each(['\n', '\r\n'])('generates and saves a note, with lines that end in %j', async (lineEnd) => {
  setHostConfig({ auth_token: 'token' })
  // The error after the finish must not count: the run is over once `RUN_FINISHED` has arrived.
  agent.mockResolvedValue(stream([...written('d1'), FINISHED, { type: 'RUN_ERROR' }], { lineEnd }))
  const { phase, runId } = await run()
  expect(phase).toBe('finished')
  expect(requested()).toEqual(['t%2F1?document_id=d1'])
  const { headers, body } = agent.mock.lastCall![1]
  expect(headers).toMatchObject({ Authorization: 'Bearer token', 'x-protocol': 'ag-ui' })
  expect(JSON.parse(body as string)).toMatchObject({ thread_id: 's1', run_id: runId })
  expect(savedTexts()).toEqual(['### Plan\nआराम'])
  expect(vi.mocked(scribeService.updateDocument).mock.calls[0]![0]).toMatchObject({
    document_id: 'd1',
    tiptap_json: { type: 'doc', content: [{ type: 'sectionBlock' }] },
  })
  expect(note()).toMatchObject({ status: 'success', content: '### Plan\nआराम' })
  expect(saveStatus('auto:d1')).toBe('synced')
  // Nothing left in storage means that the lease was given back.
  expect(localStorage).toHaveLength(0)
})

it('starts once the text and the links of the context are saved', async () => {
  const context = { document_id: 'c1', document_type: 'context', status: 'success' }
  // The session now holds the context alone; the run for `d1` needs no document in the store to
  // start.
  useAppStore.getState().setSessionV2Content('s1', splitSessionDocuments([context]))
  const link = vi.fn()
  contextLinkChanges.add(new Promise((resolve) => setTimeout(resolve, 50)).then(link))
  onTestFinished(() => contextLinkChanges.clear())
  // `save` gets its real value when storage is first called, and the upload stays open until the
  // test calls it.
  let save = () => {}
  storage.mockImplementationOnce(() => new Promise((resolve) => (save = () => resolve(new Response()))))
  void documentSaveQueue({ sessionId: 's1', documentId: 'c1', json: { type: 'doc' }, markdown: 'Allergy' })
  const generated = run()
  // Once the upload is under way but unanswered, the agent must not have been asked yet.
  await vi.waitFor(() => expect(storage).toHaveBeenCalled())
  expect(agent).not.toHaveBeenCalled()
  save()
  expect((await generated).phase).toBe('finished')
  expect(link).toHaveBeenCalledBefore(agent)
})

it('saves the context again before it starts if that failed during an outage', async () => {
  const context = { document_id: 'c1', document_type: 'context', status: 'success' }
  useAppStore.getState().setSessionV2Content('s1', splitSessionDocuments([context]))
  storage.mockResolvedValueOnce(new Response(null, { status: 400 }))
  await documentSaveQueue({ sessionId: 's1', documentId: 'c1', json: { type: 'doc' }, markdown: 'Allergy' })
  agent.mockImplementation(async () => {
    // Checked inside the fake agent, so both uploads must precede the request. If the expectation
    // fails, it rejects the request and the run can't end as `finished`.
    expect(savedTexts()).toEqual(['Allergy', 'Allergy'])
    return stream([...written('d1'), FINISHED])
  })
  expect((await run()).phase).toBe('finished')
})

// The order is deliberately awkward: text comes before its message starts, and the tool call ends
// after its result. Neither may reset what has already arrived.
it('follows the agent’s messages and tool calls', async () => {
  agent.mockResolvedValue(
    stream([
      { type: 'MESSAGES_SNAPSHOT', messages: [{ id: 1, role: 'user', content: 'Write' }] },
      { type: 'TEXT_MESSAGE_CONTENT', message_id: 'm', delta: 'On ' },
      { type: 'TEXT_MESSAGE_START', message_id: 'm' },
      { type: 'TEXT_MESSAGE_CONTENT', message_id: 'm', delta: 'it' },
      { type: 'TEXT_MESSAGE_END', message_id: 'm' },
      { type: 'TOOL_CALL_START', tool_call_id: 'c', tool_call_name: 'search' },
      { type: 'TOOL_CALL_RESULT', tool_call_id: 'c', content: 'found' },
      { type: 'TOOL_CALL_END', tool_call_id: 'c' },
      FINISHED,
    ]),
  )
  expect(await run()).toMatchObject({
    messages: [
      { id: '1', role: 'user', content: 'Write', done: true },
      { id: 'm', role: 'assistant', content: 'On it', done: true },
    ],
    toolCalls: [{ name: 'search', result: 'found', status: 'completed' }],
  })
  // The stream brings no section, so nothing is saved, yet the note still counts as generated.
  expect(note().status).toBe('success')
  expect(savedTexts()).toEqual([])
})

it.each([
  ['the agent fails', () => stream([...written('d1'), { type: 'RUN_ERROR' }]), 'Stream error'],
  [
    'the stream just ends',
    () => stream(written('d1')),
    'Connection lost before the note finished generating.',
  ],
  ['the connection breaks', () => stream(written('d1'), { breaks: true }), 'network error'],
  [
    'the service refuses',
    () => new Response('Why', { status: 500, statusText: 'Broken' }),
    'AG-UI run failed: 500 Broken Why',
  ],
  [
    'it is another note',
    () => stream([...written('d2'), FINISHED]),
    'Generated document did not match the requested document.',
  ],
])('saves nothing when %s', async (_name, respond, error) => {
  // A 500 is tried again, up to three times for a known document, so each attempt needs a response
  // whose body is still unread.
  agent.mockImplementation(async () => respond())
  expect(await run()).toMatchObject({ phase: 'error', error })
  expect(savedTexts()).toEqual([])
  // The note stays pending, so a later start can generate it.
  expect(note().status).toBe('in-progress')
  expect(localStorage).toHaveLength(0)
})

it('asks for a note again after a passing failure, but not for a new one, which might come twice', async () => {
  // Queues one 503; the next request gets the good stream from `beforeEach`. The run for `d1`
  // reaches it on its second attempt, while the run without a document has a single attempt and
  // ends with the 503.
  const fail = () => agent.mockResolvedValueOnce(new Response('', { status: 503 }))
  fail()
  expect((await run()).phase).toBe('finished')
  fail()
  startAgentRun({ sessionId: 's1', templateId: 't/1', streamKey: 'new' })
  expect((await ended('new')).phase).toBe('error')
})

// The three cases are a stream that closes early, one that fails and one that falls silent.
it.each([{}, { breaks: true }, { stalls: true }])(
  'prefers the service’s note to a partial stream, %j',
  async (how) => {
    // The silence limit is 180 seconds, which the fake clock passes at once.
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    agent.mockResolvedValue(stream(written('d1'), how))
    // The first lookup finds no text and later ones do, as if the service had completed the note
    // in the meantime.
    vi.mocked(scribeService.getDocument)
      .mockResolvedValueOnce({ ok: true, status_code: 200, data: {} })
      .mockResolvedValue({
        ok: true,
        status_code: 200,
        data: { tiptap_json: { type: 'doc', content: [{ type: 'paragraph' }] } },
      })
    const outcome = run()
    // 120 seconds are below the limit of 180, so a stalled run must still be active, while the
    // other two are already over.
    await vi.advanceTimersByTimeAsync(120_000)
    // The service may go on after a pause
    expect(isRunActive(getAgentRunSnapshot('auto:d1'))).toBe('stalls' in how)
    // Now 240 seconds have passed, so the stalled run has reached its limit as well.
    await vi.advanceTimersByTimeAsync(120_000)
    expect(await outcome).toMatchObject({ phase: 'finished', error: null })
    // The note is shown from the service's copy, so the partial text must not be uploaded over it.
    expect([documentBackendVerified('d1'), note().status, savedTexts()]).toEqual([true, 'success', []])
  },
)

it('keeps what another computer has generated meanwhile, and the doctor has corrected there', async () => {
  agent.mockResolvedValue(stream([...written('d1'), FINISHED]))
  const tiptap_json = { type: 'doc', content: [{ type: 'paragraph' }] }
  // Here every lookup finds text, even though the stream itself ends properly. The service's text
  // wins and nothing is uploaded.
  vi.spyOn(scribeService, 'getDocument').mockResolvedValue({
    ok: true,
    status_code: 200,
    data: { tiptap_json },
  })
  expect((await run()).phase).toBe('finished')
  expect(documentBackendVerified('d1')).toBe(true)
  expect(savedTexts()).toEqual([])
})

it('does not take the old note for the new one when a regeneration breaks', async () => {
  agent.mockResolvedValue(stream(written('d1'), { breaks: true }))
  const tiptap_json = { type: 'doc', content: [{ type: 'paragraph' }] }
  vi.mocked(scribeService.getDocument).mockResolvedValue({
    ok: true,
    status_code: 200,
    data: { tiptap_json },
  })
  // The `regen:` key is what matters: the text that the service returns may be the note from
  // before, so it doesn't prove that this run succeeded.
  expect((await run('regen:d1:1')).phase).toBe('error')
})

// Each row gives the agent's answers in order, what the token refresh returns, the final phase and
// the number of sign-outs. A 401 is repeated after a successful refresh, and a second 401 signs
// out. A 403 is final but leaves the user signed in.
it.each([
  [[401], true, 'finished', 0],
  [[401, 401], true, 'error', 1],
  [[401], false, 'error', 1],
  [[403], true, 'error', 0],
])('after %j, with a refresh that returns %s, is %s', async (statuses, refreshed, phase, signOuts) => {
  vi.mocked(refreshUserToken).mockResolvedValue(refreshed)
  // Any request beyond the queued answers gets the good stream, so an unwanted repeat would show
  // up as `finished`.
  for (const status of statuses) agent.mockResolvedValueOnce(new Response('', { status }))
  expect((await run()).phase).toBe(phase)
  expect(handleAuthDead).toHaveBeenCalledTimes(signOuts)
})

it('ignores a cancelled run, and can run again at once', async () => {
  // This stream belongs to another note, so it would end in an error if the cancelled run were
  // still followed.
  agent.mockResolvedValueOnce(stream([...written('d2'), FINISHED]))
  start()
  cancelAgentRun('auto:d1')
  // With no save pending, the request goes out before `start` returns, so its signal can be
  // checked at once.
  expect(agent.mock.lastCall![1].signal!.aborted).toBe(true)
  expect(await run()).toMatchObject({ phase: 'finished', state: { document_id: 'd1' } })
  expect(savedTexts()).toHaveLength(1)
})

it.each([
  ['auto:d1', 170_000, 'error'],
  ['auto:d1', 180_000, 'finished'],
  ['auto:d1', -3_600_000, 'finished'], // the clock was set back meanwhile
  ['regen:d1:1', 0, 'finished'],
])('%s, %i ms after another window last renewed its lease, is %s', async (streamKey, ms, phase) => {
  // The lease is stored as its holder and the time of its last renewal. At 170 seconds it still
  // holds and at 180 it has expired. The negative value puts the time an hour ahead, which must
  // not block the note either, and a regeneration takes over even a fresh lease.
  localStorage.setItem('agui-run-lease:d1', `other:${Date.now() - ms}`)
  expect((await run(streamKey)).phase).toBe(phase)
  // A refused run sends no request at all.
  expect(agent).toHaveBeenCalledTimes(phase === 'error' ? 0 : 1)
})

it('releases the lease when the page unloads', () => {
  // The request never settles, so the run keeps its lease until the page event.
  agent.mockReturnValue(new Promise(() => {}))
  start()
  expect(localStorage).toHaveLength(1)
  window.dispatchEvent(new Event('pagehide'))
  expect(localStorage).toHaveLength(0)
})

it('generates each pending note of a session once, and retries failed ones on request', async () => {
  setNotes(['done', 'success'], ['failed', 'failure'], ['typed', 'in-progress'], ['d1', 'in-progress'])
  // This note is pending but already has text, so generating it would overwrite what was typed.
  useAppStore.getState().setSessionV2Document('s1', 'typed', { content: 'Rest' })
  agent.mockImplementation(async () => stream([{ type: 'RUN_ERROR' }]))
  startSessionRuns('s1')
  // The second call must add no request, since `d1` already has a run.
  startSessionRuns('s1')
  await ended()
  expect(requested()).toEqual(['t%2F1?document_id=d1'])
  // The failed run still occupies its key, so the retry has to remove it first. The note with
  // status `failure` joins in only now.
  retryFailedRuns('s1')
  expect(requested().slice(1)).toEqual(['t%2F1?document_id=d1', 't%2F1?document_id=failed'])
})

it('generates a note per template for a session that has none', async () => {
  setNotes()
  const { userLevelPreferences, setUserLevelPreferences } = useAppStore.getState()
  setUserLevelPreferences({ ...userLevelPreferences, output_format_template: [{ id: 'soap', name: 'SOAP' }] })
  startSessionRuns('s1')
  // Without notes the runs are keyed by template and session. The request carries no document id,
  // so the service creates the note and names it in the stream.
  await ended('stream:soap:auto-s1')
  expect([requested(), savedTexts().length]).toEqual([['soap'], 1])
})

it('runs saves in order, also after a failure, and does not mark later typing as saved', async () => {
  let respond = (_response: Response) => {}
  // The first upload stays open until `respond` is called, and its repeat gets a 503 too, so the
  // first save fails after two attempts.
  storage
    .mockReturnValueOnce(new Promise((resolve) => (respond = resolve)))
    .mockResolvedValueOnce(new Response('', { status: 503 }))
  const of = { sessionId: 's1', documentId: 'd1' }
  const first = documentSaveQueue({ ...of, markdown: 'first', statusKey: 'first' })
  const second = documentSaveQueue({ ...of, markdown: 'second', preserveTyping: true })
  // Typing starts after the second save was queued; `preserveTyping` must keep that status when
  // the save succeeds.
  useAppStore.getState().setDocSaveStatus('s1', 'd1', 'typing')
  await vi.waitFor(() => expect(savedTexts()).toEqual(['first']))
  respond(new Response('', { status: 503 }))
  // A failed save resolves to false instead of rejecting, and the queue goes on with the next one.
  expect([await first, await second]).toEqual([false, true])
  expect(savedTexts()).toEqual(['first', 'first', 'second'])
  expect([saveStatus('first'), saveStatus('d1'), note().content]).toEqual(['idle', 'typing', 'second'])
})

it("cancels a discarded session's runs and gives up its failed saves, but no others", async () => {
  // The service never confirms the discard, so the runs and saves must be given up without waiting
  // for it.
  vi.spyOn(scribeService, 'cancelSession').mockReturnValue(new Promise(() => {}))
  agent.mockReturnValue(new Promise(() => {}))
  start()
  startAgentRun({ sessionId: 's2', templateId: 't/1', streamKey: 'other' })
  storage.mockResolvedValue(new Response('', { status: 503 }))
  for (const sessionId of ['s1', 's2'])
    await documentSaveQueue({ sessionId, documentId: `note of ${sessionId}`, markdown: '' })
  // The failed save of `s2` outlives the test's subject, so it is removed here to keep it out of
  // later tests.
  onTestFinished(() => discardUnsavedNotes('s2'))
  onTestFinished(sessionDiscarded.add(cancelSessionRuns))
  onTestFinished(sessionDiscarded.add(discardUnsavedNotes))
  discardSessionById('s1', () => {})
  // The signals are listed in the order the runs started: `s1` is aborted and `s2` goes on.
  expect(agent.mock.calls.map(([, { signal }]) => signal!.aborted)).toEqual([true, false])
  expect([hasFailedSave('note of s1'), hasFailedSave('note of s2')]).toEqual([false, true])
})
