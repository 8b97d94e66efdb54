/*
 * Tests the real store against the tab's session storage, with fake timers in place of the write
 * delay. Each test opens a page, changes state through actions, and then checks the live state or
 * what was stored. A reload is played by dispatching `pagehide` and opening a second page, which
 * restores itself from what the first one wrote. Storage is emptied before each test, so nothing
 * carries over from one test to the next.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { SessionDocument } from '.'

/**
 * Must equal the `name` given to `persist` in store.ts, or the tests would read and seed an entry
 * that the store doesn't use.
 */
const KEY = 'nalvoscribe-ai-store'

/** A fresh page: the module is loaded again and restores itself from the tab's session storage. */
async function openPage() {
  // Without this the second import would return the cached module with its old state, and nothing
  // would be restored.
  vi.resetModules()
  const store = await import('.')
  // `state` is a function because updates are immutable: an object kept from an earlier call would
  // not show later changes.
  return { ...store, state: () => store.useAppStore.getState() }
}

/**
 * An absent entry is parsed as the text "null", so the result is null instead of a parse error.
 */
const stored = () =>
  JSON.parse(sessionStorage.getItem(KEY) ?? 'null') as { state: object; version: number } | null

const note = (id: string, more: Partial<SessionDocument> = {}) =>
  ({ document_id: id, document_type: 'notes', content: null, ...more }) as SessionDocument

