/*
 * Tests the session history at two levels: the paging through its hook alone, and the search,
 * filters, live updates and deletion through the rendered sidebar. Requests for the history end in
 * one mock, which a test fills with serve and can refill midway to play a change on the service.
 * The store, the recording engine and the note feature are real modules here, with the SDK
 * replaced beneath them. Before each test, the connections, the SDK and the history mock are set
 * up anew.
 */
import { act, fireEvent, renderHook, screen, waitFor, within } from '@testing-library/react'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { connectStandIns, watchToasts } from '@/core/stand-ins.testing'
import { newSessionDocument, recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { documentSaveQueue, finishAllSaves, hasAgentRun, startAgentRun } from '@/features/note'
import { discardSessionById, pollUntilProcessed, startRecording } from '@/features/recording/engine'
import { later, standInSdk } from '@/features/recording/engine/sdk.testing'
import { setRecordingSession, showSidebar } from '../sidebar/sidebar.testing'
import { useSessionHistory } from './use-session-history'

/**
 * Succeeds unless a test queues another result for the next call.
 */
const deleteSession = vi.fn(async () => ({ ok: true, status_code: 200 }))
let sdk: ReturnType<typeof standInSdk>
vi.mock('@/features/recording/engine/sdk-provider', () => ({
  // Reads sdk when it is called, not when the mock is set up, so each test gets the one that
  // beforeEach has just made.
  getSDK: () => ({ ...sdk, sessions: { ...sdk.sessions, deleteSession } }),
}))
vi.mock('@/core/realtime', () => ({ onFirebaseAuthChange: () => () => {} }))

/**
 * Higher numbers are older, one minute apiece: s0 is the newest, and s60 was created an hour
 * before it.
 */
const entry = (number: number, processing_status = 'success') => ({
  txn_id: `s${number}`,
  created_at: 1_770_000_000 - number * 60,
  processing_status,
  patient_details: { name: `Patient ${number}` },
})
const entries = (count: number) => Array.from({ length: count }, (_, number) => entry(number))

/** Handles the history requests; returning `undefined` simulates a server error. */
const history = vi.fn<(offset: number, query: URLSearchParams) => object[] | undefined | Promise<object[]>>()
/**
 * Answers in slices of ten: of 25 entries, offset 20 gives the last five and offset 30 an empty
 * list. Calling it again changes what later requests get, but leaves the count of earlier calls
 * alone.
 */
const serve = (all: object[]) => history.mockImplementation((offset) => all.slice(offset, offset + 10))

beforeEach(async () => {
  await connectStandIns()
  sdk = standInSdk()
  // Also drops answers queued by an earlier test. Until a test calls serve, the mock returns
  // undefined, and the request fails with status 500.
  history.mockReset()
  // Taken after connectStandIns and before the stub below, so that requests other than those for
  // the history still reach the fetch that was in place.
  const standIns = fetch
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    if (!url.includes('/transaction/history')) return standIns(url, init)
    const query = new URL(url).searchParams
    const data = await history(Number(query.get('offset')), query)
    // An empty array is truthy and so gives 200. Only a missing list is an error.
    return Response.json({ data }, { status: data ? 200 : 500 })
  })
})

