/*
 * Runs the request layer as a whole, with only its edges replaced: the transport, the host's
 * `authApi` and the clock. `openPage` loads fresh modules and returns their exports together with
 * the mocks. A test then decides what the service and the token refresh answer, advances the time,
 * and looks at the calls, the store and the telemetry. The groups go from single requests through
 * result objects and expired logins to the clearing of local data.
 */
import 'fake-indexeddb/auto'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { ConnectRefreshResult } from '@bridge/contract.ts'
import type { SessionContent } from '@/core/store'

/**
 * The body is parsed only when `json` is called, so an empty one rejects there and not when the
 * answer is made.
 */
const answer = (status: number, body = '{}') => ({
  status,
  ok: status >= 200 && status < 300,
  json: async () => JSON.parse(body) as unknown,
  text: async () => body,
})

const refreshed = { refreshed: true, isNetworkError: false, authToken: 'new-token', refreshToken: 'r2' }
const refused: ConnectRefreshResult = {
  refreshed: false,
  isNetworkError: false,
  authToken: null,
  refreshToken: null,
}
/**
 * Differs from `refused` in one flag, which decides between a failed call and a sign-out.
 */
const unreachable = { ...refused, isNetworkError: true }

/** A signed-in page under the desktop host, with freshly loaded modules. */
async function openPage(respond: (url: string, init: RequestInit) => unknown = () => answer(200)) {
  // The modules keep state of their own, such as `scheduled` and the registered cleaners. Without
  // the reset and the imports below, it would leak from one test into the next.
  vi.resetModules()
  const host = {
    refreshConnectToken: vi.fn(async (): Promise<ConnectRefreshResult> => refreshed),
    logout: vi.fn(async () => {}),
  }
  vi.stubGlobal('authApi', host)
  const request = await import('@/core/request')
  const { useAppStore } = await import('@/core/store')
  const { telemetry } = await import('@/core/telemetry')
  const { settings } = await import('@/core/settings')
  const hosts = await import('@/core/hosts')
  // The token that requests carry until a refresh replaces it with `new-token`.
  hosts.setHostConfig({ auth_token: 'old-token' })
  const send = vi.fn(
    async (url: string, init: RequestInit = {}) => respond(url, init) as ReturnType<typeof answer>,
  )
  request.setTransport({ request: send })
  // `isRecordingLive` looks at the session being recorded, so the phase is set on `s1` and `s1` is
  // made that session.
  const record = (phase: SessionContent['phase']) => {
    useAppStore.getState().setSessionV2Content('s1', { phase })
    useAppStore.getState().setRecordingSessionId('s1')
  }
  // The `url` names a patient in its query, so that a test can tell whether reports leave the
  // query out.
  return {
    ...request,
    host,
    hosts,
    settings,
    send,
    record,
    store: useAppStore,
    errors: vi.spyOn(telemetry, 'error'),
    logs: vi.spyOn(telemetry, 'log'),
    url: `${hosts.getApiHost()}/voice/api/v2/config/?patient=Asha`,
  }
}

const headers = (init?: RequestInit) => init?.headers as Record<string, string>
const bearer = (init: RequestInit) => headers(init).authorization
/**
 * A service for which the old token has expired: the first attempt gets 401, and a repeat succeeds
 * only if it carries the renewed token.
 */
const onlyNewToken = (_url: string, init: RequestInit) =>
  answer(bearer(init) === 'Bearer new-token' ? 200 : 401)

