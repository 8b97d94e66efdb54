import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { BrowserRouter } from 'react-router'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import type { AppointmentStartRequest } from '@bridge/contract.ts'
import { typeAhead } from '@/core/input'
import { getPlatform } from '@/core/platform'
import { PlatformProvider } from '@/core/platform/react'
import { watchToasts } from '@/core/stand-ins.testing'
import { sessionOf, useAppStore } from '@/core/store'
import { startRecording } from '@/features/recording/engine'
import { later, standInSdk } from '@/features/recording/engine/sdk.testing'
import { NewSessionPage } from '@/features/session'
import { useHostCommands } from '@/features/shell'

/**
 * Assigned anew before each test. The mock below reads it only when `getSDK` is called, so it may
 * still be unset while the modules load.
 */
let sdk: ReturnType<typeof standInSdk>
vi.mock('@/features/recording/engine/sdk-provider', () => ({ getSDK: () => sdk }))
vi.mock('@/features/session/new-session/detect-user-region', () => ({
  detectUserRegion: () => new Promise(() => {}),
}))

const { audioCapture, hostBridge } = getPlatform()
const store = useAppStore.getState

/**
 * The hook that listens to the host lives outside the page, so it has to be mounted beside it for
 * the tray's start to arrive.
 */
function Application() {
  useHostCommands()
  return <NewSessionPage />
}

/** A page whose host starts the next patient from the tray. */
function openPage(address: string) {
  window.history.replaceState(null, '', address)
  // Does nothing until the mounted hook registers its handler, which then takes its place. The spy
  // must therefore be set before rendering.
  let start: (appointment: AppointmentStartRequest) => void = () => {}
  vi.spyOn(hostBridge, 'onStartWithAppointment').mockImplementation((handler) => {
    start = handler
    return () => {}
  })
  render(
    <PlatformProvider>
      <QueryClientProvider client={new QueryClient()}>
        <BrowserRouter>
          <Application />
        </BrowserRouter>
      </QueryClientProvider>
    </PlatformProvider>,
  )
  const patient = { oid: 'p1', name: 'Meera', age: 34, gender: 'F', mobile: null }
  return { startWithMeera: () => act(() => start({ appointmentId: 'a1', ...patient })) }
}

/**
 * The session ids passed to the recorder, in order. An empty list means that no recording was
 * started.
 */
const recorded = () => sdk.startRecordingForExistingSession.mock.calls.map(([{ txn_id }]) => txn_id)

beforeEach(() => {
  sdk = standInSdk()
  // `true` replaces the whole state instead of merging, so no session of an earlier test remains.
  // The language must be set after this, or it would be lost.
  useAppStore.setState(useAppStore.getInitialState(), true)
  store().setUserLevelPreferences({
    ...store().userLevelPreferences,
    input_languages: [{ id: 'hi', name: 'Hindi' }],
  })
  vi.spyOn(audioCapture, 'requestPermission').mockResolvedValue('granted')
})
afterEach(() => {
  cleanup()
  vi.restoreAllMocks()
})

// Covers both addresses in turn; the `cleanup` between them unmounts the first page so that only
// one listens.
it('waits for the doctor, unless the address asks for a start', async () => {
  openPage('/new-session')
  await vi.waitFor(() => expect(sdk.sessions.createSession).toHaveBeenCalledOnce())
  // Lets pending promises and effects finish, so that the empty list below is not just a check
  // made too early.
  await act(async () => {})
  expect(recorded()).toEqual([])
  cleanup()
  openPage('/new-session?autostart=1')
  await vi.waitFor(() => expect(recorded()).toHaveLength(1), 5000)
  expect(recorded()).toEqual([store().sessionV2Ongoing.recording_session_id])
  // The start is used up: both the query and the flag are gone, so neither can start a second
  // recording.
  expect([window.location.search, store().autoStartRecording]).toEqual(['', false])
})