describe('paging', () => {
  async function loadHistory() {
    const { result } = renderHook(() => useSessionHistory())
    // Covers the first load and the later slices alike, as the hook reports them by separate
    // flags.
    const settled = () =>
      waitFor(() => expect(result.current.loading || result.current.loadingMore).toBe(false))
    // The comma runs the action inside act first, then returns the promise that waits for its
    // loading to end.
    const run = (action: () => void) => (act(action), settled())
    await settled()
    return { result, run }
  }

  it('moves past a slice of sessions that it already has', async () => {
    // The second slice repeats s0 to s9, so 21 served entries make 11 different sessions.
    serve([...entries(10), ...entries(10), entry(99)])
    const { result, run } = await loadHistory()
    await run(result.current.goToNextPage)
    await run(result.current.goToNextPage)
    expect(result.current.sessions).toHaveLength(11)
    expect(result.current.hasNextPage).toBe(false)
  })

  it('shows the pages that it has loaded before it asks for more', async () => {
    serve(entries(25))
    const { result, run } = await loadHistory()
    await run(result.current.goToNextPage)
    await run(result.current.goToPrevPage)
    expect(result.current.sessions).toHaveLength(10)
    await run(result.current.goToNextPage)
    // The total counts the 20 sessions loaded so far, not the 25 that the service has.
    expect(result.current.paginationInfo).toEqual({ startNum: 11, endNum: 20, totalNum: 20 })
    // One request for the first page and one for the second: going back and forth again needs no
    // third.
    expect(history).toHaveBeenCalledTimes(2)
  })

  it('continues after a slice that failed, and skips nothing after a deletion', async () => {
    serve(entries(25))
    const { result, run } = await loadHistory()
    // Fails just the next request. The ones after it get the served list again.
    history.mockReturnValueOnce(undefined)
    await run(result.current.goToNextPage)
    expect(result.current).toMatchObject({ error: 'Failed to fetch session history', hasNextPage: false })

    // Without s0, the service's list moves up by one: s10 now stands at offset 9. A request at the
    // old offset 10 would begin with s11 and miss it.
    serve(entries(25).slice(1))
    act(() => result.current.removeSession('s0'))
    await run(result.current.retry)
    // After the removal, s1 to s9 fill the positions 0 to 8. Position 8 is therefore s9, and the
    // retried slice has to continue with s10.
    expect(result.current.sessions.map(({ txn_id }) => txn_id).slice(8, 10)).toEqual(['s9', 's10'])
    expect(result.current.hasNextPage).toBe(true)
  })

  it('adds what another computer has recorded when the doctor returns, and keeps the loaded pages', async () => {
    serve(entries(25))
    const { result, run } = await loadHistory()
    await run(result.current.goToNextPage)
    serve([entry(99), ...entries(25)])
    // Makes the focus event appear to come a minute after the last load.
    const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
    // The doctor is on the way to a session, which the new one will move
    fireEvent.mouseMove(document.body)
    const movedAt = performance.now()
    window.dispatchEvent(new Event('focus'))
    // Restored straight after the event, so that only what runs during its dispatch sees the later
    // time and the waiting below uses the real clock.
    clock.mockRestore()
    const ids = () => result.current.sessions.map(({ txn_id }) => txn_id)
    // Still 20 sessions, as before: s99 and s0 to s18. The newcomer pushes s19 back to the next
    // page.
    await waitFor(() => expect(ids()).toEqual(['s99', ...entries(19).map(({ txn_id }) => txn_id)]))
    // The pointer moved just before, so the new session has to wait for it to rest.
    expect(performance.now() - movedAt).toBeGreaterThan(500)
    await run(result.current.goToNextPage)
    await run(result.current.goToNextPage)
    // All 26 are there once, so the shift by one has neither repeated nor skipped a session.
    expect(ids()).toEqual(['s99', ...entries(25).map(({ txn_id }) => txn_id)])
  })

  it('requests whole local days, and drops a slice superseded by a new range', async () => {
    serve(entries(10))
    const { result, run } = await loadHistory()
    const slice = later<object[]>()
    // The first answer stays open for the next page, and the second serves the new range. The
    // order matters, as the queued answers are used up in turn.
    history.mockReturnValueOnce(slice.promise).mockReturnValueOnce([entry(50)])
    act(result.current.goToNextPage)
    await run(() => result.current.setDateRange({ from: +new Date(2026, 2, 1), to: +new Date(2026, 2, 3) }))
    // The old slice arrives after the new range has loaded, so s20 would show up here if it were
    // still accepted.
    await act(async () => slice.settle([entry(20)]))

    expect(result.current.sessions.map(({ txn_id }) => txn_id)).toEqual(['s50'])
    // Months count from 0, so the range is 1 to 3 March. The last day is included, which is why
    // the request ends at its last millisecond.
    expect(Object.fromEntries(history.mock.lastCall![1])).toMatchObject({
      from_date: new Date(2026, 2, 1).toISOString(),
      to_date: new Date(2026, 2, 3, 23, 59, 59, 999).toISOString(),
    })
  })
})

it('skips what is no session, and lists a session whose date is unknown', async () => {
  serve([null as never, { ...entry(1), created_at: 'soon' }])
  showSidebar('past_sessions')
  await screen.findByText('Unknown date')
  await screen.findByText('Patient 1')
  // One item is the heading "Unknown date" and the other the session. The null entry adds none.
  expect(screen.getAllByRole('listitem')).toHaveLength(2)
})

it('does not mistake a failed request for an empty history', async () => {
  // Nothing is served yet, so the first request gets status 500.
  const { user } = showSidebar('past_sessions')
  await screen.findByText('Failed to fetch session history')
  expect(screen.queryByText('No past sessions')).toBeNull()
  serve([])
  await user.click(screen.getByRole('button', { name: 'Try again' }))
  await screen.findByText('No past sessions')
})