// With a fake clock, the 2500 ms before a sign-out and the 5000 ms limits can be checked to the
// millisecond. Storage is emptied because fresh modules would restore what an earlier test left
// there.
beforeEach(() => {
  vi.useFakeTimers()
  sessionStorage.clear()
  localStorage.clear()
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

describe('apiFetch', () => {
  it('shares one refresh among concurrent 401s, and retries each call once', async () => {
    const page = await openPage(onlyNewToken)
    const responses = await Promise.all([1, 2, 3].map(() => page.apiFetch(page.url)))
    expect(responses.map((response) => response.status)).toEqual([200, 200, 200])
    expect(page.host.refreshConnectToken).toHaveBeenCalledOnce()
    // Three first attempts and three repeats. The first 401s are not reported, since each repeat
    // starts a new report.
    expect(page.send).toHaveBeenCalledTimes(6)
    expect(page.errors).not.toHaveBeenCalled()
  })

  it('signs out once when the refresh is refused', async () => {
    const page = await openPage(() => answer(401))
    page.host.refreshConnectToken.mockResolvedValue(refused)
    // All three calls reach `handleAuthDead`, but `scheduled` lets only the first one set the
    // timer.
    const failures = await Promise.all(
      [1, 2, 3].map(() => page.apiFetch(page.url).catch((error: Error) => error.message)),
    )
    expect(failures).toEqual(Array(3).fill('Unable to refresh user token'))
    // No repeats here: a refused refresh throws before a second attempt.
    expect(page.send).toHaveBeenCalledTimes(3)
    expect(page.store.getState().warningMessage).toBe('Your session has expired. Please log in again.')
    // One millisecond before the sign-out is due. The long wait after it would also reveal a
    // second one.
    await vi.advanceTimersByTimeAsync(2499)
    expect(page.host.logout).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(10_000)
    expect(page.host.logout).toHaveBeenCalledOnce()
  })

  it('fails without signing out when the refresh hits a network error', async () => {
    const page = await openPage(() => answer(401))
    page.host.refreshConnectToken.mockResolvedValue(unreachable)
    await expect(page.apiFetch(page.url)).rejects.toThrow('Unable to refresh user token')
    // The two ways differ on purpose of their return type: `apiFetch` rejects, while a result
    // object with its 401 is handed back. Neither warns the doctor, because `handleAuthDead`
    // returns early after a network error.
    expect(await page.withAuthRetry(async () => ({ status_code: 401 }), 'test')).toEqual({ status_code: 401 })
    await vi.advanceTimersByTimeAsync(10_000)
    expect(page.store.getState().warningMessage).toBeUndefined()
    expect(page.host.logout).not.toHaveBeenCalled()
  })

  it('sends the token to the maker only, and keeps headers that the caller set', async () => {
    const page = await openPage()
    const { agentHost, makerDomain } = page.settings
    // The first three URLs belong to the maker: the API host, the agent host and an unlisted
    // subdomain. The others only resemble such URLs: the domain as the start of a longer one, as
    // an ending without a dot before it, and a host name within the query.
    for (const [url, token] of [
      [page.url, 'Bearer old-token'],
      [`${agentHost}/summary`, 'Bearer old-token'],
      [`https://new-service.${makerDomain}/x`, 'Bearer old-token'],
      [`https://${makerDomain}.example.org/x`, undefined],
      [`https://evil${makerDomain}/x`, undefined],
      ['https://example.org/?next=localhost', undefined],
    ] as const) {
      await page.apiFetch(url)
      // The URL is compared too, so that a failure shows which row it was.
      expect([url, headers(page.send.mock.lastCall?.[1]).authorization]).toEqual([url, token])
    }
    // Names in capitals must match the ones that the request layer would add; otherwise both forms
    // would be sent.
    await page.apiFetch(page.url, {
      headers: [
        ['Authorization', 'Mine'],
        ['Client-ID', 'other'],
      ],
    })
    expect(page.send.mock.lastCall?.[1]?.headers).toEqual({ authorization: 'Mine', 'client-id': 'other' })
  })

  it('rejects immediately on abort, even if the transport can’t abort', async () => {
    // The transport never answers, so only the abort can settle the call.
    const page = await openPage(() => new Promise(() => {}))
    const stop = new AbortController()
    const call = page.apiFetch(page.url, { signal: stop.signal }).catch((error: unknown) => error)
    // A caller may give its own reason, and the result must still be recognised as an abort.
    stop.abort(new Error('another reason'))
    expect(page.isAbortError(await call)).toBe(true)
    expect(page.errors).not.toHaveBeenCalled()
  })

  it('reports failed and slow calls, without the query', async () => {
    let takes = 0
    let status = 500
    // The service moves the clock itself while answering, so the call seems to take `takes`
    // milliseconds.
    const page = await openPage(async () => {
      await vi.advanceTimersByTimeAsync(takes)
      return answer(status)
    })
    // The method is given in small letters and reported in capitals.
    await page.apiFetch(page.url, { method: 'post' })
    const [error, context] = page.errors.mock.lastCall!
    expect((error as Error).message).toBe('API call failed: POST /voice/api/v2/config/ 500')
    expect(context).toMatchObject({ domain: 'api', component: 'voice_api', extra: { is_retry: false } })
    status = 200
    // The loop assigns the outer `takes`, which the service reads. Only 5001 is above the limit,
    // so one log is expected for two calls.
    for (takes of [5000, 5001]) await page.apiFetch(page.url)
    expect(page.logs).toHaveBeenCalledOnce()
    expect(page.logs.mock.lastCall![0]).toMatchObject({
      name: 'slow_api_call',
      properties: { duration_ms: 5001 },
    })
  })
})

describe('withAuthRetry', () => {
  // `results` are the answers in order, and their number is also the number of calls expected. The
  // rows hold the status in `status_code`, `code` or `error.httpStatus`, so that each field is
  // read. Without a `refresh`, the token is renewed.
  it.each([
    { name: 'a 403 is not repeated', results: [{ status_code: 403 }], signsOut: false },
    {
      name: 'a 403 of a dead login ends the session',
      results: [{ status_code: 403 }],
      refresh: refused,
      signsOut: true,
    },
    { name: 'a 401 is repeated once', results: [{ code: 401 }, { code: 200 }], signsOut: false },
    {
      name: 'a second 401 ends the session',
      results: [{ error: { httpStatus: 401 } }, { error: { httpStatus: 401 } }],
      signsOut: true,
    },
    { name: 'a missing answer is handed on', results: [{ status_code: 0 }], signsOut: false },
  ])('$name', async ({ results, refresh = refreshed, signsOut }) => {
    const page = await openPage()
    page.host.refreshConnectToken.mockResolvedValue(refresh)
    // The running call is already recorded in `mock.calls`, so the first one reads index 0.
    const call = vi.fn(async () => results[call.mock.calls.length - 1])
    // The last answer is handed on as the same object, even when it ends the login.
    expect(await page.withAuthRetry(call, 'test')).toBe(results.at(-1))
    expect(call).toHaveBeenCalledTimes(results.length)
    await vi.advanceTimersByTimeAsync(2500)
    expect(page.host.logout).toHaveBeenCalledTimes(signsOut ? 1 : 0)
  })
})

describe('an expired session', () => {
  // A paused recording counts as live too. `handleAuthDead` then returns before it sets a warning,
  // so there is none to take back.
  it.each(['recording', 'paused'] as const)('does not sign out while the session is %s', async (phase) => {
    const page = await openPage()
    page.record(phase)
    page.handleAuthDead()
    await vi.advanceTimersByTimeAsync(2500)
    expect(page.store.getState().warningMessage).toBeUndefined()
    expect(page.host.logout).not.toHaveBeenCalled()
  })

  it('does not sign out when a recording starts during the warning', async () => {
    const page = await openPage()
    page.handleAuthDead()
    await vi.advanceTimersByTimeAsync(1000)
    // The recording starts 1000 ms into the delay of 2500 ms. The check is made again when the
    // timer fires, which cancels the sign-out and removes the warning.
    page.record('recording')
    await vi.advanceTimersByTimeAsync(5000)
    expect(page.host.logout).not.toHaveBeenCalled()
    expect(page.store.getState().warningMessage).toBeUndefined()
  })

  it('waits for a recording to finish ending, but not for failed uploads', async () => {
    const page = await openPage()
    page.record('processing')
    // While this work runs, `ending` is above 0, and `handleAuthDead` returns without setting a
    // timer.
    const end = page.keepSignedInDuring(() => new Promise<void>((resolve) => setTimeout(resolve, 4000)))
    page.handleAuthDead()
    // 4000 ms is well past the delay of 2500 ms, so a timer set by mistake would have signed out
    // by now.
    await vi.advanceTimersByTimeAsync(4000)
    await end
    expect(page.host.logout).not.toHaveBeenCalled()
    // A failed session no longer counts as live, so the same call now leads to a sign-out.
    page.record('error')
    page.handleAuthDead()
    await vi.advanceTimersByTimeAsync(2500)
    expect(page.host.logout).toHaveBeenCalledOnce()
  })
})

describe('a sign-out', () => {
  const databases = async () => (await indexedDB.databases()).map((database) => database.name)
  // Creates the database if it is missing. The connection is closed again, since an open one would
  // block the deletion.
  const openDatabase = (name: string) =>
    new Promise<void>((resolve) => {
      const opening = indexedDB.open(name)
      opening.onsuccess = () => {
        opening.result.close()
        resolve()
      }
    })

  it('clears all of the doctor’s data, even when offline', async () => {
    // The database work needs real time to pass, and this test does not advance a clock for it.
    vi.useRealTimers()
    await openDatabase('MorvaneProfilesDB')
    await openDatabase('ScribeAudioChunksDB')
    // Status 0 with an empty body stands for a service that can't be reached.
    const page = await openPage(() => answer(0, ''))
    const store = page.store.getState()
    store.setLoggedInUserDetails({ 'b-id': 'workspace-1' })
    store.setSelectedMicrophone({ deviceId: 'm', label: 'Desk' })
    store.setSessionV2Content('s1', {
      patient_details: { oid: 'p1', username: 'Asha', age: 40, biologicalSex: 'F' },
    })
    localStorage.setItem('anything', 'Asha')
    const listener = vi.fn()
    page.addLocalDataCleaner(listener)

    await page.logout()
    // Neither a store change after the sign-out nor the hiding of the page may write the doctor's
    // data back to storage.
    page.store.getState().setSessionV2Content('s1', { user_status: 'late answer' })
    window.dispatchEvent(new Event('pagehide'))

    // The cleaner gets the workspace that was signed in, although the store is emptied by the same
    // sign-out.
    expect(listener).toHaveBeenCalledWith('workspace-1')
    expect(sessionStorage.length + localStorage.length).toBe(0)
    expect(page.store.getState().selectedMicrophone).toBeNull()
    // Deletions are requested but not awaited by the clearing, so the databases may vanish a
    // little later.
    await vi.waitFor(async () => expect(await databases()).toEqual([]), 15_000)
    expect(page.host.logout).toHaveBeenCalledOnce()
  })

  // The second check fails instead of answering. That counts as unsent audio, since deleting it
  // could not be undone.
  it.each([
    ['is not sent yet', () => true],
    ['may be missing at the service', () => Promise.reject(new Error('unknown'))],
  ])('keeps recorded audio that %s', async (_name, check) => {
    vi.useRealTimers()
    await openDatabase('ScribeAudioChunksDB')
    const page = await openPage()
    page.setUnsentAudioCheck(check)
    const deleted = vi.spyOn(indexedDB, 'deleteDatabase')
    await page.logout()
    // The full list of deletions is compared: the patient directory goes, and the audio database
    // is not even asked for.
    expect(deleted.mock.calls).toEqual([['MorvaneProfilesDB']])
  })

  // A cleaner that takes 1000 ms is waited for in full. One that takes 60,000 ms is given up after
  // 5000 ms, the limit for each clearing step.
  it.each([
    ['until a feature has cleared its database', 1000, 1000],
    ['not for ever for a database that hangs', 60_000, 5000],
  ])('waits %s', async (_name, takes, leavesAfter) => {
    const page = await openPage()
    page.addLocalDataCleaner(() => new Promise((resolve) => setTimeout(resolve, takes)))
    // Not awaited, because it can only finish once the clock is advanced below.
    void page.logout()
    // Stops one millisecond early, so the next step proves the exact moment of leaving.
    await vi.advanceTimersByTimeAsync(leavesAfter - 1)
    expect(page.host.logout).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(1)
    expect(page.host.logout).toHaveBeenCalledOnce()
  })

  it('does not wait for a service that never responds', async () => {
    const page = await openPage(() => new Promise(() => {}))
    const signedOut = page.logout()
    // Awaiting the sign-out before this would hang, as its time limit runs on the fake clock.
    await vi.advanceTimersByTimeAsync(5000)
    await signedOut
    expect(page.host.logout).toHaveBeenCalledOnce()
  })
})
