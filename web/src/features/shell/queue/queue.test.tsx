/*
 * Tests the queue tab through the rendered sidebar, and the list for the tray through `QueueFeed`,
 * while the recording SDK, the appointment watcher and the realtime database are mocked. A test
 * renders before it delivers, because the watcher exists only after the code under test has
 * subscribed; `deliver` then waits for it and pushes a list of appointments. The outcome is read
 * from the screen, the store, the address, the toasts and the calls that reached the SDK. Where
 * order matters, a promise from `later` holds an answer back until something else has happened.
 */
import { act, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import type { UserEvent } from '@testing-library/user-event'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { sampleColleague } from '@services/sample/appointments.ts'
import { sampleDoctor, samplePatients, type SamplePatient } from '@services/sample/people.ts'
import type { ServicesServer } from '@services/server.ts'
import { getPlatform } from '@/core/platform'
import { connectStandIns, renderPage, watchToasts } from '@/core/stand-ins.testing'
import {
  recordingSession,
  recordingSessionId,
  sessionOf,
  useAppStore,
  type SessionContent,
} from '@/core/store'
import { toAppointment, type AppointmentWatcher } from '@/features/queue/appointments.testing'
import {
  createSession,
  dropFailedCreation,
  resumeInterruptedRecordings,
  sessionsBeingDeleted,
} from '@/features/recording/engine'
import { later, standInSdk } from '@/features/recording/engine/sdk.testing'
import { setRecordingSession, showSidebar } from '../sidebar/sidebar.testing'
import { QueueFeed } from './queue-feed'

/**
 * Replaced before each test. The mock below reads it inside an arrow function, at the time of the
 * call, so it gets the SDK of the running test even though `vi.mock` is hoisted above this
 * declaration.
 */
let sdk: ReturnType<typeof standInSdk>
/**
 * The callbacks of the latest subscription, or undefined after it was ended, which is how
 * `deliver` knows that it has to wait.
 */
let watcher: AppointmentWatcher | undefined
/**
 * The statuses that the latest subscription asked for. They show which queues are ticked.
 */
let watchedStatuses: string[]
vi.mock('@/features/recording/engine/sdk-provider', () => ({ getSDK: () => sdk }))
vi.mock('@/features/queue/watch-appointments', () => ({
  watchAppointments: (filter: { statuses: string[] }, given: AppointmentWatcher) => (
    (watchedStatuses = filter.statuses),
    (watcher = given),
    () => (watcher = undefined)
  ),
}))
// The database can't be reached in these tests, yet a user counts as signed in: the listener is
// called at once, and the function returned for unsubscribing does nothing.
vi.mock('@/core/realtime', () => ({
  getFirestoreDb: () => Promise.reject(new Error('Offline')),
  onFirebaseAuthChange: (listener: (user: object) => void) => (listener({}), () => {}),
}))

const { ravi, meera, john } = samplePatients
const { audioCapture, blobStore, hostBridge, system } = getPlatform()
/**
 * This is the getter itself, so each `store()` reads the state of that moment. A state kept in a
 * variable would go stale after the next change.
 */
const store = useAppStore.getState
let services: ServicesServer

/**
 * A checked-in appointment of the sample doctor. `fields` is spread last and so can override the
 * patient, the doctor or the status.
 */
const appointment = (id: string, patient_oid: string, fields: object = {}) =>
  toAppointment(id, { patient_oid, doctor_oid: sampleDoctor.oid, status: 'CK', ...fields }, 'me')
/**
 * Links a session to an appointment. The key `me` has to match the last argument that
 * `appointment` gives to `toAppointment`.
 */
const linkedTo = (txn_id: string) => ({ meta_data: { scribe_sessions: { me: [{ txn_id }] } } })

/**
 * Delivers the whole queue, not an addition to it: an appointment left out of the next call loses
 * its card. The callback runs inside `act`, so React has rendered the list when this returns.
 */
async function deliver(...appointments: ReturnType<typeof appointment>[]) {
  const { onList } = await vi.waitUntil(() => watcher, 15_000)
  act(() => onList(appointments))
}
/**
 * Queries bound to one patient's card, since each card has buttons with the same names. Call it
 * again after a delivery, as the list item it found may have been replaced.
 */
const card = async (name: string) => within((await screen.findByText(name)).closest('li')!)

// Permission for the microphone is granted up front, so a start that fails in a test fails for the
// reason which that test sets up.
beforeEach(async () => {
  services = await connectStandIns()
  sdk = standInSdk()
  vi.spyOn(audioCapture, 'requestPermission').mockResolvedValue('granted')
})

describe('starting from a card', () => {
  // Each row has the state of an earlier session, the history that the SDK answers with, and how
  // many deletions of stored audio are expected. Just the first row combines a known history with
  // an earlier session that has neither an error nor a running phase, so it alone expects one.
  it.each([
    ['clears old audio', {}, [], 1],
    ['keeps audio while earlier recordings are unknown', {}, undefined, 0],
    ['keeps audio that was not sent', { error: { code: 'upload_failed', message: '' } }, [], 0],
    ['keeps audio that is just being sent after a restart', { phase: 'processing' }, [], 0],
    ['keeps audio that a refused end needs', { error: { code: 'end_session_failed', message: '' } }, [], 0],
  ])("records the appointment's patient, and %s", async (_what, earlier, history, clears) => {
    // Row two has no history, and `Boolean(undefined)` makes the answer a failed one. An empty
    // array is truthy, so the other rows get a successful answer without sessions.
    sdk.sessions.getSessionHistory.mockResolvedValue({ ok: Boolean(history), data: history })
    resumeInterruptedRecordings()
    // Counts the deletions and keeps them from touching the store of audio.
    const clear = vi.spyOn(blobStore, 'delete').mockResolvedValue()
    const openLink = vi.spyOn(system, 'openExternal').mockResolvedValue()
    store().setSessionV2Content('earlier', earlier as Partial<SessionContent>)
    // Begins on another page, so that reaching '/new-session' below proves that the click has
    // navigated.
    const { user, currentUrl } = showSidebar('my_queue', '/template')
    await deliver(
      appointment('a1', ravi.oid, { aid: 'e1', mode: 'tele', vc_meta: { meet_link: 'https://meet' } }),
    )
    await user.click((await card(ravi.name)).getByRole('button', { name: 'Start teleconsultation' }))

    await waitFor(() => expect(currentUrl()).toBe('/new-session'))
    // `toMatchObject` ignores further fields of the request. The encounter comes from the
    // appointment's `aid`, and `a_id` from its own id: 'e1' and 'a1' here.
    expect(sdk.sessions.createSession.mock.calls[0]![0]).toMatchObject({
      patient_details: { oid: ravi.oid, name: ravi.name },
      additional_data: { a_id: 'a1', encounter_id: 'e1', doctor_id: sampleDoctor.oid },
    })
    expect(recordingSession(store())?.phase).toBe('recording')
    expect(store()).toMatchObject({ queueRecordingAppointmentId: 'a1', sidebarActiveTab: 'my_queue' })
    expect(openLink).toHaveBeenCalledWith('https://meet')
    expect(clear).toHaveBeenCalledTimes(clears)
  })

  it('can be tried again after a start that failed, in the same session', async () => {
    // Holds for one call. The second start gets the usual answer of the mock SDK.
    sdk.startRecordingForExistingSession.mockResolvedValueOnce({ ok: false, status_code: 500 })
    const { user } = showSidebar('my_queue')
    await deliver(appointment('a1', ravi.oid))
    // Looks the button up anew and waits for it, because it has to come back after the failed
    // start.
    const start = async () =>
      user.click(await (await card(ravi.name)).findByRole('button', { name: 'Start recording' }))
    const toasts = watchToasts()
    await start()
    // The toast marks the end of the first start. Without this wait, the second click could fall
    // into the one that is still running.
    await waitFor(() => expect(toasts).toHaveLength(1))
    await start()
    await screen.findByText('Recording...')
    // Two starts but one creation: the second start has used the session that the first one left.
    expect(sdk.sessions.createSession).toHaveBeenCalledOnce()
  })

  it('warns until it records if the service refuses the session, and records at the next try', async () => {
    const notify = vi.spyOn(getPlatform().notifier, 'show')
    sdk.sessions.createSession.mockResolvedValueOnce({ success: false, error: {} } as never)
    const { user, currentUrl } = showSidebar('my_queue', '/session')
    await deliver(appointment('a1', ravi.oid))
    await user.click((await card(ravi.name)).getByRole('button', { name: 'Start recording' }))
    // Reads the latest notification, so earlier ones don't matter.
    await waitFor(() => expect(notify.mock.lastCall?.[0]).toBe('The recording has not started'))
    await waitFor(() => expect(currentUrl()).toBe('/new-session'))
    expect(store().autoStartRecording).toBe(false)
    // While the failed creation stands, the flag stays false. Dropping it turns the flag to true,
    // so the wish to record outlives the refusal.
    dropFailedCreation()
    expect(store().autoStartRecording).toBe(true)
  })
})

/**
 * Renders a note field beside the sidebar, in a tree of its own. Typing clicks into the field
 * first, so it has the focus when the session arrives.
 */
const typeInNote = async (user: UserEvent) => {
  render(
    <main>
      <div role="tabpanel">
        <textarea aria-label="Note" />
      </div>
    </main>,
  )
  await user.type(screen.getByLabelText('Note'), 'Review in')
}

it("shows the patient's page from the press on", async () => {
  const { user, currentUrl } = showSidebar('my_queue', '/session')
  await deliver(appointment('a1', ravi.oid))
  // The creation stays unanswered until `settle` is called, so the checks right after the click
  // see the page as it is before the service has replied.
  const creation = later<Awaited<ReturnType<typeof sdk.sessions.createSession>>>()
  sdk.sessions.createSession.mockReturnValueOnce(creation.promise)
  await user.click((await card(ravi.name)).getByRole('button', { name: 'Start recording' }))
  // There is no `waitFor` here on purpose: address and patient must be right as soon as the click
  // is handled, not after the creation.
  expect(currentUrl()).toBe('/new-session')
  expect(recordingSession(store())?.patient_details?.username).toBe(ravi.name)
  const created_at = new Date().toISOString()
  creation.settle({ success: true, status_code: 201, data: { session_id: 's1', created_at } } as never)
  await screen.findByText('Recording...')
})

describe("when a clicked patient's session arrives late", () => {
  // Clicks a card whose session 'old' isn't in the store yet, and holds back its details. The test
  // can then change what the doctor is doing before it calls `arrive`.
  const clickCard = async () => {
    const details = later<object>()
    sdk.sessions.getSessionDetails.mockReturnValueOnce(details.promise)
    const sidebar = showSidebar('my_queue', '/session')
    await deliver(appointment('a1', ravi.oid, linkedTo('old')))
    await sidebar.user.click(await screen.findByText(ravi.name))
    const arrive = async () => {
      const data = { user_status: 'commit', created_at: 1, documents: [], additional_data: { a_id: 'a1' } }
      await act(async () => details.settle({ ok: true, status_code: 200, data }))
      // The answer has the number 1 and the store the text '1'. Seeing it there proves that the
      // answer was taken in, and that the test isn't checking too early.
      await waitFor(() => expect(sessionOf('old')?.created_at).toBe('1'))
    }
    return { ...sidebar, arrive }
  }

  it('leaves the note open in which the doctor types', async () => {
    const { user, currentUrl, arrive } = await clickCard()
    await typeInNote(user)
    await arrive()
    // The address proves nothing while the click is still being handled. The handling is over when
    // the "Starting" image is gone.
    await waitFor(() => expect(screen.queryByRole('img', { name: /Starting/ })).toBeNull())
    expect(currentUrl()).toBe('/session')
  })

  it('stays on a page that the doctor has opened meanwhile', async () => {
    const { currentUrl, arrive } = await clickCard()
    // Changes the window's address directly, without a click in the sidebar. `currentUrl` is still
    // expected to give '/session', where the sidebar was opened, so the check below is that the
    // late arrival did not navigate.
    window.history.pushState(null, '', '/template')
    await arrive()
    await waitFor(() => expect(screen.queryByRole('img', { name: /Starting/ })).toBeNull())
    expect(currentUrl()).toBe('/session')
  })
})

it("does not count another session's recording as that of an appointment whose session was slow to create", async () => {
  const creation = later<Awaited<ReturnType<typeof sdk.sessions.createSession>>>()
  sdk.sessions.createSession.mockReturnValueOnce(creation.promise)
  const { user } = showSidebar('my_queue')
  await deliver(appointment('a1', ravi.oid))
  await user.click((await card(ravi.name)).getByRole('button', { name: 'Start recording' }))
  // The creation must be under way before the other session takes over, or there would be no slow
  // answer to mistake.
  await waitFor(() => expect(sdk.sessions.createSession).toHaveBeenCalled())

  // Makes 'other' the session being recorded while the appointment's own is still unanswered. When
  // 's1' then arrives, the appointment must not be marked as recording just because some recording
  // is running.
  setRecordingSession('other', { phase: 'recording' })
  creation.settle({ success: true, status_code: 201, data: { session_id: 's1' } } as never)
  await waitFor(() => expect(screen.queryByRole('img', { name: /Starting/ })).toBeNull())
  expect(recordingSessionId()).toBe('other')
  expect(store().queueRecordingAppointmentId).toBeNull()
})

it('records into the session that a click on the card has begun to create', async () => {
  const creation = later<object>()
  sdk.sessions.createSession.mockReturnValueOnce(creation.promise as never)
  const { user } = showSidebar('my_queue')
  await deliver(appointment('a1', ravi.oid))
  await user.click(await screen.findByText(ravi.name))
  // The click has to be taken in first, so that the creation begun next is the one for this
  // patient.
  await waitFor(() => expect(store().pendingQueueHandoff).not.toBeNull())
  // Begins the creation without waiting, since its answer comes only from `settle` below. The
  // press on the button thus meets a creation in progress and has to join it; a second request
  // would show in the count at the end.
  act(() => void createSession())
  await user.click((await card(ravi.name)).getByRole('button', { name: 'Start recording' }))
  const created_at = new Date().toISOString()
  creation.settle({ success: true, status_code: 201, data: { session_id: 's1', created_at } })
  await screen.findByText('Recording...')
  expect(sdk.sessions.createSession).toHaveBeenCalledOnce()
})

it("never replaces a session that was begun while the appointment's was loading", async () => {
  const details = later<object>()
  sdk.sessions.getSessionDetails.mockReturnValueOnce(details.promise)
  const { user } = showSidebar('my_queue')
  await deliver(appointment('a1', ravi.oid, linkedTo('old')))
  await user.click(await screen.findByText(ravi.name))
  // Makes sure that the details of 'old' are being loaded before the doctor turns to another
  // session.
  await waitFor(() => expect(sdk.sessions.getSessionDetails).toHaveBeenCalled())
  await user.click(screen.getByRole('tab', { name: /Sessions/ }))
  await user.click(await screen.findByRole('button', { name: 'New Session' }))
  await waitFor(() => expect(recordingSession(store())?.created_at).toBeTruthy())
  // Noted before the details arrive, to compare with afterwards.
  const walkIn = recordingSessionId()
  const data = { user_status: 'init', created_at: 1, documents: [], additional_data: { a_id: 'a1' } }
  await act(async () => details.settle({ ok: true, status_code: 200, data }))
  // Waits until the late answer is in the store. Before that, the walk-in session would be current
  // in any case.
  await waitFor(() => expect(sessionOf('old')?.created_at).toBe('1'))
  expect(recordingSessionId()).toBe(walkIn)
})

it('records into the session that was prepared on another computer, though its first read fails', async () => {
  const patient_details = { oid: ravi.oid, username: ravi.name, age: ravi.age, biologicalSex: 'M' }
  // Has to be today: a session prepared on an earlier day is replaced by a new one, as a test
  // further down shows.
  const created_at = new Date().toISOString()
  const data = {
    user_status: 'init',
    created_at,
    documents: [],
    additional_data: { a_id: 'a1' },
    patient_details,
  }
  // The answers are used up in order: the first read gets the 502, the next one the session. A
  // start that gave up after one read would not record into 'prepared'.
  sdk.sessions.getSessionDetails
    .mockResolvedValueOnce({ ok: false, status_code: 502 })
    .mockResolvedValueOnce({ ok: true, status_code: 200, data })
  const { user } = showSidebar('my_queue')
  await deliver(appointment('a1', ravi.oid, linkedTo('prepared')))
  await user.click((await card(ravi.name)).getByRole('button', { name: 'Start recording' }))
  await screen.findByText('Recording...')
  expect(recordingSessionId()).toBe('prepared')
})

// Each row gives the reason and the patient that the prepared session holds. In the last row the
// patient is the right one, so the deletion alone must rule the session out.
it.each([
  [
    "was prepared for another patient than the card's",
    { oid: meera.oid, username: meera.name, age: 34, biologicalSex: 'F' },
  ],
  ['was prepared for the patient, who was unlinked', null],
  ['is being deleted', { oid: ravi.oid, username: ravi.name, age: 46, biologicalSex: 'M' }],
])('never reuses a session that %s', async (name, patient_details) => {
  if (name === 'is being deleted') sessionsBeingDeleted.add('prepared')
  // The set is shared by the whole module, so an entry left in it would reach into the tests that
  // follow.
  onTestFinished(() => sessionsBeingDeleted.clear())
  const { user } = showSidebar('my_queue')
  setRecordingSession('prepared', { additional_data: { a_id: 'a1' }, patient_details })
  await deliver(appointment('a1', ravi.oid, linkedTo('prepared')))
  await user.click(await screen.findByText(ravi.name))
  // The click has passed over the linked session and handed the patient to a new one.
  await waitFor(() => expect(store().pendingQueueHandoff?.patient?.oid).toBe(ravi.oid))

  // Puts the unsuitable session back as the current one. The button must turn it down as well, not
  // just the click on the card.
  act(() => store().setRecordingSessionId('prepared'))
  await user.click((await card(ravi.name)).getByRole('button', { name: 'Start recording' }))
  await screen.findByText('Recording...')
  expect(recordingSessionId()).not.toBe('prepared')
  expect(recordingSession(store())?.patient_details?.oid).toBe(ravi.oid)
  // An array in `toMatchObject` must have the same length, so this also proves that there was a
  // single creation.
  expect(sdk.sessions.createSession.mock.calls.map(([body]) => body)).toMatchObject([
    { patient_details: { oid: ravi.oid } },
  ])
})

it('opens a visit that was prepared on an earlier day in a session of today, unless it is published', async () => {
  const patient_details = { oid: ravi.oid, username: ravi.name, age: ravi.age, biologicalSex: 'M' }
  const prepared = { additional_data: { a_id: 'a1' }, patient_details, created_at: '2026-01-01T20:00:00Z' }
  // A session's documents with the given publishing state. With a successful entry the visit
  // counts as published, with an empty object it doesn't.
  const noteWith = (publish: object) =>
    ({ documents: [{ document_id: 'n1', publish }] }) as unknown as Pick<SessionContent, 'documents'>
  const { user } = showSidebar('my_queue')
  setRecordingSession('prepared', { ...prepared, ...noteWith({ emr_webhook: { status: 'success' } }) })
  await deliver(appointment('a1', ravi.oid, linkedTo('prepared')))
  await user.click(await screen.findByText(ravi.name))
  // Published, so the session from the earlier day is opened as it is.
  expect(recordingSessionId()).toBe('prepared')
  setRecordingSession('prepared', noteWith({}))
  await user.click(await screen.findByText(ravi.name))
  // The same session without the published note is left behind, and a session with the same
  // patient and appointment takes its place.
  await waitFor(() => expect(recordingSessionId()).not.toBe('prepared'))
  expect(recordingSession(store())).toMatchObject({ patient_details, additional_data: { a_id: 'a1' } })

  // Another computer has begun today's session
  setRecordingSession('todays', { ...prepared, created_at: new Date().toISOString() })
  // Both sessions are linked to the one appointment now, with today's first.
  const links = [{ txn_id: 'todays', created_at: Date.now() }, { txn_id: 'prepared' }]
  await deliver(appointment('a1', ravi.oid, { meta_data: { scribe_sessions: { me: links } } }))
  const cancelled = { phase: 'output', user_status: 'cancelled' } as const
  // The earlier session must lose against today's in two states: as it was prepared, and when it
  // is read as cancelled.
  for (const asRead of [{}, cancelled]) {
    // Makes 'prepared' current again in each round. Otherwise the second round would pass on the
    // result of the first.
    setRecordingSession('prepared', { ...prepared, ...asRead })
    await (await card(ravi.name)).findByRole('button', { name: 'Start recording' })
    await user.click(await screen.findByText(ravi.name))
    await waitFor(() => expect(recordingSessionId()).toBe('todays'))
  }
})

it('warns when a card records without a patient because the directory did not answer', async () => {
  // The failure has no limit of times, so the patient 'unseen' stays unknown for the whole test
  // and the card has no earlier name to show.
  services.fail({ path: '/bulk', status: 500 })
  const toasts = watchToasts()
  const { user } = showSidebar('my_queue')
  await deliver(appointment('a1', 'unseen'))
  await user.click((await card('Unknown patient')).getByRole('button', { name: 'Start recording' }))
  await waitFor(() => expect(toasts).toEqual(['This recording has no patient']))
})

it('only shows a completed appointment during a recording, and leads back to the recording', async () => {
  // Stored without becoming the current session, so that opening it can be told apart from
  // recording.
  store().setSessionV2Content('old', { created_at: '1', additional_data: { a_id: 'a2' } })
  const { user, currentUrl } = showSidebar('my_queue')
  setRecordingSession('live', { phase: 'recording', additional_data: { a_id: 'a1' } })
  await deliver(
    appointment('a1', ravi.oid),
    appointment('a2', meera.oid, { status: 'CM', ...linkedTo('old') }),
  )

  await user.click(await screen.findByText(meera.name))
  await waitFor(() => expect(currentUrl()).toBe('/session?id=old'))
  // The completed visit is on the page, but the recording keeps its place as the current session.
  expect(recordingSessionId()).toBe('live')
  await user.click((await card(ravi.name)).getByText('Recording...'))
  await waitFor(() => expect(currentUrl()).toBe('/new-session'))

  // With the appointment marked as the one being recorded, the doctor can't leave the queue tab.
  act(() => store().setQueueRecordingAppointmentId('a1'))
  const sessions = screen.getByRole<HTMLButtonElement>('tab', { name: 'Sessions' })
  expect(sessions.disabled).toBe(true)
  // The front desk has closed the visit, whose card is gone
  await deliver(appointment('a2', meera.oid, { status: 'CM', ...linkedTo('old') }))
  // Once the recorded appointment is missing from the queue, its card can't lead back any more, so
  // the tab has to open again.
  expect(sessions.disabled).toBe(false)
})

it("opens the patient's own visit from their card, though a relative was seen on it after them", async () => {
  // Both visits carry the appointment 'a1', so the patient is what tells them apart.
  const visitOf = ({ oid, name: username, age }: SamplePatient): Partial<SessionContent> => ({
    phase: 'output',
    created_at: '1',
    additional_data: { a_id: 'a1' },
    patient_details: { oid, username, age, biologicalSex: 'M' },
  })
  store().setSessionV2Content('own', visitOf(ravi))
  const { user, currentUrl } = showSidebar('my_queue')
  setRecordingSession('of-relative', visitOf(john))
  // Everything but the patient speaks for the relative's session: it is first, completed and
  // current. The card must still open 'own'.
  const links = [{ txn_id: 'of-relative', completed: true }, { txn_id: 'own' }]
  await deliver(appointment('a1', ravi.oid, { meta_data: { scribe_sessions: { me: links } } }))
  await user.click(await screen.findByText(ravi.name))
  await waitFor(() => expect(currentUrl()).toBe('/session?id=own'))
})

it('opens the notes that were moved from the wrong card, though a blank session was opened here before', async () => {
  const additional_data = { a_id: 'a1' }
  store().setSessionV2Content('moved', { phase: 'output', created_at: '1', additional_data })
  const { user, currentUrl } = showSidebar('my_queue')
  setRecordingSession('blank', { created_at: '1', additional_data })
  // The moved notes are linked first and as completed, whereas 'blank' is the session that is
  // current here. The link has to win.
  const links = [{ txn_id: 'moved', completed: true }, { txn_id: 'blank' }]
  await deliver(appointment('a1', ravi.oid, { meta_data: { scribe_sessions: { me: links } } }))
  await user.click(await screen.findByText(ravi.name))
  await waitFor(() => expect(currentUrl()).toBe('/session?id=moved'))
})

it('shows a patient as waiting again when another computer has moved the session to somebody else', async () => {
  store().setSessionV2Content('s', { created_at: '1', phase: 'output', additional_data: { a_id: 'a1' } })
  // Marks the appointment as done on this computer. The mark has to yield when the link to the
  // session goes away.
  store().addCompletedQueueAppointment('a1')
  const { user } = showSidebar('my_queue')
  await deliver(appointment('a1', ravi.oid, linkedTo('s')), appointment('a2', meera.oid))
  await (await card(ravi.name)).findByLabelText('Session ended')
  // The link to 's' passes from Ravi's appointment to Meera's. His card must offer a recording
  // again, although the store still has 's' under 'a1'.
  await deliver(appointment('a1', ravi.oid), appointment('a2', meera.oid, linkedTo('s')))
  await (await card(ravi.name)).findByRole('button', { name: 'Start recording' })
  await user.click(await screen.findByText(ravi.name))
  await waitFor(() => expect(store().pendingQueueHandoff?.patient?.oid).toBe(ravi.oid))
})

it('records no patient in the prepared session that another computer has given to somebody else', async () => {
  const { user } = showSidebar('my_queue')
  const toasts = watchToasts()
  const details = ({ oid, name: username }: SamplePatient, a_id: string) => ({
    created_at: new Date().toISOString(),
    patient_details: { oid, username, age: 46, biologicalSex: 'M' },
    additional_data: { a_id },
    documents: [],
  })
  // This computer still knows the session as Ravi's, while the service will answer that it is
  // Meera's.
  setRecordingSession('s', details(ravi, 'a1'))
  await deliver(appointment('a1', ravi.oid, linkedTo('s')), appointment('a2', meera.oid))
  const data = { ...details(meera, 'a2'), user_status: 'init' }
  // Set before the delivery that moves the link, because that delivery is what leads to the new
  // read.
  sdk.sessions.getSessionDetails.mockResolvedValue({ ok: true, status_code: 200, data })
  await deliver(appointment('a1', ravi.oid), appointment('a2', meera.oid, linkedTo('s')))
  // The doctor may be looking at its page
  await waitFor(() => expect(toasts).toEqual([`Check the patient and the context of ${ravi.name}'s visit`]))
  // The session in the store now follows the service, so recording Ravi into it would mix two
  // patients. The start below must therefore use another session.
  expect(sessionOf('s')?.patient_details?.oid).toBe(meera.oid)
  await user.click((await card(ravi.name)).getByRole('button', { name: 'Start recording' }))
  await screen.findByText('Recording...')
  expect(recordingSessionId()).not.toBe('s')
})

it('shows a session that was prepared here as in progress while another computer records it', async () => {
  showSidebar('my_queue')
  setRecordingSession('s', {
    additional_data: { a_id: 'a1' },
    phase: 'output',
    user_status: 'recording_started',
  })
  // The phase 'output' alone would look finished. The status 'recording_started' makes the card
  // show the visit as in progress.
  await deliver(appointment('a1', ravi.oid, linkedTo('s')))
  await (await card(ravi.name)).findByLabelText('In Progress')
  // The mark for a completed appointment outranks the status of the session.
  store().addCompletedQueueAppointment('a1')
  await (await card(ravi.name)).findByLabelText('Session ended')
})

it('warns when the front desk replaces the patients of sessions', async () => {
  const toasts = watchToasts()
  const of = (appointmentId: string, { oid, name, age }: SamplePatient) => ({
    additional_data: { a_id: appointmentId },
    patient_details: { oid, username: name, age, biologicalSex: 'F' },
    documents: [],
  })
  const warningAbout = ({ name }: SamplePatient) => `Check the patient and the context of ${name}'s visit`
  showSidebar('my_queue')
  // 'opened' and 'prepared' share the appointment 'a3', and just 'prepared' has a context. The
  // four sessions in this test lead to three warnings.
  store().setSessionV2Content('opened', of('a3', ravi))
  const context = [{ content: 'Allergic to penicillin' }] as SessionContent['context']
  store().setSessionV2Content('prepared', { ...of('a3', ravi), context })
  setRecordingSession('recorded', { ...of('a2', meera), phase: 'output' })
  setRecordingSession('current', of('a1', ravi))
  // Ids follow the position: `deliverFor(ravi, meera, ravi)` gives 'a1' to Ravi, 'a2' to Meera and
  // 'a3' to Ravi.
  const deliverFor = (...patients: SamplePatient[]) =>
    deliver(...patients.map(({ oid }, index) => appointment(`a${index + 1}`, oid)))
  await deliverFor(ravi, meera, ravi)
  await deliver(
    appointment('a1', ravi.oid, linkedTo('current')),
    appointment('a2', meera.oid),
    appointment('a3', ravi.oid),
  )
  // The second delivery added a link but kept the patients, which is no reason to warn.
  expect(toasts).toEqual([])
  // Another day is shown meanwhile
  await deliver()
  // Each appointment now has the other patient. The empty list in between must not make the
  // earlier patients forgotten.
  await deliverFor(meera, ravi, meera)
  // The warnings name the patients who were replaced, in the order of the appointments, not those
  // who came instead.
  expect(toasts).toEqual([ravi, meera, ravi].map(warningAbout))
})

it('hands a clicked patient to the new-session page, without recording', async () => {
  const { user } = showSidebar('my_queue')
  await deliver(appointment('a1', ravi.oid))
  await user.click(await screen.findByText(ravi.name))
  await waitFor(() => expect(store().pendingQueueHandoff?.patient?.oid).toBe(ravi.oid))
  // A click prepares the visit, and unlike the button it leaves the automatic start off.
  expect(store()).toMatchObject({ sidebarActiveTab: 'my_queue', autoStartRecording: false })
})

it('shows an error when a visit could not be ended', async () => {
  const toasts = watchToasts()
  const { user } = showSidebar('my_queue')
  await deliver(appointment('a1', ravi.oid))
  await user.click(await screen.findByRole('button', { name: `More for ${ravi.name}` }))
  await user.click(screen.getByRole('menuitem', { name: 'End visit' }))
  await waitFor(() => expect(toasts).toEqual(["Couldn't end the visit. Please try again."]))
  // `queryByRole` gives null where `getByRole` would throw, so the absence of the mark can be
  // checked.
  expect(screen.queryByRole('img', { name: /ended/ })).toBeNull()
})

it('shows a card whose lookup failed, with the last known name, and hides one whose patient does not exist', async () => {
  // Fails the first lookup only, which covers both cards.
  services.fail({ path: '/bulk', status: 500, times: 1 })
  const { user } = showSidebar('my_queue')
  await deliver(appointment('a1', john.oid), appointment('a2', 'nobody'))
  expect(await screen.findAllByText('Unknown patient')).toHaveLength(2)
  // Being online again repeats the lookup. This time it answers: John gets his name, and the card
  // of 'nobody' goes away because the patient is known not to exist.
  act(() => void window.dispatchEvent(new Event('online')))
  await screen.findByText(john.name)
  expect(screen.getAllByRole('listitem')).toHaveLength(1)

  // From here on every lookup fails, so the name found below must be the one remembered from
  // before.
  services.fail({ path: '/bulk', status: 500 })
  // Leaves the queue tab and returns to it. The clicks have to follow one another, hence the loop
  // that awaits each.
  for (const name of ['Sessions', /^Queue/]) await user.click(screen.getByRole('tab', { name }))
  await deliver(appointment('a1', john.oid))
  await screen.findByText(john.name)
})

it('shrinks the card of a patient without a UHID once the pointer rests', async () => {
  // Empties the patient's `username` at the service, which leaves the profile without a UHID. It
  // has to happen before the card is delivered and the patient looked up.
  const changes = { method: 'PATCH', headers: { auth: 'access' }, body: JSON.stringify({ username: '' }) }
  await fetch(`${services.url}/profiles/v1/patient/${john.oid}`, changes)
  showSidebar('my_queue')
  await deliver(appointment('a1', ravi.oid))
  await screen.findByText(ravi.name)
  fireEvent.mouseMove(document.body, { clientX: 100 })
  // Taken right after the pointer has moved, as the start of the rest that the card must wait for.
  const movedAt = performance.now()
  await deliver(appointment('a1', ravi.oid), appointment('a2', john.oid))
  // Its second line then also has the time
  await (await card(john.name)).findByText(/^\d+, M · /)
  // The short form appeared, but not within half a second of the movement, so a card doesn't
  // change its height under a moving pointer.
  expect(performance.now() - movedAt).toBeGreaterThan(500)
})

it('counts zero patients only when that is known and no queue recording needs the screen', async () => {
  showSidebar('my_queue')
  await deliver()
  expect(store().queueCount).toBe(0)
  // After an error the number of patients is unknown, which is null and not zero.
  act(() => watcher!.onError('Unreachable', false))
  expect(store().queueCount).toBeNull()
  await deliver()
  // The queue is empty, but a recording of 'a1' is still being processed, so the count is held
  // back as null. One waiting patient is then counted as 1 again.
  setRecordingSession('live', { phase: 'processing', additional_data: { a_id: 'a1' } })
  expect(store().queueCount).toBeNull()
  await deliver(appointment('a2', meera.oid))
  expect(store().queueCount).toBe(1)
})

it('replaces a stored clinic and doctor that no longer exist, and keeps the last queue ticked', async () => {
  // Neither id exists in the configuration, so both must be replaced, while the valid queue is
  // kept.
  store().setQueueSelection({ clinicId: 'closed', doctorId: 'retired', queueIds: ['booked'] })
  const { user } = showSidebar('my_queue')
  await user.click(await screen.findByRole('button', { name: 'Choose queues' }))
  // Tries to untick the one queue that is ticked. The selection must come out unchanged.
  await user.click(screen.getByRole('checkbox', { name: 'Booked' }))
  await waitFor(() =>
    expect(store().queueSelection).toMatchObject({
      clinicId: 'all',
      doctorId: sampleDoctor.oid,
      queueIds: ['booked'],
    }),
  )
})

it("shows the doctor's own queue first, not that of the first colleague in the list", async () => {
  const { user } = showSidebar('my_queue')
  // Signs in as the colleague, who isn't the first doctor in the list, so falling back to the
  // first one would show the wrong name.
  store().setLoggedInUserDetails({ oid: sampleColleague.oid, 'b-id': sampleDoctor.workspaceId })
  const doctor = await screen.findByLabelText('Doctor')
  await waitFor(() => expect(doctor.textContent).toBe('Vikram Example'))
  await user.click(screen.getByLabelText('Clinic'))
  await user.click(await screen.findByRole('option', { name: 'Sample Clinic, Main Road' }))
  // Choosing a clinic picks a doctor anew and must again prefer the one who is signed in.
  expect(doctor.textContent).toBe('Vikram Example')
})

it('shows who waits today again on the day after another day or the finished visits were chosen', async () => {
  // Fakes `Date` alone. Real timers keep running, since the waiting helpers need them. Months
  // count from zero, so 11 is December.
  vi.useFakeTimers({ now: new Date(2026, 11, 26, 18), toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { user } = showSidebar('my_queue')
  const queuesButton = await screen.findByRole('button', { name: 'Choose queues' })
  await user.click(queuesButton)
  // 'Completed' is ticked before the others are unticked, because the last ticked queue can't be
  // removed.
  for (const name of ['Completed', 'Checked in', 'Booked'])
    await user.click(screen.getByRole('checkbox', { name }))
  await user.click(queuesButton)
  expect(watchedStatuses).toEqual(['CM', 'CMNP'])
  await user.click(await screen.findByRole('button', { name: 'View queue for other dates' }))
  await user.click(screen.getByRole('button', { name: /Dec 27/ }))
  await screen.findByText('Viewing queue for Dec 27, 2026')
  // On the 27th the chosen day is today anyway. The 28th shows that the choice was really dropped,
  // as the tab would otherwise still be on the 27th.
  for (const day of [27, 28]) {
    vi.setSystemTime(new Date(2026, 11, day, 9))
    // Coming back to the window is what makes the tab look at the date again.
    act(() => void window.dispatchEvent(new Event('focus')))
    await screen.findByText("Today's queue")
  }
  // The choice of finished visits is gone too, and the subscription asks for those who wait.
  expect(watchedStatuses).toEqual(['OG', 'CK', 'BK'])
})

it("says when the filter hides an earlier day's ended visits", async () => {
  vi.useFakeTimers({ now: new Date(2026, 11, 28, 9), toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { user } = showSidebar('my_queue')
  await user.click(await screen.findByRole('button', { name: 'View queue for other dates' }))
  // The day before the faked today, with the queues left as they are at first, which don't include
  // the completed visits.
  await user.click(screen.getByRole('button', { name: /Dec 27/ }))
  await screen.findByText(/^Ended visits are hidden/)
  await user.click(screen.getByRole('button', { name: 'Choose queues' }))
  await user.click(screen.getByRole('checkbox', { name: 'Completed' }))
  // Ticking 'Completed' brings the ended visits into the list, so the hint has to go.
  expect(screen.queryByText(/^Ended visits are hidden/)).toBeNull()
})

it('names the days of the time zone that the doctor has travelled to', async () => {
  // One moment with two dates: 04:00 UTC on the 28th is 20:00 on the 27th in Los Angeles and 09:30
  // on the 28th in Kolkata.
  vi.useFakeTimers({ now: new Date('2026-12-28T04:00:00Z'), toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers().unstubAllEnvs())
  const { user } = showSidebar('my_queue')
  const picker = await screen.findByRole('button', { name: 'View queue for other dates' })
  for (const [zone, today] of [
    ['America/Los_Angeles', 'Sun Dec 27'],
    ['Asia/Kolkata', 'Mon Dec 28'],
  ]) {
    vi.stubEnv('TZ', zone)
    act(() => void window.dispatchEvent(new Event('focus')))
    await user.click(picker)
    // `getByRole` throws if no such button is pressed, so the line is a check without `expect`.
    screen.getByRole('button', { name: today, pressed: true })
    // Closes the picker, so that the click in the next round opens it.
    await user.click(picker)
  }
})

it('sends the tray the newest list, and only when it differs', async () => {
  const send = vi.spyOn(hostBridge, 'sendAppointments')
  // Each list that was sent, shortened to texts such as "Booked Meera Sample", which makes order
  // and section comparable.
  const sent = () => send.mock.calls.map(([list]) => list.map((one) => `${one.section} ${one.patientName}`))
  let release = () => {}
  // Ravi's lookup hangs until `release` is called, so the list with him is overtaken by the later
  // one with Meera.
  services.fail({ path: ravi.oid, heldUntil: new Promise<void>((resolve) => (release = resolve)) })
  store().setLoggedInUserDetails({ oid: sampleDoctor.oid, 'b-id': sampleDoctor.workspaceId })
  renderPage(<QueueFeed />)

  await deliver(appointment('a1', ravi.oid))
  const booked = appointment('a2', meera.oid, { status: 'BK' })
  await deliver(booked)
  await waitFor(() => expect(sent().at(-1)).toEqual(['Booked Meera Sample']))
  release()
  // Counts what was sent so far, so that the last check sees just the lists sent after this point.
  const before = sent().length
  // Only the mode differs, which the tray isn't sent again for. The final check would find an
  // extra list otherwise.
  await deliver({ ...booked, mode: 'tele' })
  await deliver(booked, appointment('a3', ravi.oid))
  await waitFor(() => expect(sent().slice(before)).toEqual([['Ongoing Ravi Sample', 'Booked Meera Sample']]))
})

it('lists nobody in the tray who has been recorded', async () => {
  const send = vi.spyOn(hostBridge, 'sendAppointments')
  const listed = () => send.mock.lastCall?.[0].map(({ appointmentId }) => appointmentId)
  store().setLoggedInUserDetails({ oid: sampleDoctor.oid, 'b-id': sampleDoctor.workspaceId })
  renderPage(<QueueFeed />)
  // A link with `completed` says that the visit was recorded, even though the session itself isn't
  // in the store.
  const seen = { meta_data: { scribe_sessions: { me: [{ txn_id: 'done', completed: true }] } } }
  await deliver(
    ...['a1', 'a2', 'a3'].map((id) => appointment(id, ravi.oid, seen)),
    appointment('a4', ravi.oid, linkedTo('live')),
    appointment('a5', meera.oid),
  )
  // The first three are left out by their completed links. 'a4' has a link as well, but nothing
  // has been recorded in it yet.
  await waitFor(() => expect(listed()).toEqual(['a4', 'a5']))
  act(() => setRecordingSession('live', { phase: 'processing' }))
  await waitFor(() => expect(listed()).toEqual(['a5']))
  // The service takes long, and the page has stopped waiting for the transcript
  act(() => setRecordingSession('live', { phase: 'error' }))
  // An error after the recording doesn't bring the patient back: the list stays at 'a5'.
  expect(listed()).toEqual(['a5'])
})
