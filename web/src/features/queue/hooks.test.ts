/*
 * Runs the queue hooks against mocks of Firestore, the sign-in, the token request and the patient
 * lookup. Subscriptions made by the code land in `listeners`, through which a test delivers
 * snapshots or errors as the database would. Tests that depend on sign-in or store state reload
 * the modules first, because that state lives at module level.
 */
import { act, cleanup, renderHook, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'

interface Listener {
  next: (snapshot: object) => void
  fail: (error: Error) => void
  filters: unknown[][]
}
/**
 * Vitest moves `vi.mock` calls above the imports, so whatever their factories use must be hoisted
 * too.
 */
const listeners = vi.hoisted(() => [] as Listener[])
const getDocs = vi.hoisted(() => vi.fn(async (_filters: unknown[][]) => ({ docs: [] })))
const fetchToken = vi.hoisted(() => vi.fn<() => Promise<object>>())
const fetchPatientsBulk = vi.hoisted(() => vi.fn<(oids: string[]) => Promise<object[]>>())

vi.mock('firebase/firestore', () => ({
  // A query is just the array of its parts. The empty arrays fill the places no test looks at, and
  // the `where` triples can be searched.
  collection: () => [],
  orderBy: () => [],
  where: (...filter: unknown[]) => filter,
  query: (...filters: unknown[]) => filters,
  doc: (_db: object, _collection: string, id: string) => id,
  // The id doubles as the appointment's time, so a test picks the day by the id it opens.
  getDoc: async (id: string) => ({ data: () => ({ full_date: Date.parse(id) }) }),
  getDocs,
  onSnapshot: (filters: unknown[][], _options: object, next: Listener['next'], fail: Listener['fail']) => {
    listeners.push({ filters, next, fail })
    return () => {}
  },
}))
vi.mock('@/core/realtime', () => ({
  getFirestoreDb: async () => ({}),
  signInWithFirebaseToken: async () => ({ uid: 'd' }),
  // Reports "signed out" at once, which is what starts the first sign-in.
  onFirebaseAuthChange: (listener: (user: null) => void) => (listener(null), () => {}),
}))
vi.mock('@/core/request', async (original) => ({ ...(await original<object>()), apiResult: fetchToken }))
vi.mock('@/features/patient', () => ({ fetchPatientsBulk }))

async function openQueue() {
  // The user and the count of failed attempts would otherwise carry over from the previous test.
  // The imports must follow the reset, so that the test and the hook share one store.
  vi.resetModules()
  const { useAppStore } = await import('@/core/store')
  const { useAppointments } = await import('.')
  useAppStore.setState({ loggedInUserDetails: { oid: 'd', 'b-id': 'w' } })
  return renderHook(() => useAppointments({ statuses: ['BK'] }))
}
/**
 * Subscribing goes through several awaits and dynamic imports, so the listener appears some time
 * after the render.
 */
const listener = (index: number) => vi.waitUntil(() => listeners[index], 10_000)
const emptySnapshot = (fromCache: boolean) => ({
  empty: true,
  docs: [],
  docChanges: () => [],
  metadata: { fromCache },
})
const goOnline = () => act(() => void window.dispatchEvent(new Event('online')))

beforeEach(() => {
  listeners.length = 0
  fetchToken.mockReset().mockResolvedValue({ ok: true, data: { token: 't' } })
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

it('accepts an empty list only from the server, and keeps its query across renders', async () => {
  const { result, rerender } = await openQueue()
  const { next } = await listener(0)
  next(emptySnapshot(true))
  await waitFor(() => expect(result.current.error).toMatch(/reach the queue/))
  expect(result.current.isLoaded).toBe(false)

  // The render callback passes a new `statuses` array each time. A comparison by identity would
  // subscribe again and leave two listeners.
  rerender()
  next(emptySnapshot(false))
  await waitFor(() => expect(result.current).toMatchObject({ error: null, loading: false, isLoaded: true }))
  expect(listeners).toHaveLength(1)
})

it('signs in again whenever the network comes back', async () => {
  fetchToken.mockResolvedValue({ ok: false })
  const { result } = await openQueue()
  // Sign-in stops after three failures in a row. The fourth and fifth requests are sent only
  // because each return of the network resets that count.
  for (let failures = 1; failures <= 4; failures++) {
    await waitFor(() => expect(result.current.error).toBe('Firebase auth failed: No Firebase token received'))
    if (failures === 4) fetchToken.mockResolvedValue({ ok: true, data: { token: 't' } })
    goOnline()
    await waitFor(() => expect(fetchToken).toHaveBeenCalledTimes(failures + 1))
  }
  await listener(0)
})

it('signs in again by itself after a failed request', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  fetchToken.mockResolvedValueOnce({ ok: false })
  await openQueue()
  await vi.waitFor(() => expect(fetchToken).toHaveBeenCalled())
  // The retry is due 10 seconds after the failure, so 15 seconds cover it. It succeeds, and no
  // further one is scheduled.
  await vi.advanceTimersByTimeAsync(15_000)
  expect(fetchToken).toHaveBeenCalledTimes(2)
})

it('signs in again once after a permission error, and shows a second one', async () => {
  const { result } = await openQueue()
  const refusal = new Error('Missing or insufficient permissions.')
  ;(await listener(0)).fail(refusal)
  const second = await listener(1)
  // The first refusal only leads to a new token and a second subscription. No list has arrived in
  // between, so the next refusal is shown instead of starting another round.
  expect(result.current.error).toBeNull()
  second.fail(refusal)
  await waitFor(() => expect(result.current.error).toBe(refusal.message))
  expect(fetchToken).toHaveBeenCalledTimes(2)
})

it('moves on to the next day after a sleep over midnight', async () => {
  // Month 2 is March: the queue opens on the 5th at 23:00 and wakes on the 6th at 8:00. Only
  // `Date` is faked, so waiting still works, and the focus event prompts the check of the day.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 5, 23) })
  await openQueue()
  await listener(0)
  vi.setSystemTime(new Date(2026, 2, 6, 8))
  act(() => void window.dispatchEvent(new Event('focus')))
  expect((await listener(1)).filters).toContainEqual(['full_date', '>=', new Date(2026, 2, 6)])
})

it('retries patients whose lookup failed, but not those who do not exist', async () => {
  const { usePatientsBulk } = await import('.')
  // The first lookup rejects, so both patients are "failed". The second finds only "a", which
  // makes "b" "not-found". The empty oid is never asked for.
  fetchPatientsBulk.mockRejectedValueOnce(new Error('down')).mockResolvedValue([{ oid: 'a' }])
  const { result } = renderHook(() => usePatientsBulk(['a', 'b', '']))
  await waitFor(() => expect([...result.current.values()]).toEqual(['failed', 'failed']))
  goOnline()
  await waitFor(() => expect([...result.current.values()]).toEqual([{ oid: 'a' }, 'not-found']))
  goOnline()
  // The second return of the network adds no call, since nothing is "failed" any more.
  expect(fetchPatientsBulk.mock.calls).toEqual([[['a', 'b']], [['a', 'b']]])
})

it('shows a patient as the doctor has corrected them', async () => {
  vi.resetModules()
  const { useAppStore } = await import('@/core/store')
  const { usePatientsBulk } = await import('.')
  fetchPatientsBulk.mockResolvedValue([{ oid: 'a', fullName: 'Ravi', age: 64, gender: 'M', wid: 'w' }])
  const { result } = renderHook(() => usePatientsBulk(['a']))
  await waitFor(() => expect(result.current.size).toBe(1))
  const corrected = { oid: 'a', username: 'Ravi Sample', age: 46, biologicalSex: '', mobile: '9000000001' }
  act(() => useAppStore.getState().setPatientByOid('a', corrected))
  act(() => useAppStore.getState().clearStore())
  // The empty `biologicalSex` makes `gender` undefined, which `toEqual` treats as absent, so the
  // old "M" must be gone. `wid` is not part of a correction and stays.
  expect(result.current.get('a')).toEqual({
    oid: 'a',
    wid: 'w',
    fullName: 'Ravi Sample',
    age: 46,
    mobile: '9000000001',
  })
})

it("looks for waiting patients in the opened card's queue if that is of a later day, and otherwise in today's", async () => {
  vi.useFakeTimers({ now: new Date('2026-12-27T18:00'), toFake: ['Date'] })
  const { readWaitingAppointments } = await import('.')
  for (const opened of ['2026-12-26T09:00', '2026-12-27T09:00', '2026-12-28T09:00'])
    await readWaitingAppointments(opened)
  // The start of the day is the value in the `>=` filter of each query.
  const starts = getDocs.mock.calls.map(([filters]) => filters.find(([, operator]) => operator === '>=')?.[2])
  // It is the 27th: a card of the 26th falls back to today, and only the card of the 28th moves
  // the day.
  expect(starts).toEqual(['27', '27', '28'].map((day) => new Date(`2026-12-${day}T00:00`)))
})
