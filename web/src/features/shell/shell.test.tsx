import { act, cleanup, render } from '@testing-library/react'
import { useEffect } from 'react'
import { MemoryRouter, useLocation } from 'react-router'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import type { AppointmentStartRequest } from '@bridge/contract.ts'
import type { SessionPhase } from '@/core/enums'
import { getPlatform } from '@/core/platform'
import { PlatformProvider } from '@/core/platform/react'
import { newSessionDocument, recordingSessionId, useAppStore, type SessionError } from '@/core/store'
import { firstIdOf, hasPendingCancel, scribeService } from '@/features/recording/engine'
import { standInSdk } from '@/features/recording/engine/sdk.testing'
import { addPendingUnlink, pendingUnlinksForUser, readPendingUnlinks } from './pending-session-unlinks'
import { traySessions } from './recording-session'
import { useHostCommands } from './use-host-commands'
import { useHostReports } from './use-host-reports'
import { useRecordingShortcuts } from './use-recording-shortcuts'
import { useUnloadGuard } from './use-unload-guard'

const sdk = standInSdk()
vi.mock('@/features/recording/engine/sdk-provider', () => ({ getSDK: () => sdk }))

const bridge = getPlatform().hostBridge
const store = useAppStore.getState
const never = new Promise<never>(() => {})

let path = ''
function Shell() {
  const { pathname } = useLocation()
  useEffect(() => {
    path = pathname
  })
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
  const command = (name: string, argument?: unknown) => act(() => void commands[name]!(argument))
  const press = (key: string, altKey = true) => {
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
    if (!phase) {
      store().clearRecordingSessionId()
      return
    }
    store().setSessionV2Content('now', { phase, error: phase === 'error' ? error : null })
    store().setRecordingSessionId('now')
  })

beforeEach(() => {
  useAppStore.setState(useAppStore.getInitialState(), true)
  const failure = { ok: false, status_code: 1005, error_code: 'internal_server_error', message: '' } as const
  vi.spyOn(scribeService, 'endRecording').mockResolvedValue(failure)
  vi.spyOn(scribeService, 'pauseRecording').mockReturnValue({
    ok: true,
    status_code: 200,
    message: '',
    is_paused: true,
  })
})
afterEach(() => {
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
  session('output')
  expect(openShell().told).toEqual([['notifyRendererReady']])
})

describe('a start command from the host', () => {
  const appointment: AppointmentStartRequest = {
    appointmentId: 'a1',
    oid: 'p1',
    name: 'Meera',
    age: '34',
    gender: null,
    mobile: null,
  }

  it.each([
    ['onStart', undefined],
    ['onStartWithAppointment', appointment],
    ['onStartWithAppointment', { ...appointment, oid: '', name: 'Unknown' }],
  ])('(%s) ends the running recording, and starts the next', (name, argument) => {
    const { command } = openShell()
    session('recording')
    store().setSidebarActiveTab('my_queue')
    command(name, argument)
    expect(scribeService.endRecording).toHaveBeenCalledOnce()
    expect(store().sessionV2ContentById.now?.phase).toBe('processing')
    expect(path).toBe('/new-session')
    expect(store()).toMatchObject({
      autoStartRecording: true,
      sidebarActiveTab: 'past_sessions',
      sessionV2Ongoing: { recording_session_id: '' },
      queueRecordingAppointmentId: argument ? 'a1' : null,
    })
    expect(store().pendingQueueHandoff?.patient).toEqual(
      argument && (argument.oid ? { oid: 'p1', username: 'Meera', age: 34, biologicalSex: '' } : null),
    )
  })
})

it.each([
  ['the key', '/session?id=fatima', 'fatima', '/session'],
  ['the host', '/session?id=fatima', 'fatima', '/session'],
  ['the key', '/new-session', 'john', '/new-session'],
  ['the host', '/new-session', 'john', '/new-session'],
  ['the host', '/template', 'john', '/new-session'],
  ['the key', '/session?id=finished', null, '/session'],
  ['the host', '/session?id=finished', null, '/new-session'],
  ['the host', '/session?id=hindi', 'hindi', '/session'],
  ['the host', '/session?id=attachment', 'attachment', '/session'],
  ['the host', '/session?id=unread', 'unread', '/session'],
  ['the host', '/session?id=nobody', null, '/new-session'],
  ['the host', '/session?id=yesterday', null, '/new-session'],
  ['the host', '/session?id=published', null, '/new-session'],
])('a start by %s at %s records into %s, at %s', async (source, address, expected, pathAfter) => {
  vi.spyOn(getPlatform().audioCapture, 'requestPermission').mockResolvedValue('granted')
  const record = sdk.startRecordingForExistingSession
  record.mockReset().mockResolvedValue({ ok: false, status_code: 500 })
  for (const oid of ['fatima', 'john', 'yesterday'])
    store().setSessionV2Content(oid, {
      created_at: String(Date.now() - (oid === 'yesterday' ? 86_400_000 : 0)),
      patient_details: { oid, username: oid, age: 40, biologicalSex: 'O' },
    })
  const created_at = String(Date.now())
  const settings = store().userLevelPreferences
  store().setSessionV2Content('nobody', { created_at, session_config: settings })
  const input_languages = [{ id: 'hi', name: 'Hindi' }]
  store().setSessionV2Content('hindi', { created_at, session_config: { ...settings, input_languages } })
  store().setSessionV2Content('attachment', { created_at, session_context: { attachments: [{ id: 'd1' }] } })
  const context = newSessionDocument({ document_id: 'd2', document_name: '', document_type: 'context' })
  store().setSessionV2Content('unread', { created_at, context: [context] })
  const typed = newSessionDocument({ document_id: 'd3', document_name: 'Note 1', document_type: 'notes' })
  const documents = [{ ...typed, publish: { emr_webhook: { status: 'unpublished' } } }]
  store().setSessionV2Content('published', { created_at, documents })
  store().setSessionV2Content('finished', { phase: 'output' })
  store().setRecordingSessionId('john')

  const { press, command } = openShell(address)
  if (source === 'the key') press('s')
  else command('onStart')
  if (expected)
    await vi.waitFor(() => expect(record.mock.calls).toMatchObject([[{ txn_id: expected }]]), 5000)
  else expect([recordingSessionId(), record.mock.calls]).toEqual([source === 'the key' ? 'john' : '', []])
  expect(path).toBe(pathAfter)
})

