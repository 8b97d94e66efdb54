import { act, cleanup, render } from '@testing-library/react'
import { useEffect } from 'react'
import { MemoryRouter, useLocation } from 'react-router'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import type { SessionPhase } from '@/core/enums'
import { getPlatform } from '@/core/platform'
import { PlatformProvider } from '@/core/platform/react'
import {
  markSessionOnScreen,
  recordingSessionId,
  sessionOf,
  useAppStore,
  type SessionError,
} from '@/core/store'
import { firstIdOf, hasPendingCancel, scribeService } from '@/features/recording/engine'
import { standInSdk } from '@/features/recording/engine/sdk.testing'
import { addPendingUnlink, pendingUnlinksForUser, readPendingUnlinks } from './pending-session-unlinks'
import { traySessions } from './queue/appointment-sessions'
import { useHostCommands } from './use-host-commands'
import { useHostReports } from './use-host-reports'
import { useRecordingShortcuts } from './use-recording-shortcuts'
import { useUnloadGuard } from './use-unload-guard'

const sdk = standInSdk()
// Vitest lifts this call above the imports, so the factory must not read `sdk` itself. The inner
// function reads it when `getSDK` is called.
vi.mock('@/features/recording/engine/sdk-provider', () => ({ getSDK: () => sdk }))

const bridge = getPlatform().hostBridge
const store = useAppStore.getState
const never = new Promise<never>(() => {})

/**
 * The current route, for assertions outside React. Each mount of `Shell` overwrites what the last
 * test left.
 */
let path = ''
function Shell() {
  const { pathname, search } = useLocation()
  const current = useAppStore(({ sessionV2Ongoing }) => sessionV2Ongoing.recording_session_id)
  useEffect(() => {
    path = pathname
  })
  // An `id` in the address wins. Without one, `/new-session` shows the recording session, and
  // another page such as `/template` shows none.
  const shownId = new URLSearchParams(search).get('id') ?? (pathname === '/new-session' ? current : '')
  useEffect(() => markSessionOnScreen(shownId), [shownId])
  useHostCommands()
  useHostReports()
  useRecordingShortcuts()
  useUnloadGuard()
  return null
}

/** Renders the shell, exposing what it reports to the host and letting the test send the host's commands. */
function openShell(address = '/session?id=old') {
  const told: unknown[][] = []
  const commands: Record<string, (argument?: unknown) => unknown> = {}
  // Must run before the render, because the hooks register their handlers while they mount. A name
  // that starts with `on` is a registration, whose handler is kept under that name; a call to
  // another one is logged with its arguments. The returned function serves as the unsubscriber.
  for (const name of Object.keys(bridge) as (keyof typeof bridge)[])
    vi.spyOn(bridge, name).mockImplementation((...args: unknown[]) => {
      if (!name.startsWith('on')) told.push([name, ...args])
      else commands[name] = args[0] as () => void
      return () => {}
    })
  render(
    <PlatformProvider>
      <MemoryRouter initialEntries={[address]}>
        <Shell />
      </MemoryRouter>
    </PlatformProvider>,
  )
  // `act` flushes the effects, so a test can check the route and the store on the next line. A
  // command for which the shell has registered no handler throws.
  const command = (name: string, argument?: unknown) => act(() => void commands[name]!(argument))
  const press = (key: string, altKey = true) => {
    // Without `cancelable`, `defaultPrevented` would stay false and `press` could not tell whether
    // the shell took the key.
    const event = new KeyboardEvent('keydown', { key, altKey, cancelable: true })
    act(() => void window.dispatchEvent(event))
    return event.defaultPrevented
  }
  return { told, command, press, status: () => commands['onGetStatusRequest']!() }
}

const session = (
  phase: SessionPhase | null,
  error: SessionError = { code: 'retry_failed', message: 'Why' },
) =>
  act(() => {
    // Only the id is cleared. The content of `now` stays in the store with its last phase.
    if (!phase) {
      store().clearRecordingSessionId()
      return
    }
    // Leaving the error phase also removes the error, so a later phase does not carry an old one.
    store().setSessionV2Content('now', { phase, error: phase === 'error' ? error : null })
    store().setRecordingSessionId('now')
  })