// The server answers with an id other than the one asked for. The recording must run under
// "from-server", and one creation must be enough.
it("starts by itself also when the server's id replaces the local one", async () => {
  const data = {
    session_id: 'from-server',
    created_at: new Date().toISOString(),
    expires_at: '',
    upload_url: { url: 'form' },
  }
  sdk.sessions.createSession.mockResolvedValueOnce({ success: true, data })
  sdk.sessions.getSessionDetails.mockResolvedValue({
    ok: true,
    status_code: 200,
    data: { ...data, user_status: 'init' },
  })
  openPage('/new-session?autostart=1')
  await vi.waitFor(() => expect(store().sessionV2ContentById['from-server']?.phase).toBe('recording'), 5000)
  expect([recorded(), sdk.sessions.createSession.mock.calls.length]).toEqual([['from-server'], 1])
})

it.each([
  ['', 'that was just being created'],
  ['?autostart=1', 'that was about to be recorded'],
])('%s records the patient from the tray, and not into the session %s', async (query) => {
  // Holds the first creation open until the tray's patient has arrived. The answer repeats the
  // requested id, so each session keeps its own.
  const created = later<void>()
  sdk.sessions.createSession.mockImplementationOnce(async ({ session_id }) => {
    await created.promise
    return {
      success: true,
      data: { session_id, created_at: '2026-03-05T10:00:00Z', expires_at: '', upload_url: { url: 'form' } },
    }
  })
  const { startWithMeera } = openPage(`/new-session${query}`)
  await vi.waitFor(() => expect(sdk.sessions.createSession).toHaveBeenCalledOnce())
  startWithMeera()
  await act(async () => created.settle())
  // One recording in total: the session that was being created must not be recorded as well.
  await vi.waitFor(() => expect(recorded()).toHaveLength(1), 5000)
  const [id] = recorded()
  expect(store().sessionV2ContentById[id!]).toMatchObject({
    phase: 'recording',
    patient_details: { username: 'Meera' },
    additional_data: { a_id: 'a1' },
  })
  expect(store().sessionV2Ongoing.recording_session_id).toBe(id)
})

it('shows the patient whom another computer has given the session while the doctor was away', async () => {
  openPage('/new-session')
  await vi.waitFor(() => expect(sdk.sessions.createSession).toHaveBeenCalledOnce())
  await act(async () => {})
  const data = { user_status: 'init', patient_details: { oid: 'p2', name: 'Ravi' }, documents: [] }
  // Only the next request gets this answer, the one made when the doctor returns. The patient's
  // name on the page shows that it was taken over.
  sdk.sessions.getSessionDetails.mockResolvedValueOnce({ ok: true, status_code: 200, data })
  leaveForTwoMinutes()
  await screen.findByText('Ravi')
})

it('still offers to retry failed notes after the doctor was away', async () => {
  openPage('/new-session')
  await vi.waitFor(() => expect(sdk.sessions.createSession).toHaveBeenCalledOnce())
  await act(async () => {})
  const { recording_session_id: id } = store().sessionV2Ongoing
  const error = { code: 'processing_failed', message: '' } as const
  // The failure exists only in the store; the service reports "commit" with no documents. The
  // refresh on return must not overwrite the error, since the offer to retry depends on it.
  act(() => store().setSessionV2Content(id, { phase: 'error', error }))
  const data = { user_status: 'commit', documents: [] }
  sdk.sessions.getSessionDetails.mockResolvedValue({ ok: true, status_code: 200, data })
  leaveForTwoMinutes()
  await act(async () => {})
  expect(sessionOf(id)?.phase).toBe('error')
})

/**
 * Blur comes before the clock moves and focus after it, so the page sees an absence of 120,000 ms.
 * The argument still reads the real time, because a new spy calls through until it is given a
 * value. The clock then stands still until the mocks are restored.
 */
function leaveForTwoMinutes(): void {
  window.dispatchEvent(new Event('blur'))
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 120_000)
  window.dispatchEvent(new Event('focus'))
}

