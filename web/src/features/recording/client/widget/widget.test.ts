/*
 * Drives the widget as a user would, by pressing its buttons, and checks the visible text and the
 * order of the callbacks. A fake client stands in for the service: starting and ending a recording
 * change `recordsFor`, from which the fake `quorvelClient` answers whether something is being
 * recorded. Each test gets a new widget, client and event list, and runs on fake timers. The last
 * two tests check the note parser and the state machine without the widget.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ScribeError } from '../../sdk'
import { WidgetManager, type WidgetClient } from './manager'
import { parseSessionData } from './session-notes'
import { WidgetStateMachine } from './state-machine'

const status = {
  session_id: 'a',
  status: 'completed',
  created_at: '',
  audio_files_received: 1,
  audio_files: ['1.mp3'],
}
const response = { ok: true, status_code: 200 }

let root: ShadowRoot
let recordsFor: string | null
let client: { [Name in keyof Omit<WidgetClient, 'quorvelClient'>]: ReturnType<typeof vi.fn> }
let events: [string, unknown][]
let widget: WidgetManager

/**
 * Empty when no part of the widget is visible, which is how the tests recognise a closed widget.
 */
const text = () => root.querySelector('.widget:not([hidden])')?.textContent ?? ''
/**
 * An `aria-label` takes precedence over the button's text. A label that matches no button throws,
 * so the test fails at the press.
 */
const press = (label: string) =>
  Array.from(root.querySelectorAll('button'))
    .find((button) => (button.getAttribute('aria-label') ?? button.textContent) === label)!
    .click()
const start = (txn_id = 'a') => widget.startForPatient({ txn_id, patient_details: { username: 'R', age: 4 } })

