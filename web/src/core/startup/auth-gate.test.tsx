/*
 * Runs AuthGate in a memory router against a scripted transport, user configuration and latest
 * session. Place stands for the application and prints the router's URL, so a test can tell from
 * its text where the gate led, and from its absence that the gate is showing a loader or an error
 * screen instead. The defaults describe a signed-in doctor who has finished the onboarding and has
 * no latest session; a test changes the answers it needs before calling start, or later to imitate
 * a change while the page is open.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { MemoryRouter, useLocation } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getAuthTokens, getStorage } from '../platform'
import { addLocalDataCleaner, clearLocalUserData, setTransport, type TransportResponse } from '../request'
import { recordingSessionId, useAppStore } from '../store'
import { provideUserConfigSources, type UserConfig } from '../user-config'
import { AuthGate } from './auth-gate'
import { QueryClientRoot } from './query-client-root'

const answer = (status: number, body: object | null = null): TransportResponse => ({
  status,
  ok: status >= 200 && status < 300,
  // Without a body, json() rejects as it does for an empty response.
  json: () => (body ? Promise.resolve(body) : Promise.reject(new SyntaxError('No body'))),
  text: () => Promise.resolve(JSON.stringify(body)),
})
const signedIn = (uuid = 'doctor-1') => answer(200, { uuid })
/**
 * Status 0 means that no answer came, as opposed to a refusal by the service.
 */
const noConnection = answer(0)

const whoAmI = vi.fn<() => TransportResponse>()
const readUserConfig = vi.fn<() => Promise<UserConfig | null>>()
const latestSession = {
  getLatestSessionId: vi.fn<() => Promise<string | null>>(),
  loadSessionDetails: vi.fn<(id: string) => Promise<string | null>>(),
}

function Place() {
  const { pathname, search } = useLocation()
  return <output>{pathname + search}</output>
}

const start = (path: string) =>
  render(
    <QueryClientRoot>
      <MemoryRouter initialEntries={[path]}>
        <AuthGate latestSession={latestSession}>
          <Place />
        </AuthGate>
      </MemoryRouter>
    </QueryClientRoot>,
  )
/**
 * An output element has the implicit role "status". The result is undefined while the gate
 * withholds its children.
 */
const place = () => screen.queryByRole('status', { name: '' })?.textContent
const arrivesAt = (path: string) => waitFor(() => expect(place()).toBe(path))