it('keeps loading until a status filter has a match', async () => {
  // The only session with another status is at index 35. It comes with the fourth slice, at offset
  // 30, so the list has to load on by itself past 35 completed ones.
  serve([...entries(35), entry(35, 'system_failure')])
  const { user } = showSidebar('past_sessions')
  await screen.findByText('Patient 0')
  await user.click(screen.getByRole('button', { name: 'Filter sessions by status' }))
  await user.click(screen.getByRole('checkbox', { name: /Completed/ }))
  await screen.findByText('Patient 35')
})

it('counts a visit as completed once its notes are there, though the list was loaded before', async () => {
  serve([entry(0, 'in-progress')])
  const { user } = showSidebar('past_sessions')
  await screen.findByText('Patient 0')
  // The list still holds "in-progress" from its load, while the store's copy has moved on to its
  // output. The row stays after the click on In Progress only if the store's phase counts.
  act(() => useAppStore.getState().setSessionV2Content('s0', { phase: 'output' }))
  await user.click(screen.getByRole('button', { name: 'Filter sessions by status' }))
  await user.click(screen.getByRole('checkbox', { name: /In Progress/ }))
  screen.getByText('Patient 0')
})

it('drops a discarded session, which the service lists until it is cancelled', async () => {
  serve(entries(2))
  const cancelled = later<object>()
  // Keeps the cancellation open, so that the service goes on listing s0 while the discard is under
  // way.
  sdk.cancelSession.mockReturnValueOnce(cancelled.promise)
  setRecordingSession('s0', { phase: 'recording' })
  showSidebar('past_sessions')
  await screen.findByText('Patient 1')
  // Counted before the discard, so that the wait below can tell that the list was requested again.
  // Without it, the row might be checked before the answer that still contains s0.
  const requests = history.mock.calls.length
  act(() => discardSessionById('s0', () => {}))
  await waitFor(() => expect(history.mock.calls.length).toBeGreaterThan(requests))
  await waitFor(() => expect(screen.queryByText('Patient 0')).toBeNull())
  // From here on, the service no longer lists s0, as after a completed cancellation.
  serve([entry(1)])
  await act(async () => cancelled.settle({ success: true }))
  await screen.findByText('Patient 1')
  expect(screen.queryByText('Patient 0')).toBeNull()
})

it('moves the listed sessions for a new one once the pointer rests', async () => {
  serve(entries(2))
  showSidebar('past_sessions')
  await screen.findByText('Patient 1')
  serve([entry(99), ...entries(2)])
  // The second one also moves the first among the past sessions
  for (const [number, arrival] of ['Current Session', 'Patient 99'].entries()) {
    // Each round moves to another place, x 100 and then 200, and so starts the pointer's rest
    // anew.
    fireEvent.mouseMove(document.body, { clientX: 100 * (number + 1) })
    const movedAt = performance.now()
    act(() => {
      // The list shows a current session only when the recording session and the new session have
      // the same id, so both are set together.
      setRecordingSession(`new${number}`, {})
      useAppStore.getState().setNewSessionId(`new${number}`)
    })
    await screen.findByText(arrival)
    // Measured from the pointer's move: a row that came at once would fail here.
    expect(performance.now() - movedAt).toBeGreaterThan(500)
  }
})

it('says that notes are ready only if there are some', async () => {
  serve([{ ...entry(0), patient_details: null }])
  useAppStore.getState().setSessionV2Content('s0', { phase: 'output' })
  showSidebar('past_sessions')
  await screen.findByText('+ Add patient')
  // Without the store's copy, the row has only the listed entry to go by, whose status is
  // "success".
  act(() => useAppStore.getState().clearSessionV2Content('s0'))
  await screen.findByText('Notes Ready')
})

it('shows and finds the current session under the name that its patient has now', async () => {
  serve([])
  const patient = { oid: 'p1', username: 'Mira', age: 0, biologicalSex: '' }
  setRecordingSession('s1', { patient_details: patient })
  useAppStore.getState().setNewSessionId('s1')
  // The session still carries the name Mira, while the patient's own record now says Meera. Both
  // the row and the search must use the record.
  useAppStore.getState().setPatientByOid('p1', { ...patient, username: 'Meera' })
  const { user } = showSidebar('past_sessions')
  await screen.findByText('Meera')
  const search = screen.getByRole('textbox', { name: 'Search sessions' })
  await user.type(search, 'MEE')
  screen.getByText('Meera')
  expect(screen.queryByText('No sessions found')).toBeNull()
  // Typed after what is already there, so the search is now "MEEna", which does not match.
  await user.type(search, 'na')
  await screen.findByText('No sessions found')
  expect(screen.queryByText('Meera')).toBeNull()
})