// The flag says whether the session must survive the change of day. An untouched one is replaced,
// while typed text, a note on its way or a starting recording keeps it.
it.each([
  ['replaces an empty session', false, () => {}],
  ['keeps a typed context', true, (id: string) => store().setDocSaveStatus(id, 'context', 'typing')],
  ['keeps a note that is just being added', true, addNoteSlowly],
  ['keeps a recording that is just starting', true, (id: string) => void startRecording(id)],
])('%s when the next day begins', async (_name, isKept, prepare) => {
  openPage('/new-session')
  await vi.waitFor(() => expect(sdk.sessions.createSession).toHaveBeenCalledOnce())
  await act(async () => {})
  const { recording_session_id: id } = store().sessionV2Ongoing
  // The service repeats the session's own creation time, so after the clock moves a day ahead it
  // is a session of yesterday.
  const data = { user_status: 'init', documents: [], created_at: sessionOf(id)!.created_at }
  sdk.sessions.getSessionDetails.mockResolvedValue({ ok: true, status_code: 200, data })
  // An unanswered permission request keeps the recording in its starting state while the day
  // changes.
  const permission = later<'denied'>()
  vi.mocked(audioCapture).requestPermission.mockReturnValue(permission.promise)
  await userEvent.keyboard('/Ravi')
  act(() => prepare(id))
  // Only `Date` is faked, 24 hours ahead. Timers stay real, or the 50 ms wait below would never
  // end.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 86_400_000 })
  onTestFinished(() => void vi.useRealTimers())
  act(() => void window.dispatchEvent(new Event('focus')))
  // A kept session gives no event to wait for, so time is allowed for a replacement to happen.
  await act(() => new Promise((resolve) => setTimeout(resolve, 50)))
  expect(store().sessionV2Ongoing.recording_session_id === id).toBe(isKept)
  // The typed search text must carry over into the new session.
  if (!isKept) screen.getByDisplayValue('Ravi')
  // Answers the open request so that the pending start ends within this test.
  await act(async () => permission.settle('denied'))
})

/**
 * Hands over a promise that stays open during the test, so the note counts as still being added.
 * It settles when the test finishes.
 */
function addNoteSlowly(): void {
  const note = later<null>()
  onTestFinished(() => note.settle(null))
  void typeAhead(note.promise)
}

/** The next session is created only once the returned function is called. */
function holdCreation(): () => void {
  const created = later<void>()
  const { createSession } = sdk.sessions
  // Takes the current implementation before adding the one-time override, so the held call still
  // gives the usual answer once released.
  const create = createSession.getMockImplementation()!
  createSession.mockImplementationOnce(async (request) => {
    await created.promise
    return create(request)
  })
  return created.settle
}

/** Clicks Ravi's card in the queue. */
const openRavisCard = () =>
  act(() => {
    // The patient is put in the store before the event is sent, so that he is there when the new
    // session starts.
    store().setPendingQueueHandoff({
      appointmentId: 'a2',
      doctorId: null,
      clinicId: null,
      patient: { oid: 'p2', username: 'Ravi', age: 46, biologicalSex: 'M' },
      teleLink: null,
      partnerSource: null,
      partnerConversationId: null,
    })
    store().clearStore()
    window.dispatchEvent(new Event('scribe:start-new-session'))
  })

it('records the patient from a card whose session waits for that of the card before', async () => {
  // Holds the page's very first creation, so the card is clicked and the recording asked for while
  // no session is ready.
  const create = holdCreation()
  openPage('/new-session')
  await vi.waitFor(() => expect(sdk.sessions.createSession).toHaveBeenCalledOnce())
  openRavisCard()
  act(() => screen.getByRole('button', { name: 'Start transcribing' }).click())
  await act(async () => create())
  await vi.waitFor(() => expect(recorded()).toHaveLength(1), 5000)
  expect(store().sessionV2ContentById[recorded()[0]!]).toMatchObject({
    patient_details: { username: 'Ravi' },
  })
})

it('records the next session apart from that of a card, which is still being created', async () => {
  openPage('/new-session')
  await vi.waitFor(() => expect(sdk.sessions.createSession).toHaveBeenCalledOnce())
  await act(async () => {})
  // Set only after the first session exists, so it is the card's session that hangs.
  const create = holdCreation()
  openRavisCard()
  await vi.waitFor(() => expect(sdk.sessions.createSession).toHaveBeenCalledTimes(2))
  act(() => {
    // Asks for the next session, with an automatic start, while the card's is still open. The
    // recording must carry neither Ravi nor his appointment.
    store().setAutoStartRecording(true)
    store().clearRecordingSessionId()
  })
  await act(async () => create())
  await vi.waitFor(() => expect(recorded()).toHaveLength(1), 5000)
  expect(store().sessionV2ContentById[recorded()[0]!]).toMatchObject({
    patient_details: null,
    additional_data: {},
  })
})