beforeEach(() => {
  getStorage().session.clear()
  getStorage().local.clear()
  // The second argument replaces the whole state instead of merging, so nothing added by an
  // earlier test survives.
  useAppStore.setState(useAppStore.getInitialState(), true)
  whoAmI.mockReset().mockReturnValue(signedIn())
  readUserConfig.mockReset().mockResolvedValue({ onboarding_step: 'onboarding_completed' })
  latestSession.getLatestSessionId.mockReset().mockResolvedValue(null)
  latestSession.loadSessionDetails.mockReset().mockResolvedValue('processed')
  // The whoAmI mock is asked at each request, so a test can change the answer midway. Requests to
  // other URLs succeed with an empty object.
  setTransport({ request: (url) => Promise.resolve(url.endsWith('/whoami') ? whoAmI() : answer(200, {})) })
  provideUserConfigSources({ readUserConfig })
  vi.spyOn(console, 'error').mockReturnValue()
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('opens the latest session on start-up, with its details loaded', async () => {
  // The space shows that the id is encoded in the URL but passed on unencoded to load the details.
  latestSession.getLatestSessionId.mockResolvedValue('a b')
  start('/')
  await arrivesAt('/session?id=a%20b')
  expect(latestSession.loadSessionDetails).toHaveBeenCalledExactlyOnceWith('a b')
})

test('takes an empty latest session for the next patient, so that it is replaced on another day', async () => {
  latestSession.getLatestSessionId.mockResolvedValue('empty')
  // Imitates loading a session without content: it enters the store as idle and its status is
  // 'init'. The gate then opens the new-session page with this id as the recording session.
  latestSession.loadSessionDetails.mockImplementation(async (id: string) => {
    useAppStore.getState().setSessionV2Content(id, { phase: 'idle' })
    return 'init'
  })
  start('/')
  await arrivesAt('/new-session')
  expect(recordingSessionId()).toBe('empty')
})

test('opens the running recording on start-up', async () => {
  useAppStore.getState().setRecordingSessionId('live')
  start('/')
  await arrivesAt('/new-session')
  expect(latestSession.getLatestSessionId).not.toHaveBeenCalled()
})

test('opens no latest session over a page that is still loading for a start from the tray', async () => {
  latestSession.getLatestSessionId.mockImplementation(async () => {
    // Changes the window's address during the lookup while the memory router stays at "/", like a
    // navigation whose page hasn't rendered yet.
    window.history.pushState(null, '', '/new-session')
    return 'latest'
  })
  start('/')
  await waitFor(() => expect(latestSession.loadSessionDetails).toHaveBeenCalled())
  // Lets pending updates finish, so that a wrong navigation would be visible below.
  await act(async () => {})
  // The window is shared by the tests of this file, so its address is put back.
  window.history.replaceState(null, '', '/')
  expect(place()).toBe('/')
})

test('redirects a new user to the onboarding without showing another page', async () => {
  readUserConfig.mockResolvedValue({})
  const seen = new Set<unknown>()
  const { container } = start('/new-session?from=mail')
  // Records the place after each batch of DOM changes, because waiting for the final URL alone
  // would miss a page that appeared briefly.
  const watcher = new MutationObserver(() => seen.add(place()))
  watcher.observe(container, { subtree: true, childList: true, characterData: true })
  await arrivesAt('/onboarding?from=mail')
  expect(seen).not.toContain('/new-session?from=mail')
})

test('shows public pages without checking the user', () => {
  // There is no waiting here: a public page must be there after the first render.
  start('/settings/print/preview')
  expect(place()).toBe('/settings/print/preview')
  expect(whoAmI).not.toHaveBeenCalled()
  expect(readUserConfig).not.toHaveBeenCalled()
})

test('does not treat a path as public just because it starts with a public one', async () => {
  // "/settings/print" is public, as is anything below "/settings/print/", but "/settings/printer"
  // shares only its first letters. It must be withheld at first and appear once the user is known.
  start('/settings/printer')
  expect(place()).not.toBe('/settings/printer')
  await arrivesAt('/settings/printer')
})

test('stays on the offline screen without a connection, and retries once automatically', async () => {
  whoAmI.mockReturnValue(noConnection)
  start('/new-session')
  const title = await screen.findByText("You're offline")
  // The first request and one automatic retry make two calls. The count is checked again once the
  // button is enabled, to catch a third.
  await waitFor(() => expect(whoAmI).toHaveBeenCalledTimes(2))
  await waitFor(() =>
    expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Reconnect' }).disabled).toBe(false),
  )
  expect(whoAmI).toHaveBeenCalledTimes(2)

  whoAmI.mockReturnValue(signedIn())
  fireEvent.click(screen.getByRole('button', { name: 'Reconnect' }))
  // Comparing the element itself, not just its text, proves that the screen stays mounted during
  // the retry.
  expect(screen.getByText("You're offline")).toBe(title)
  await arrivesAt('/new-session')
})

// With 401 the refresh yields no tokens, so the session is over. With 403 the refresh succeeds,
// yet whoami still refuses the account, so a new token doesn't help. Neither is a network error,
// which would call for the offline screen.
test.each([
  ['an expired session', 401, null, 'Your session has expired. Please log in again.'],
  [
    'a refused account',
    403,
    { accessToken: 'renewed' },
    'Your account has no access to NalvoScribe. Please log in with another one.',
  ],
])('signs out of %s, and says why instead of "offline"', async (_what, status, tokens, why) => {
  whoAmI.mockReturnValue(answer(status))
  // The fake clock also advances with real time; otherwise the polling of findByText could stall.
  vi.useFakeTimers({ shouldAdvanceTime: true })
  vi.spyOn(getAuthTokens(), 'tryRefresh').mockResolvedValue({ tokens, isNetworkError: false })
  const leave = vi.spyOn(getAuthTokens(), 'logout')
  start('/new-session')
  await screen.findByText(why)
  await act(() => vi.advanceTimersByTimeAsync(2500))
  expect(leave).toHaveBeenCalledOnce()
  expect(screen.queryByText("You're offline")).toBeNull()
})

test('clears the page and reloads it for a different user', async () => {
  // The stored id is that of the user seen before, and whoami now names another one.
  getStorage().session.set('nalvoscribe-user-uuid', 'doctor-1')
  getStorage().local.set('note', 'of the first doctor')
  whoAmI.mockReturnValue(signedIn('doctor-2'))
  const reload = vi.spyOn(window.location, 'replace').mockReturnValue()
  start('/session?id=1')
  await waitFor(() => expect(reload).toHaveBeenCalledOnce())
  // Accepts "/" with or without a query, but not "/session?id=1", which belongs to the first
  // doctor.
  expect(reload.mock.calls[0]?.[0]).toMatch(/^\/($|\?)/)
  expect(getStorage().local.get('note')).toBeNull()
  // The new id must be stored before the reload, or the next start would find a different user
  // again.
  expect(getStorage().session.get('nalvoscribe-user-uuid')).toBe('doctor-2')
  expect(place()).not.toBe('/session?id=1')
})

test('detects a different user after a restart, and clears all of the previous user’s workspaces', async () => {
  const cleaner = vi.fn<(workspaceId: string | undefined) => void>()
  addLocalDataCleaner(cleaner)
  const reload = vi.spyOn(window.location, 'replace').mockReturnValue()
  // A restart loses the session storage but keeps the local storage, so the previous user has to
  // be recognised from the latter.
  const restartAs = (uuid: string, workspace_id: string) => {
    cleanup()
    getStorage().session.clear()
    whoAmI.mockReturnValue(answer(200, { uuid, workspace_id }))
    start('/new-session')
  }
  // The same doctor in a second workspace isn't a different user, so nothing is cleared, but both
  // workspaces must be remembered for later.
  for (const workspace of ['clinic-a', 'clinic-b']) {
    restartAs('doctor-1', workspace)
    await arrivesAt('/new-session')
  }
  expect(cleaner).not.toHaveBeenCalled()

  restartAs('doctor-2', 'clinic-c')
  await waitFor(() => expect(reload).toHaveBeenCalledOnce())
  // Drops calls without a workspace id. The new user's 'clinic-c' must not be among the rest.
  expect(cleaner.mock.calls.flat().filter(Boolean)).toEqual(['clinic-a', 'clinic-b'])
  // Starting again as the same new doctor must not cause a second reload.
  restartAs('doctor-2', 'clinic-c')
  await arrivesAt('/new-session')
  expect(reload).toHaveBeenCalledOnce()
})

test('unmounts the application for good on sign-out', async () => {
  start('/new-session')
  await arrivesAt('/new-session')
  const seen = new Set<unknown>()
  const watcher = new MutationObserver(() => seen.add(place()))
  watcher.observe(document.body, { subtree: true, childList: true })
  await act(clearLocalUserData)
  // A single undefined means that the DOM did change and that the application was absent each time
  // it was looked at, so it was not mounted again.
  expect(Array.from(seen)).toEqual([undefined])
})

test('does not end a recording when whoami returns no user', async () => {
  start('/new-session')
  await arrivesAt('/new-session')
  useAppStore.getState().setSessionV2Content('live', { phase: 'recording' })
  useAppStore.getState().setRecordingSessionId('live')
  whoAmI.mockReturnValue(answer(200, {}))
  // Focusing the window makes the gate ask whoami again, this time with an answer that has no
  // uuid.
  await act(async () => void window.dispatchEvent(new Event('focus')))
  await waitFor(() => expect(whoAmI).toHaveBeenCalledTimes(2))
  // Gives the gate time to react to that answer before the page and the recording are checked.
  await act(async () => {})
  expect(place()).toBe('/new-session')
  expect(useAppStore.getState().sessionV2Ongoing.recording_session_id).toBe('live')
})

test('offers a retry instead of the onboarding when the configuration can’t be loaded', async () => {
  readUserConfig.mockRejectedValue(new Error('No connection'))
  start('/new-session')
  await screen.findByText("Your settings couldn't be loaded")
  // As with whoami, a failed load is repeated once automatically, and then waits for the button.
  await waitFor(() => expect(readUserConfig).toHaveBeenCalledTimes(2))
  await waitFor(() =>
    expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Try again' }).disabled).toBe(false),
  )
  expect(readUserConfig).toHaveBeenCalledTimes(2)
  // From here on the configuration loads, so the click must lead to the requested page and not to
  // the onboarding.
  readUserConfig.mockResolvedValue({ onboarding_step: 'onboarding_completed' })
  await act(async () => fireEvent.click(screen.getByRole('button', { name: 'Try again' })))
  await arrivesAt('/new-session')
})