beforeEach(() => {
  // With `true` the state is replaced, not merged, so no session from an earlier test remains.
  useAppStore.setState(useAppStore.getInitialState(), true)
  const input_languages = [{ id: 'en', name: 'English' }]
  store().setUserLevelPreferences({ ...store().userLevelPreferences, input_languages })
  const failure = { ok: false, status_code: 1005, error_code: 'internal_server_error', message: '' } as const
  // The tests that end a recording read `processing` before this failure can arrive, since a
  // promise answers only after the running code.
  vi.spyOn(scribeService, 'endRecording').mockResolvedValue(failure)
  // Answers synchronously, so the tests can expect `paused` right after the command or key.
  vi.spyOn(scribeService, 'pauseRecording').mockReturnValue({
    ok: true,
    status_code: 200,
    message: '',
    is_paused: true,
  })
})
afterEach(() => {
  // Unmounts the shell while the bridge is still replaced, so its cleanup does not reach the real
  // one.
  cleanup()
  vi.restoreAllMocks()
  localStorage.clear()
})

it('reports the recording status to the host', () => {
  const { told } = openShell()
  session('idle')
  session('recording')
  session('error', { code: 'chunk_limit_reached', message: '' })
  session('paused')
  session('processing')
  session('output')
  session(null)
  session('error')
  session(null)
  // Nine steps give six reports after the ready signal. Three are silent: `idle`, the length
  // limit, which still counts as recording, and the clearing after `output`. Clearing after an
  // error is reported as a discard.
  expect(told).toEqual([
    ['notifyRendererReady'],
    ['updateStatus', 'recording', 'now'],
    ['updateStatus', 'paused', 'now'],
    ['updateStatus', 'processing', 'now'],
    ['notifyProcessingCompleted', 'now', 'completed'],
    ['notifyError', 'retry_failed', 'Why'],
    ['notifySessionDiscarded'],
  ])
})

it("replies to the host's request for the recording status", () => {
  const { status } = openShell()
  expect(status()).toEqual({ processingStatus: 'idle', sessionId: '' })
  session('paused')
  expect(status()).toEqual({ processingStatus: 'paused', sessionId: 'now' })
})

it('does not announce results from before a reload again', () => {
  // The result is there before the shell mounts, so the shell sees no change of phase to announce.
  session('output')
  expect(openShell().told).toEqual([['notifyRendererReady']])
})

const recorded = () => sdk.startRecordingForExistingSession.mock.calls.map(([{ txn_id }]) => txn_id)
/**
 * The SDK's start mock is reset, so `recorded` begins empty and lists just the sessions that this
 * test starts.
 */
const allowRecording = () => {
  vi.spyOn(getPlatform().audioCapture, 'requestPermission').mockResolvedValue('granted')
  // A recording that had just begun would take no second press
  sdk.startRecordingForExistingSession.mockReset().mockResolvedValue({ ok: false, status_code: 500 })
}

it.each([
  ['onStart', true, undefined],
  ['onStartWithAppointment', { oid: 'p1', name: 'Meera', age: '34' }, 'Meera'],
  ['onStartWithAppointment', { oid: '', name: 'Unknown' }, undefined],
])(
  'a start command (%s, %j) ends the running recording, and starts the next',
  async (name, argument, patient) => {
    allowRecording()
    const { command } = openShell()
    session('recording')
    const appointmentId = name === 'onStart' ? undefined : 'a1'
    // The appointment id is merged into an object argument. The plain start command passes its
    // `true` on as it is.
    command(name, typeof argument === 'object' ? { ...argument, appointmentId } : argument)
    // Checked before any waiting: the running recording must end at once, not when the next one
    // has begun.
    expect(scribeService.endRecording).toHaveBeenCalledOnce()
    expect(store().sessionV2ContentById.now?.phase).toBe('processing')
    await vi.waitFor(() => expect([path, recorded()]).toEqual(['/new-session', [recordingSessionId()]]))
    const { patient_details, additional_data } = sessionOf(recordingSessionId())!
    expect([patient_details?.username, additional_data['a_id']]).toEqual([patient, appointmentId])
  },
)