it.each(['here', 'yesterday', 'on another computer', 'before they were registered'])(
  'records a patient from the tray into the session prepared %s',
  async (place) => {
    vi.spyOn(getPlatform().audioCapture, 'requestPermission').mockResolvedValue('granted')
    const record = sdk.startRecordingForExistingSession
    record.mockReset().mockResolvedValue({ ok: false, status_code: 500 })
    const prepared = {
      created_at: String(Date.now() - (place === 'yesterday' ? 86_400_000 : 0)),
      additional_data: { a_id: 'a1' },
      patient_details: { oid: 'p1', username: 'Meera', age: 34, biologicalSex: 'F' },
    }
    if (place !== 'on another computer') store().setSessionV2Content('prepared', prepared)
    else {
      traySessions.set('a1', 'prepared')
      const data = { ...prepared, user_status: 'init', documents: [] }
      sdk.sessions.getSessionDetails.mockResolvedValueOnce({ ok: true, status_code: 200, data })
    }
    // The last patient's notes are still being made
    session('processing')
    const { command } = openShell('/template')
    const oid = place === 'before they were registered' ? '' : 'p1'
    command('onStartWithAppointment', { appointmentId: 'a1', oid, name: 'Meera' })
    // Or into the one that takes its place today
    const recorded = () => record.mock.calls.map(([{ txn_id }]) => firstIdOf(txn_id))
    await vi.waitFor(() => expect(recorded()).toEqual(['prepared']), 5000)
    await vi.waitFor(() => expect(path).toBe('/new-session'))
  },
)

it('pauses and resumes for the host, unless the recording has ended meanwhile', () => {
  const { command } = openShell()
  session('recording')
  command('onPause')
  expect(store().sessionV2ContentById.now?.phase).toBe('paused')
  session('processing')
  command('onPause')
  command('onResume')
  expect(store().sessionV2ContentById.now?.phase).toBe('processing')
})

it('handles the keyboard shortcuts', () => {
  const { press } = openShell()
  session('recording')
  expect(press('p', false)).toBe(false)
  expect(press('P')).toBe(true)
  expect(store().sessionV2ContentById.now?.phase).toBe('paused')
  press('s')
  expect(store().sessionV2ContentById.now?.phase).toBe('processing')
  press('p')
  expect(store().sessionV2ContentById.now?.phase).toBe('processing')
  press('n')
  expect([path, store().autoStartRecording]).toEqual(['/new-session', true])
})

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
  const field = document.body.appendChild(document.createElement('input'))
  onTestFinished(() => field.remove())
  store().setSessionV2Content('last', { phase: 'output' })
  const { command } = openShell('/session?id=last')
  session('recording')
  field.setAttribute('role', role)
  field.focus()
  command('onStop')
  expect(path).toBe(after)
})

describe('a page that unloads', () => {
  const leave = (type: string, persisted = false) => {
    const event = Object.assign(new Event(type, { cancelable: true }), { persisted })
    act(() => void window.dispatchEvent(event))
    return event.defaultPrevented
  }

  it('in mid-recording asks for confirmation, and cancels the session and its link', () => {
    const cancel = vi.spyOn(scribeService, 'cancelSession').mockReturnValue(never)
    openShell()
    store().setLoggedInUserDetails({ oid: 'doctor' })
    session('recording')
    act(() => store().setSessionV2Content('now', { additional_data: { a_id: 'a1' } }))
    expect(leave('beforeunload')).toBe(true)
    leave('pagehide', true)
    expect(cancel).not.toHaveBeenCalled()
    leave('pagehide')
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
    act(() => store().setDocSaveStatus('now', 'context', 'error'))
    expect(leave('beforeunload')).toBe(true)
  })
})

it('keeps one pending unlink per session, and ignores anything else in storage', () => {
  const unlink = (appointmentId: string, sessionId: string) => ({ appointmentId, sessionId, oid: 'd' })
  for (const one of [unlink('a', '1'), unlink('b', '2'), unlink('c', '1'), unlink('', '3')])
    addPendingUnlink(one)
  expect(readPendingUnlinks()).toEqual([unlink('b', '2'), unlink('c', '1')])
  const [key] = Object.keys(localStorage)
  localStorage.setItem(key!, '{"not": "a list"}')
  expect(readPendingUnlinks()).toEqual([])
})