beforeEach(() => {
  // Also fakes `Date`, so the clock that the tests read moves only with the timers. It runs before
  // the store is loaded, so that timers the store sets are the fake ones.
  vi.useFakeTimers()
  sessionStorage.clear()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

describe('session records', () => {
  it('are created from the defaults by their first patch', async () => {
    const { state } = await openPage()
    state().setSessionV2Content('s1', { phase: 'recording' })
    expect(state().sessionV2ContentById.s1).toMatchObject({
      phase: 'recording',
      documents: [],
      ui: { selected_tab: 'context', loading: false },
    })
    // The function's result replaces the content, hence the spread. The duration starts at the
    // default 0, so it becomes 5 while the phase from the first patch remains.
    state().setSessionV2Content('s1', (content) => ({
      ...content,
      session_duration: content.session_duration + 5,
    }))
    expect(state().sessionV2ContentById.s1).toMatchObject({ phase: 'recording', session_duration: 5 })
  })

  it('keep each document in the list of its type, and find it in any of them', async () => {
    const { state } = await openPage()
    // An empty patch is enough to create the session, without which the documents below would be
    // ignored.
    state().setSessionV2Content('s1', {})
    for (const type of ['context', 'transcript', 'notes']) {
      state().addSessionV2Document('s1', note(type, { document_type: type }))
    }
    const before = state().sessionV2ContentById.s1!
    state().setSessionV2Document('s1', 'transcript', { content: 'hello' })
    const after = state().sessionV2ContentById.s1!
    expect(after.transcript).toMatchObject([{ document_id: 'transcript', content: 'hello' }])
    // Compares identity, not content: a list that wasn't touched must stay the same array, so that
    // components selecting it don't render again.
    expect(after.documents).toBe(before.documents)
    state().removeSessionV2Document('s1', 'notes')
    expect(state().sessionV2ContentById.s1).toMatchObject({
      documents: [],
      context: [{ document_id: 'context' }],
    })
  })

  it('notify nobody when an action changes nothing', async () => {
    const { state, useAppStore } = await openPage()
    state().setSessionV2Content('s1', { documents: [note('d1')] })
    state().setDocSaveStatus('s1', 'd1', 'synced')
    state().addCompletedQueueAppointment('a1')
    // Subscribed after the setup, so that only the calls below are counted. Each of them names
    // something unknown or repeats a value that is already there.
    const listener = vi.fn()
    useAppStore.subscribe(listener)
    state().setSessionV2Ui('unknown', { loading: true })
    state().addSessionV2Document('unknown', note('d1'))
    state().setDocSaveStatus('s1', 'd1', 'synced')
    state().setSessionV2Document('s1', 'unknown', { content: 'x' })
    state().setSessionV2Document('s1', 'd1', { content: null })
    state().addCompletedQueueAppointment('a1')
    state().decrementFullScreenLoaderCount()
    state().clearSessionV2Content('unknown')
    expect(listener).not.toHaveBeenCalled()
    // A real change, from "synced" to "typing", proves that the listener was connected all along.
    state().setDocSaveStatus('s1', 'd1', 'typing')
    expect(listener).toHaveBeenCalledOnce()
  })
})

it('clearStore resets the view state and keeps the sessions', async () => {
  const { state } = await openPage()
  state().setSessionV2Content('s1', { user_status: 'commit' })
  state().setWorkspaceID('w1')
  state().setRecordingSessionId('s1')
  state().setWarningInfo({ message: 'Careful', screen: 'recording' })
  state().setPatientByOid('p1', { oid: 'p1', username: 'Ravi', age: 46, biologicalSex: 'M' })
  state().clearStore()
  expect(state()).toMatchObject({
    workspaceID: 'w1',
    sessionV2ContentById: { s1: { user_status: 'commit' } },
    sessionV2Ongoing: { recording_session_id: '' },
    warningMessage: undefined,
    warningScreen: 'recording',
    patientsByOid: {},
  })
})

describe('a reload of the tab', () => {
  it('keeps a session that was being recorded, without its live state', async () => {
    const first = await openPage()
    first.state().setRecordingSessionId('s1')
    first.state().setSessionV2Content('s1', {
      phase: 'recording',
      created_at: '1700000000',
      session_duration: 42,
      uploaded_chunks: ['1.mp3'],
      documents: [note('d1')],
    })
    first.state().setSessionV2Ui('s1', { selected_tab: 'transcript', loading: true })
    first.state().setDocSaveStatus('s1', 'd1', 'typing')
    first.state().setQueueRecordingAppointmentId('a1')
    // The fake clock has not moved, so the test relies on this event to get the latest state
    // written before the next page opens.
    window.dispatchEvent(new Event('pagehide'))

    const { state, useAppStore } = await openPage()
    // Session storage is read synchronously, so the state is already restored when the import
    // returns.
    expect(useAppStore.persist.hasHydrated()).toBe(true)
    expect(state()).toMatchObject({
      sessionV2Ongoing: { recording_session_id: 's1' },
      queueRecordingAppointmentId: null,
      sessionV2ContentById: {
        s1: {
          phase: 'idle',
          session_duration: 0,
          uploaded_chunks: [],
          documents: [{ document_id: 'd1' }],
          ui: { selected_tab: 'transcript', loading: false, save_status_by_doc: {} },
        },
      },
    })
  })

  it('drops the length-limit prompt of a recording that is no longer running', async () => {
    const first = await openPage()
    const error = { code: 'chunk_limit_reached' as const, message: '' }
    first.state().setSessionV2Content('s1', { phase: 'error', error, user_status: 'recording_started' })
    window.dispatchEvent(new Event('pagehide'))
    const { state } = await openPage()
    expect(state().sessionV2ContentById.s1).toMatchObject({
      phase: 'idle',
      error: null,
      user_status: 'recording_started',
    })
  })

  it('drops a session that the server never created', async () => {
    const error = { code: 'create_session_failed' as const, message: 'No' }
    const first = await openPage()
    first.state().setSessionV2Content('lost', { phase: 'error', error })
    // Differs from "lost" only in `created_at`, which is empty until the server has the session.
    // That alone decides that this one is kept despite the same error.
    first.state().setSessionV2Content('created', { phase: 'error', error, created_at: '1700000000' })
    // Both references to the lost session must be emptied with it, or they would point at nothing
    // after the reload.
    first.state().setRecordingSessionId('lost')
    first.state().setNewSessionId('lost')
    window.dispatchEvent(new Event('pagehide'))

    const { state } = await openPage()
    expect(Object.keys(state().sessionV2ContentById)).toEqual(['created'])
    expect(state()).toMatchObject({ newSessionId: '', sessionV2Ongoing: { recording_session_id: '' } })
  })

  // Covers text that is not JSON, a null where the session map belongs, and JSON of the wrong
  // shape.
  it.each(['{broken', '{"state":{"sessionV2ContentById":null},"version":0}', '[]'])(
    'starts with the defaults when %s was stored',
    async (text) => {
      sessionStorage.setItem(KEY, text)
      const { state, useAppStore } = await openPage()
      expect(useAppStore.persist.hasHydrated()).toBe(true)
      expect(state().sessionV2ContentById).toEqual({})
    },
  )
})

describe('the stored state', () => {
  it('is written about once a second, and holds only what a reload needs', async () => {
    const { state, PERSISTED_STORE_KEYS } = await openPage()
    const write = vi.spyOn(sessionStorage, 'setItem')
    // Imitates a recording: 30 changes 64 ms apart take 1920 ms, and with the second added below
    // 2920 ms pass, so at most three writes fit. The last frame, 29, must still be stored.
    for (let frame = 0; frame < 30; frame++) {
      state().setSessionV2Content('s1', { session_duration: frame })
      vi.advanceTimersByTime(64)
    }
    vi.advanceTimersByTime(1000)
    expect(write.mock.calls.length).toBeLessThanOrEqual(3)
    expect(stored()).toMatchObject({
      version: 0,
      state: { sessionV2ContentById: { s1: { session_duration: 29 } } },
    })
    expect(Object.keys(stored()!.state)).toEqual([...PERSISTED_STORE_KEYS])
  })

  it('leaves out the texts that can be reloaded, unless their session is on screen or unsaved', async () => {
    const { state, markSessionOnScreen } = await openPage()
    for (const id of ['shown', 'unsaved', 'left'])
      state().setSessionV2Content(id, { documents: [note(id, { content: `Text of ${id}` })] })
    markSessionOnScreen('shown')
    // Calls the returned function at once, which takes the session off the screen again.
    markSessionOnScreen('left')()
    // A failed save counts as unsaved, so this text must be stored.
    state().setDocSaveStatus('unsaved', 'unsaved', 'error')
    vi.advanceTimersByTime(1000)
    expect(sessionStorage.getItem(KEY)?.match(/Text of \w+/g)).toEqual(['Text of shown', 'Text of unsaved'])
    // Only the stored copy loses the text; the state in memory keeps it.
    expect(state().sessionV2ContentById['left']?.documents[0]?.content).toBe('Text of left')
  })

  it('leaves out sessions that ended days ago, unless they are in use', async () => {
    const { state, markSessionOnScreen } = await openPage()
    const ended = { phase: 'output', user_status: 'commit' } as const
    const ago = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString()
    for (const id of ['old', 'shown', 'unsaved', 'unconfirmed', 'current'])
      state().setSessionV2Content(id, { ...ended, created_at: ago(72) })
    const publish = { emr_webhook: { status: 'unconfirmed' } }
    state().addSessionV2Document('unconfirmed', note('sent', { publish }))
    state().setSessionV2Content('recent', { ...ended, created_at: ago(2) })
    state().setSessionV2Content('unfinished', { phase: 'idle', created_at: ago(72) })
    markSessionOnScreen('shown')
    // No document with this id exists in the session: the unsaved status alone keeps it.
    state().setDocSaveStatus('unsaved', 'note', 'error')
    state().setNewSessionId('current')
    vi.advanceTimersByTime(1000)
    // Only "old" is missing. "unfinished" is just as old, but it never reached the ended state.
    // The order is that of insertion.
    const kept = ['shown', 'unsaved', 'unconfirmed', 'current', 'recent', 'unfinished']
    const { sessionV2ContentById } = stored()!.state as ReturnType<typeof state>
    expect(Object.keys(sessionV2ContentById)).toEqual(kept)
  })

  it('is not written again after a sign-out cleared it', async () => {
    const { state, stopPersistingStore } = await openPage()
    state().setSessionV2Content('s1', {
      patient_details: { oid: 'p', username: 'Asha', age: 4, biologicalSex: 'F' },
    })
    // Must come before the clearing, or a later write could put the patient's details back. The
    // change, the five seconds and the `pagehide` below each give such a write its chance.
    stopPersistingStore()
    sessionStorage.clear()
    state().setSessionV2Content('s1', { user_status: 'commit' })
    vi.advanceTimersByTime(5000)
    window.dispatchEvent(new Event('pagehide'))
    expect(stored()).toBeNull()
  })

  it('survives a full storage, and reports it once without content', async () => {
    const { state } = await openPage()
    // Imported after the page was opened, to get the same module instance as the freshly loaded
    // store; an earlier one would not see the report.
    const { telemetry } = await import('@/core/telemetry')
    const report = vi.spyOn(telemetry, 'error')
    vi.spyOn(sessionStorage, 'setItem').mockImplementation(() => {
      throw new DOMException('Full', 'QuotaExceededError')
    })
    // Each round leaves time for a write, so storing fails repeatedly, yet only one report may be
    // sent.
    for (const duration of [1, 2, 3]) {
      state().setSessionV2Content('s1', { session_duration: duration })
      vi.advanceTimersByTime(1000)
    }
    expect(state().sessionV2ContentById.s1?.session_duration).toBe(3)
    expect(report).toHaveBeenCalledOnce()
  })
})