// The columns are who starts, the page, whose session is recorded and the route afterwards. John's
// is the current session, so `/new-session` shows his. `/template` shows no session, a finished
// one takes no recording, and a start from another program ignores the session on screen: all
// three lead to a new session.
it.each([
  ['the key', '/session?id=fatima', 'fatima', '/session'],
  ['the host', '/session?id=fatima', 'fatima', '/session'],
  ['the key', '/new-session', 'john', '/new-session'],
  ['the host', '/new-session', 'john', '/new-session'],
  ['the host', '/template', 'a new session', '/new-session'],
  ['another program', '/new-session', 'a new session', '/new-session'],
  ['the key', '/session?id=finished', 'a new session', '/new-session'],
  ['the host', '/session?id=finished', 'a new session', '/new-session'],
])('a start by %s at %s records into %s, at %s', async (source, address, expected, pathAfter) => {
  allowRecording()
  const created_at = String(Date.now())
  for (const oid of ['fatima', 'john'])
    store().setSessionV2Content(oid, {
      created_at,
      patient_details: { oid, username: oid, age: 40, biologicalSex: 'O' },
    })
  store().setSessionV2Content('finished', { phase: 'output' })
  store().setRecordingSessionId('john')
  const { press, command } = openShell(address)
  if (source === 'the key') press('s')
  else command('onStart', source === 'the host')
  await vi.waitFor(() => expect(recorded()).toHaveLength(1), 5000)
  const [id = ''] = recorded()
  // A session without a patient is reported as `a new session`, to match the table.
  expect(sessionOf(id)?.patient_details?.oid ?? 'a new session').toBe(expected)
  expect(path).toBe(pathAfter)
})

it.each(['here', 'yesterday', 'on another computer', 'before they were registered'])(
  'records a patient from the tray into the session prepared %s',
  async (place) => {
    allowRecording()
    // The `a_id` is what ties the session to the appointment in the command below. For `yesterday`
    // it is created 86,400,000 ms, or 24 hours, earlier.
    const prepared = {
      created_at: String(Date.now() - (place === 'yesterday' ? 86_400_000 : 0)),
      additional_data: { a_id: 'a1' },
      patient_details: { oid: 'p1', username: 'Meera', age: 34, biologicalSex: 'F' },
    }
    if (place !== 'on another computer') store().setSessionV2Content('prepared', prepared)
    else {
      // Here the store does not know the session. The tray's map supplies its id, and the SDK
      // answers one request for its details.
      traySessions.set('a1', 'prepared')
      const data = { ...prepared, user_status: 'init', documents: [] }
      sdk.sessions.getSessionDetails.mockResolvedValueOnce({ ok: true, status_code: 200, data })
    }
    // The last patient's notes are still being made
    session('processing')
    const { command } = openShell('/template')
    // An empty id stands for a tray entry made before the patient was registered, while the
    // prepared session already has `p1`.
    const oid = place === 'before they were registered' ? '' : 'p1'
    command('onStartWithAppointment', { appointmentId: 'a1', oid, name: 'Meera' })
    // Or into the one that takes its place today
    await vi.waitFor(() => expect(recorded().map(firstIdOf)).toEqual(['prepared']), 5000)
    await vi.waitFor(() => expect(path).toBe('/new-session'))
  },
)

it('pauses and resumes for the host, unless the recording has ended meanwhile', () => {
  const { command } = openShell()
  session('recording')
  command('onPause')
  expect(store().sessionV2ContentById.now?.phase).toBe('paused')
  // Stands for a recording that ended before the host's command arrived. Neither the late pause
  // nor the late resume may change its phase.
  session('processing')
  command('onPause')
  command('onResume')
  expect(store().sessionV2ContentById.now?.phase).toBe('processing')
})

it('handles the keyboard shortcuts', () => {
  const { press } = openShell()
  session('recording')
  // Without Alt the key belongs to the page, so the shell leaves it alone. With Alt, capital and
  // small letters both work.
  expect(press('p', false)).toBe(false)
  expect(press('P')).toBe(true)
  expect(store().sessionV2ContentById.now?.phase).toBe('paused')
  // The same key that starts a recording ends a paused one. After that, `p` has nothing to pause
  // or resume.
  press('s')
  expect(store().sessionV2ContentById.now?.phase).toBe('processing')
  press('p')
  expect(store().sessionV2ContentById.now?.phase).toBe('processing')
  press('n')
  // The new session must have replaced `now` as the recording session by the time the key press
  // returns.
  expect([path, recordingSessionId() === 'now']).toEqual(['/new-session', false])
})