// The function in each row runs while Meera's session is being created. Doing nothing leaves her
// recording to go ahead; opening Ravi's card must prevent it and name her in a message.
it.each([
  ['records the patient from the tray, even if a past session is opened', () => {}],
  ["does not record the patient from the tray if another's card is opened, and says so,", openRavisCard],
])('%s while theirs is being created', async (_what, open) => {
  const toasts = watchToasts()
  const { startWithMeera } = openPage('/new-session')
  await vi.waitFor(() => expect(sdk.sessions.createSession).toHaveBeenCalledOnce())
  await act(async () => {})
  const create = holdCreation()
  startWithMeera()
  await vi.waitFor(() => expect(sdk.sessions.createSession).toHaveBeenCalledTimes(2))
  // Dropping the flag alone, as for a past session, must not cancel the tray's recording.
  act(() => store().setAutoStartRecording(false))
  open()
  await act(async () => create())
  const isOther = open === openRavisCard
  await vi.waitFor(() => expect(recorded()).toHaveLength(isOther ? 0 : 1), 5000)
  if (isOther)
    await vi.waitFor(() =>
      expect(toasts).toEqual([expect.stringMatching(/^Meera: The recording has not started/)]),
    )
  // While it is set, the queue's cards start nothing
  expect(store().queueRecordingAppointmentId).toBe(isOther ? null : 'a1')
})

it("keeps the queue's patient and appointment when a refused session is tried again", async () => {
  const toasts = watchToasts()
  const { startWithMeera } = openPage('/new-session')
  await vi.waitFor(() => expect(sdk.sessions.createSession).toHaveBeenCalledOnce())
  await act(async () => {})
  // Refuses one creation only, the one for the tray's patient. The retry gets the usual answer,
  // and must still know Meera and appointment "a1".
  sdk.sessions.createSession.mockResolvedValueOnce({ success: false, error: {} } as never)
  startWithMeera()
  // The button may take longer than the usual timeout to appear, hence the ten seconds.
  const again = await screen.findByRole('button', { name: 'Start new session' }, { timeout: 10_000 })
  await vi.waitFor(() => expect(toasts).toEqual(['Meera: The recording has not started']))
  act(() => again.click())
  await vi.waitFor(() => expect(recorded()).toHaveLength(1), 5000)
  expect(store().sessionV2ContentById[recorded()[0]!]).toMatchObject({
    patient_details: { username: 'Meera' },
    additional_data: { a_id: 'a1' },
  })
})

it.each([
  ['the microphone was asked for', 'idle'],
  ['its recorder was starting', 'output'],
])('records the patient from the tray, and not into the session for which %s', async (_when, phase) => {
  // Two promises control the race: `reached` tells the test that the slow step has begun, and
  // `slow` keeps it from ending until the tray's patient has arrived.
  const slow = later<void>()
  const reached = later<void>()
  const slowly = async <T,>(answer: T) => {
    reached.settle()
    await slow.promise
    return answer
  }
  // The phase names where the first session is caught: "idle" while the permission is asked for,
  // "output" once the recorder was told to start.
  if (phase === 'idle')
    vi.mocked(audioCapture).requestPermission.mockImplementationOnce(() => slowly('granted'))
  else
    sdk.startRecordingForExistingSession.mockImplementationOnce(() => slowly({ ok: true, status_code: 200 }))
  const { startWithMeera } = openPage('/new-session?autostart=1')
  await act(() => reached.promise)
  // Must be read before the tray's start, which makes another session the current one.
  const first = store().sessionV2Ongoing.recording_session_id
  startWithMeera()
  await vi.waitFor(() => expect(store().autoStartRecording).toBe(false))
  await act(async () => slow.settle())

  const { sessionV2ContentById: sessions, sessionV2Ongoing } = store()
  expect(sessions[sessionV2Ongoing.recording_session_id]).toMatchObject({
    phase: 'recording',
    patient_details: { username: 'Meera' },
  })
  // The interrupted session stays in the phase it was caught in and does not turn to "recording"
  // when its slow step finally succeeds.
  expect(sessions[first]?.phase).toBe(phase)
})
