/*
 * Tests the React binding together with the records client, its local database and the caches,
 * through sign-out, token renewal, a change of patient, offline work and bursts of changes. The
 * database is a fake IndexedDB, installed by the first import. Client, database and session
 * storage outlive a single test, so the hook after each one resets workspace b1. The first test
 * expects no database at all, so it has to run before those that open one.
 */
import 'fake-indexeddb/auto'
import { act, cleanup, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { useAppStore } from '@/core/store'
import { MedicalRecordsClient } from '../../client'
import { storeChanged } from '../../client/db/changes'
import { recordsDb } from '../../client/db/records-db'
import { resetRecordsClient } from '../../reset-records-client'
import { toRecordView } from '../model/view-models'
import { trendToCells } from '../smart/readings'
import { getRecordsClient, initRecordsClient, onRecordsChanged } from './kit-client'
import { SdkProvider } from './provider'
import { useRecordsStore, useSdk } from './sdk-context'
import { readVitalTrend, writeVitalTrend } from './trend-cache'
import { useCases } from './use-cases'
import { createRecordsViewStore } from './view-store'

afterEach(async () => {
  cleanup()
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  await resetRecordsClient('b1')
})

it('clears a workspace at sign-out without a client, and creates no database for that', async () => {
  await resetRecordsClient('b1')
  expect(await indexedDB.databases()).toEqual([])

  const row = { oid: 'p1', caseName: '', status: 'A', createdAt: 0, isRemoteCreated: true }
  // One case for each of two workspaces, so that the reset of b1 also has to prove that it spares
  // b2.
  await recordsDb.upsertCases([{ id: 'b1' }, { id: 'b2' }], ({ id }) => ({
    ...row,
    caseID: id,
    bid: id,
    isArchived: false,
    isEdited: false,
  }))
  writeVitalTrend('b1', 'p1', 'hb', [])
  await resetRecordsClient('b1')
  expect(await recordsDb.getAllCases()).toMatchObject([{ bid: 'b2' }])
  expect(readVitalTrend('b1', 'p1', 'hb')).toBeNull()
})

it('passes a token only once, so that it never replaces a renewed one', () => {
  const setAuthToken = vi.spyOn(MedicalRecordsClient.prototype, 'setAuthToken')
  const provider = (accessToken: string, key: number) => (
    <SdkProvider key={key} config={{ accessToken }} bid="b1" patientId="p1">
      content
    </SdkProvider>
  )
  const { rerender } = render(provider('old', 1))
  // The same key only rerenders, while key 2 mounts a new provider. The old token must not be
  // passed again even by that new mount, so what was passed has to be remembered outside the
  // component.
  for (const next of [provider('old', 1), provider('old', 2), provider('new', 2)]) rerender(next)
  expect(setAuthToken.mock.calls).toEqual([['old'], ['new']])
})

it('leaves nothing of one patient open for the next, and shows no content without one', () => {
  // `useState` keeps the first patient for as long as the component lives, so "Opened for p2" can
  // appear only if the content was mounted afresh.
  const Content = () => `Opened for ${useState(useSdk().patientId)[0]}`
  const provider = (patientId: string) => (
    <SdkProvider config={{}} bid="b1" patientId={patientId}>
      <Content />
    </SdkProvider>
  )
  const { rerender } = render(provider('p1'))
  rerender(provider('p2'))
  screen.getByText('Opened for p2')
  rerender(provider(''))
  screen.getByText('No patient selected')
})

it('shows a care context that was made offline, and sends it when the page is online again', async () => {
  // `fetch` rejects with a TypeError when the network fails, so this stands for being offline.
  const fetched = vi.fn<typeof fetch>().mockRejectedValue(new TypeError('Failed to fetch'))
  vi.stubGlobal('fetch', fetched)
  function Cases() {
    const { createCase } = useCases()
    const { byId, status } = useRecordsStore((state) => state.cases)
    return (
      <button onClick={() => void createCase({ display_name: 'Visit' })}>
        {status}: {[...byId.values()].map(({ name }) => name)}
      </button>
    )
  }
  useAppStore.setState({ loggedInUserDetails: { 'b-id': 'b1' } })
  render(
    <SdkProvider config={{}} bid="b1" patientId="p1">
      <Cases />
    </SdkProvider>,
  )
  ;(await screen.findByText('fresh:', {}, { timeout: 5000 })).click()
  await screen.findByText('fresh: Visit', {}, { timeout: 5000 })

  // A new response for each call, because a body can be read only once.
  fetched.mockImplementation(async () => new Response('{}'))
  await act(() =>
    vi.waitUntil(async () => {
      // `waitUntil` repeats this until no case is pending, so the event may fire several times.
      window.dispatchEvent(new Event('online'))
      return (await getRecordsClient().getPendingCounts()).cases === 0
    }, 5000),
  )
})

it('rereads a few times during a flood of changes and once after it, but never after a reset', async () => {
  initRecordsClient({}, 'p1')
  // Microtasks and `setImmediate` stay real, so the reset awaited below can still finish. `Date`
  // moves along with the timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  let changes = 0
  const seen: number[] = []
  const stop = onRecordsChanged('documents:changed', async () => seen.push(changes))
  // 2000 changes, 10 ms apart, make 20 seconds of simulated time, in which fewer than 10 rereads
  // are allowed. Each reread stores the count it saw, so a last entry of 2000 proves that one
  // followed the final change.
  while (changes < 2000) {
    changes++
    storeChanged.records.emit()
    vi.advanceTimersByTime(10)
  }
  vi.advanceTimersByTime(5000)
  expect(seen.length).toBeLessThan(10)
  expect(seen.at(-1)).toBe(2000)

  seen.length = 0
  // A thumbnail alone must cause no reread. The plain change after it is still waiting when the
  // reset comes, and must be dropped with it.
  storeChanged.records.emit('thumbnail')
  vi.advanceTimersByTime(5000)
  storeChanged.records.emit()
  await resetRecordsClient()
  vi.advanceTimersByTime(5000)
  expect(seen).toEqual([])
  stop()
})

it('notifies only of records that changed, and keeps the objects of the others', () => {
  const store = createRecordsViewStore('b1', 'p1')
  // With equal document dates the upload date decides, so "new" comes before "old".
  const document_date = 1 // Two of one day
  const list = (source?: string) => [
    toRecordView({ document_id: 'old', upload_date: 1, metadata: { document_date, tags: ['a'] } }),
    toRecordView({ document_id: 'new', upload_date: 2, metadata: { document_date }, source }),
  ]
  store.getState().records.setAll(list())
  const before = store.getState()
  // These are newly built but equal records. The state must stay the same object, or subscribers
  // would be notified for nothing.
  before.records.setAll(list())
  expect(store.getState()).toBe(before)

  before.records.setAll(list('scribe'))
  const { ids, byId } = store.getState().records
  expect(ids).toEqual(['new', 'old'])
  // The order didn't change, so the list of ids keeps its identity although one record was
  // replaced.
  expect(ids).toBe(before.records.ids)
  expect(byId.get('old')).toBe(before.records.byId.get('old'))
  expect(byId.get('new')!.source).toBe('scribe')
})

it('caches the trends of 200 vitals with their units', () => {
  // A damaged cache must not stop later writes.
  sessionStorage.setItem('mr-vital-trend-cache', 'not JSON')
  const cells = trendToCells({ unit: 'g/L', vitals_info: [{ val: 105 }] }, '', 2)
  // Fills the cache with 200 entries: `vital-0` and `vital-1` for p1, the other 198 for p2.
  for (let i = 0; i < 200; i++) writeVitalTrend('b1', i < 2 ? 'p1' : 'p2', `vital-${i}`, cells)
  // Rewriting an existing entry adds none, so nothing may be pushed out.
  writeVitalTrend('b1', 'p2', 'vital-5', cells)
  expect(readVitalTrend('b1', 'p1', 'vital-0')).toEqual(cells)

  // The 201st entry pushes out `vital-0`, the oldest written, even though it was read just before.
  // `vital-1` stays.
  writeVitalTrend('b1', 'p2', 'one-more', cells)
  expect(readVitalTrend('b1', 'p1', 'vital-0')).toBeNull()
  expect(readVitalTrend('b1', 'p1', 'vital-1')).toEqual(cells)
  // The patient is part of the key: what was written for p2 is not found for p1.
  expect(readVitalTrend('b1', 'p1', 'one-more')).toBeNull()
})