// The columns are who ends the recording, the patient on screen, the recorded patient and the
// route afterwards. Meera's last visit could be mistaken for the one just recorded, so the page
// changes, and so do two pages without a patient. Ravi's page cannot be mistaken for Meera's, so
// it stays.
it.each([
  ['the key', 'meera', 'meera', '/new-session'],
  ['the host', 'meera', 'meera', '/new-session'],
  ['the host', 'ravi', 'meera', '/session'],
  ['the host', null, null, '/new-session'],
])(
  "shows the notes of a recording ended by %s in place of the patient's last visit (%s, %s)",
  (source, last, now, after) => {
    const patient = (oid: string | null) => ({
      patient_details: oid ? { oid, username: oid, age: 40, biologicalSex: 'O' } : null,
    })
    store().setSessionV2Content('last', { phase: 'output', ...patient(last) })
    const { press, command } = openShell('/session?id=last')
    session('recording')
    store().setSessionV2Content('now', patient(now))
    if (source === 'the key') press('s')
    else command('onStop')
    expect([store().sessionV2ContentById.now?.phase, path]).toEqual(['processing', after])
  },
)

it.each([
  ['opens', 'textbox', '/new-session'],
  ["doesn't close a form", 'dialog', '/session'],
  ["doesn't hide a field with the caret", 'tabpanel', '/session'],
])("a recording's page %s in the last one's, if neither has a patient", (_what, role, after) => {
  // These elements are outside what the testing library renders, so its cleanup would leave them
  // behind, and a leftover dialog could affect the next test.
  const main = document.body.appendChild(document.createElement('main'))
  const field = main.appendChild(document.createElement('input'))
  onTestFinished(() => main.remove())
  store().setSessionV2Content('last', { phase: 'output' })
  const { command } = openShell('/session?id=last')
  session('recording')
  // The role decides the outcome: the input itself stands in for an open dialog or for a tab with
  // the caret in it. Both must hold when the stop command arrives.
  field.setAttribute('role', role)
  field.focus()
  command('onStop')
  expect(path).toBe(after)
})

describe('a page that unloads', () => {
  // A plain `Event` has no `persisted`, so it is added by hand. On `pagehide`, true means that the
  // browser may keep the page and bring it back.
  const leave = (type: string, persisted = false) => {
    const event = Object.assign(new Event(type, { cancelable: true }), { persisted })
    act(() => void window.dispatchEvent(event))
    return event.defaultPrevented
  }

  it('in mid-recording asks for confirmation, and cancels the session and its link', () => {
    // The request never settles, as when the page is gone before the answer, so the cancel must
    // still be pending at the end.
    const cancel = vi.spyOn(scribeService, 'cancelSession').mockReturnValue(never)
    openShell()
    // The pending unlink is stored with this user's id and is looked up by it below.
    store().setLoggedInUserDetails({ oid: 'doctor' })
    session('recording')
    act(() => store().setSessionV2Content('now', { additional_data: { a_id: 'a1' } }))
    expect(leave('beforeunload')).toBe(true)
    // A page that may come back keeps its recording. Only the second `pagehide`, without
    // `persisted`, cancels it.
    leave('pagehide', true)
    expect(cancel).not.toHaveBeenCalled()
    leave('pagehide')
    // `keepAlive` is there because an ordinary request may be dropped when its page unloads.
    expect(cancel).toHaveBeenCalledExactlyOnceWith('now', { keepAlive: true })
    // If the request fails, the next page repeats it
    expect(hasPendingCancel('now')).toBe(true)
    expect(store().sessionV2ContentById).toEqual({})
    expect(pendingUnlinksForUser('doctor')).toEqual([
      { appointmentId: 'a1', sessionId: 'now', oid: 'doctor' },
    ])
  })

  it('is not blocked while its recording is processed, unless typed text is unsaved', () => {
    openShell()
    session('processing')
    expect(leave('beforeunload')).toBe(false)
    // The phase is still `processing`, so it is the failed save alone that now makes the page ask.
    act(() => store().setDocSaveStatus('now', 'context', 'error'))
    expect(leave('beforeunload')).toBe(true)
  })
})

it('keeps one pending unlink per session, and ignores anything else in storage', () => {
  const unlink = (appointmentId: string, sessionId: string) => ({ appointmentId, sessionId, oid: 'd' })
  for (const one of [unlink('a', '1'), unlink('b', '2'), unlink('c', '1'), unlink('', '3')])
    addPendingUnlink(one)
  // The second unlink of session 1 replaces the first and moves to the end, which leaves b before
  // c. The one with an empty appointment id is not kept.
  expect(readPendingUnlinks()).toEqual([unlink('b', '2'), unlink('c', '1')])
  const [key] = Object.keys(localStorage)
  // Valid JSON of the wrong shape must read as an empty list, not throw or be returned as it is.
  localStorage.setItem(key!, '{"not": "a list"}')
  expect(readPendingUnlinks()).toEqual([])
})