it("searches also the morning's sessions, and says how to find those that are older than it looks", async () => {
  // More sessions than a search goes through: below, Patient 299 is found and Patient 399 is not.
  serve(entries(400))
  const { user } = showSidebar('past_sessions')
  await screen.findByText('Patient 0')
  const search = screen.getByRole('textbox', { name: 'Search sessions' })
  // Matches inside the name and regardless of case: "ENT 35" is part of "Patient 35".
  await user.type(search, 'ENT 35')
  await screen.findByText('Patient 35')
  await user.clear(search)
  await user.type(search, 'ENT 399')
  await screen.findByText('No sessions found')
  // The hint depends on the history having more to load, not on whether the search found
  // something.
  screen.getByText(/choose its date range/)
  // The patient may have been here before that, too
  await user.clear(search)
  await user.type(search, 'ENT 299')
  await screen.findByText('Patient 299')
  screen.getByText(/choose its date range/)
})

it('searches sessions by the names that they show', async () => {
  serve(entries(5))
  const patient_details = { oid: '', username: 'Patient 33', age: 0, biologicalSex: '' }
  const { setSessionV2Content } = useAppStore.getState()
  // Another computer has corrected this one since
  setSessionV2Content('s0', { created_at: '1', patient_details })
  const { user } = showSidebar('past_sessions')
  await screen.findByText('Patient 0')
  // Set after the list has loaded, so here the store's name is the newer one. For s0, whose store
  // copy was there before, the listed name wins.
  act(() => setSessionV2Content('s1', { created_at: '1', patient_details }))
  await user.type(screen.getByRole('textbox', { name: 'Search sessions' }), 'ENT 3')
  // The two are Patient 3 and s1 as Patient 33. If s0 were searched by its outdated name, there
  // would be a third.
  await waitFor(() => expect(screen.getAllByText(/^Patient/)).toHaveLength(2))
  screen.getByText('Patient 33')
})

describe('deleting', () => {
  // Deletes s0 through its row's menu and the dialog, with its page open. It returns after the
  // click on Delete, so callers still have to wait for the outcome.
  async function deleteFirst() {
    serve(entries(2))
    const sidebar = showSidebar('past_sessions', '/session?id=s0')
    await sidebar.user.click(await screen.findByRole('button', { name: 'More for Patient 0' }))
    await sidebar.user.click(screen.getByRole('menuitem', { name: 'Delete session' }))
    const dialog = await screen.findByRole('alertdialog')
    // Whoever hit the wrong row sees whose session it is
    within(dialog).getByText(/^Patient 0, .+/)
    await sidebar.user.click(within(dialog).getByRole('button', { name: 'Delete' }))
    return sidebar
  }

  it('stops the recording of the session first', async () => {
    const patient_details = { oid: '', username: 'Patient 0', age: 0, biologicalSex: '' }
    setRecordingSession('s0', { phase: 'recording', patient_details })
    const { currentUrl } = await deleteFirst()
    // The deleted session was the open one, so its page gives way to a new session.
    await waitFor(() => expect(currentUrl()).toBe('/new-session'))
    // Deleting first would leave a recording running for a session that is gone.
    expect(sdk.cancelSession).toHaveBeenCalledBefore(deleteSession)
    expect([recordingSessionId(), sessionOf('s0')]).toEqual(['', undefined])
  })

  it('cancels the generation of its note', async () => {
    startAgentRun({ sessionId: 's0', templateId: 't1', streamKey: 'stream' })
    expect(hasAgentRun('stream')).toBe(true)
    await deleteFirst()
    await waitFor(() => expect(hasAgentRun('stream')).toBe(false))
  })

  it('gives up the failed save of its note', async () => {
    const patient_details = { oid: '', username: 'Patient 0', age: 0, biologicalSex: '' }
    const documents = [
      newSessionDocument({ document_id: 'n1', document_name: 'Note', document_type: 'notes' }),
    ]
    setRecordingSession('s0', { phase: 'output', patient_details, documents })
    // The failed save has to be there before the deletion, or the last check would prove nothing.
    expect(await documentSaveQueue({ sessionId: 's0', documentId: 'n1', markdown: 'Rest' })).toBe(false)
    await deleteFirst()
    await waitFor(() => expect(sessionOf('s0')).toBeUndefined())
    // True because the deletion has dropped the failed save. Otherwise it would still count as
    // unfinished.
    expect(await finishAllSaves()).toBe(true)
  })

  it('stops waiting for its translations', async () => {
    // The status stays at 202, so that neither poll can end by itself. Both wait on the same
    // session, and the deletion has to end both.
    sdk.getSessionStatus.mockResolvedValue({ success: true, status_code: 202 })
    const polls = [pollUntilProcessed('s0'), pollUntilProcessed('s0')]
    await deleteFirst()
    expect(await Promise.all(polls)).toEqual(['failed', 'failed'])
  })

  it('starts no recording that would be deleted with it', async () => {
    const patient_details = { oid: '', username: 'Patient 0', age: 0, biologicalSex: '' }
    setRecordingSession('s0', { created_at: '1', patient_details })
    const deletion = later<{ ok: boolean; status_code: number }>()
    // Held open, so that startRecording runs while the session is still marked as being deleted.
    deleteSession.mockReturnValueOnce(deletion.promise)
    await deleteFirst()
    // Watched only from here, so that the list holds what startRecording reports and nothing from
    // the steps before.
    const toasts = watchToasts()
    await startRecording('s0')
    expect(toasts).toEqual(['Patient 0: The recording has not started'])
    expect(sdk.startRecordingForExistingSession).not.toHaveBeenCalled()
    deletion.settle({ ok: true, status_code: 200 })
    await waitFor(() => expect(sessionOf('s0')).toBeUndefined())
  })

  it('restores the session when the request gets no response', async () => {
    deleteSession.mockResolvedValueOnce({ ok: false, status_code: 0 })
    const { currentUrl } = await deleteFirst()
    await waitFor(() => expect(useAppStore.getState().warningMessage).toMatch(/^Failed to delete/))
    // The row left the list at once and comes back with the reload after the failure.
    await screen.findByText('Patient 0')
    expect(currentUrl()).toBe('/session?id=s0')
  })
})