beforeEach(() => {
  vi.useFakeTimers()
  // The widget's shadow root is closed, so capture it as it is attached.
  const attach = vi.spyOn(Element.prototype, 'attachShadow')
  recordsFor = null
  client = {
    startRecordingV2: vi.fn(async ({ sessionId }: { sessionId: string }) => {
      recordsFor = sessionId
      return { ...response, txn_id: sessionId }
    }),
    pauseRecording: vi.fn(() => response),
    resumeRecording: vi.fn(() => response),
    endRecording: vi.fn(async () => {
      recordsFor = null
      return response
    }),
    getSessionStatus: vi.fn(async () => ({ success: true, data: { ...status, transcript: 'Hello <b>' } })),
  }
  // Both functions read `recordsFor` at each call, so the widget sees a start or an end as soon as
  // the mocks have recorded it.
  const quorvelClient = {
    isRecording: () => recordsFor !== null,
    getCurrentSession: () => recordsFor && { session_id: recordsFor },
  }
  events = []
  // Answers to any callback name with a recorder. All callbacks share one list, so the tests can
  // check their order as well as their arguments.
  const callbacks = new Proxy(
    {},
    { get: (_, name: string) => (event: unknown) => events.push([name, event]) },
  )
  widget = new WidgetManager({ ...client, quorvelClient } as unknown as WidgetClient, {
    enabled: true,
    callbacks,
    sessionDefaults: {
      output_format_template: [{ template_id: 't' }],
      mode: 'm',
      input_language: ['hi'],
      model_type: 'pro',
    },
  })
  // Can only be read after the constructor has attached the root; the spy's first result is this
  // widget's.
  root = attach.mock.results[0]!.value as ShadowRoot
})
afterEach(() => {
  widget.destroy()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

it('records for a patient, excludes pauses from the timer, and shows the result', async () => {
  await start()
  // The widget's session defaults and patient are translated for the client: `username` becomes
  // `name`, and the number 4 becomes the string '4'.
  expect(client.startRecordingV2).toHaveBeenCalledWith({
    templates: ['t'],
    sessionMode: 'm',
    languageHint: ['hi'],
    model: 'pro',
    sessionId: 'a',
    patientDetails: { name: 'R', age: '4' },
  })
  vi.advanceTimersByTime(10_000)
  expect(text()).toContain('0:10')
  // The clock stands at 10 seconds here. The next 50 pass during the pause, so stopping must still
  // report a duration of 10, not 60.
  press('Pause recording')
  vi.advanceTimersByTime(50_000)
  press('Stop recording')
  expect(text()).toContain('Processing notes...')
  // With fake timers, `waitFor` advances them itself between its checks, so timers that the widget
  // waits for can fire.
  await vi.waitFor(() => expect(text()).toContain('Notes ready'))
  // Finding the tag in `textContent` proves that the transcript was inserted as text; parsed as
  // HTML, it would have vanished from it.
  expect(text()).toContain('Hello <b>')
  expect(root.querySelector('[role=tab]')).toBeNull()
  press('Close')
  expect(text()).toBe('')
  expect(events).toEqual([
    ['onRecordingStart', { txn_id: 'a' }],
    ['onRecordingPause', { txn_id: 'a', duration: 10 }],
    ['onRecordingStop', { txn_id: 'a', duration: 10 }],
    ['onProcessingStart', { txn_id: 'a' }],
    ['onProcessingComplete', { txn_id: 'a', sessionData: expect.objectContaining(status) as unknown }],
    ['onWidgetClose', { txn_id: 'a' }],
  ])
})

it('starts one recording at a time', async () => {
  // Both calls are made before the first has finished. The second is refused at once, so its error
  // comes before the start of 'a'.
  await Promise.all([start('a'), start('b')])
  // By now 'a' is recording rather than starting, so this refusal is a different one and names the
  // running session.
  await start('c')
  expect(events).toEqual([
    ['onError', expect.objectContaining({ error_code: 'session_starting' })],
    ['onRecordingStart', { txn_id: 'a' }],
    ['onError', expect.objectContaining({ message: expect.stringContaining('(txn_id: a)') as string })],
  ])
})

// The table is built before `beforeEach` has created `client`, so each row passes a function that
// looks the mock up when its test runs.
it.each([
  [
    'files that were not uploaded',
    () => client.endRecording,
    { error_code: 'audio_upload_failed', message: 'M' },
  ],
  [
    'a status that can’t be read',
    () => client.getSessionStatus,
    { success: false, error: new ScribeError('M', 'polling_timeout') },
  ],
  [
    'a session whose processing failed',
    () => client.getSessionStatus,
    { success: true, data: { ...status, status: 'failed', error: { code: 'x', message: 'M' } } },
  ],
])('shows an error after %s', async (_, call, result) => {
  // Replaces one answer only. Later calls get the default again, so the failure does not carry
  // over to the next recording.
  call().mockResolvedValueOnce(result)
  await start()
  press('Stop recording')
  await vi.waitFor(() => expect(root.querySelector('[role=alert]')?.textContent).toBe('M'))
  press('Retry')
  expect(text()).toBe('')
  await start('b')
  expect(events.at(-1)).toEqual(['onRecordingStart', { txn_id: 'b' }])
})

// The failed resume leaves `recordsFor` set: the recording still exists, and showing the error
// must not end it. Closing is the last chance to do so.
it('on close, ends a recording that it could not resume', async () => {
  await start()
  press('Pause recording')
  client.resumeRecording.mockReturnValueOnce({
    ok: false,
    status_code: 1005,
    error_code: 'internal_server_error',
  })
  press('Resume recording')
  expect(text()).toContain('Something went wrong')
  expect(client.endRecording).not.toHaveBeenCalled()
  press('Close')
  expect(client.endRecording).toHaveBeenCalledOnce()
})

it('shows the first usable note', async () => {
  const templates = [
    { a: { data: 'Failed', status: 'failure', document_type: 'custom' } },
    { b: { data: 'Other', status: 'success', document_type: 'transcript' } },
    { c: { data: '- Rest', status: 'success', document_type: 'notes' } },
  ]
  // The first template failed and the second is a transcript, so the third supplies the note. The
  // skipped transcript template doesn't fill `transcript` either.
  const { transcript, notesHtml } = await parseSessionData({ ...status, templates })
  expect(transcript).toBeNull()
  expect(notesHtml).toMatch(/<li>Rest<.li>/)
  expect(notesHtml).not.toMatch(/Failed|Other/)
})

it('rejects an invalid state transition', () => {
  // A new machine starts as collapsed, from where it cannot jump to done.
  const states = new WidgetStateMachine()
  expect(() => states.transition('done')).toThrow(
    '[NalvoScribe Widget] Invalid state transition: collapsed → done',
  )
})