it('says that a session without a recording has notes before it is deleted', async () => {
  serve([entry(0, 'init')])
  const documents = [{ document_id: 'n1', document_name: 'Note 1', status: 'success' }]
  const data = { user_status: 'init', status: 'init', created_at: 1_770_000_000, documents }
  // The listed status is "init", so asking to delete loads the details. Their document is what
  // makes the dialog mention notes.
  sdk.sessions.getSessionDetails.mockResolvedValue({ ok: true, status_code: 200, data })
  const { user } = showSidebar('past_sessions')
  await user.click(await screen.findByRole('button', { name: 'More for Patient 0' }))
  await user.click(screen.getByRole('menuitem', { name: 'Delete session' }))
  await screen.findByText(/^Patient 0.*It has notes/)
})

it('says that a favourite note in it would go too, unless the session is known to have none', async () => {
  serve(entries(2))
  const { appConfig, setAppConfig, setSessionV2Content } = useAppStore.getState()
  setAppConfig({ ...appConfig, notes_ids: [{ id: 'n1', name: 'Diet sheet', added_at: '' }] })
  const patient_details = { oid: '', username: 'Patient 1', age: 0, biologicalSex: '' }
  // The store knows s1 and that it has no documents, so no favourite can be lost. Nothing is
  // loaded for s0, so its dialog has to warn.
  setSessionV2Content('s1', { created_at: '1', patient_details })
  const { user } = showSidebar('past_sessions')
  const texts: (string | null)[] = []
  for (const name of ['Patient 0', 'Patient 1']) {
    await user.click(await screen.findByRole('button', { name: `More for ${name}` }))
    await user.click(screen.getByRole('menuitem', { name: 'Delete session' }))
    texts.push((await screen.findByRole('alertdialog')).textContent)
    // Closes the dialog, so that the next round finds just its own.
    await user.click(screen.getByRole('button', { name: 'Cancel' }))
  }
  expect(texts.map((text) => text?.includes('Any favourite notes in it are deleted too.'))).toEqual([
    true,
    false,
  ])
})

it("gives the focus back to the row's menu button when a deletion is cancelled", async () => {
  serve(entries(1))
  const { user } = showSidebar('past_sessions')
  const menuButton = await screen.findByRole('button', { name: 'More for Patient 0' })
  await user.click(menuButton)
  await user.click(screen.getByRole('menuitem', { name: 'Delete session' }))
  await user.click(await screen.findByRole('button', { name: 'Cancel' }))
  await waitFor(() => expect(document.activeElement).toBe(menuButton))
})
