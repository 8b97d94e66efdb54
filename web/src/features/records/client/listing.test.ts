// @vitest-environment node
import { photoFile } from '@services/sample/records/files.ts'
import { afterEach, expect, it, vi } from 'vitest'
import { DOCS, ids, idsOf, john, meera, ravi, setUpRecords } from './client.testing'

afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

it('lists every page once, and then asks only for what has changed', async () => {
  const { client, store, requests } = await setUpRecords()
  store.pageSize = 4
  // The second call waits for the first and then sends a request of its own, which asks only for
  // later changes.
  const [first, second] = await Promise.all([client.listDocuments(ravi), client.listDocuments(ravi)])
  expect(first).toHaveLength(10)
  expect(idsOf(second)).toEqual(idsOf(first))
  expect(first.find((record) => record.document_id === ids.labReport)).toMatchObject({
    is_smart: true,
    total_vitals: 13,
    cases: [ids.reviewCase],
    metadata: { title: 'Blood tests' },
  })
  // The prescription is the most recently updated record, so its time is where the next listing
  // starts.
  const newest = store.records.get(ids.prescription)!.updatedAt
  // Ten records at four to a page need offsets 0, 4 and 8. The fourth request belongs to the
  // second call.
  expect(requests('GET', DOCS).map(({ path }) => path.slice(DOCS.length))).toEqual([
    '',
    '?offset=4',
    '?offset=8',
    `?u_at__gt=${newest}`,
  ])
})

it('lists linked patients, and asks about their records under their own id', async () => {
  const { client, requests } = await setUpRecords()
  expect(await client.listDocuments({ ...john, linkedPatientIds: [meera.patientId] })).toHaveLength(2)
  await client.describeDocument({ ...john, documentId: 'sample-meera-vaccination' })
  // John asked, but the request carries Meera's id: the earlier listing told the client whose
  // record it is.
  expect(requests('GET', 'vaccination')[0]!.headers['x-pt-id']).toBe(meera.patientId)
})

it('filters the cached list', async () => {
  const { client } = await setUpRecords()
  await client.listDocuments(ravi)
  const list = async (filter: object) => idsOf(await client.listLocalDocuments({ ...ravi, filter }))
  // Both conditions must hold, and the file type matches regardless of case: "img" finds files
  // that the service calls "IMG".
  expect(await list({ tags: ['cardiology'], fileType: 'img' })).toEqual([ids.photos])
  expect(await list({ caseId: ids.reviewCase, documentType: 'lr' })).toEqual([ids.labReport])
  expect(await client.getAllTags(ravi)).toEqual(['cardiology', 'scribe'])
})

it('fails when it has neither a response nor a cached record, and otherwise returns the cache', async () => {
  const { client, goOffline, goOnline, errors } = await setUpRecords()
  goOffline()
  await expect(client.listDocuments(ravi)).rejects.toMatchObject({ name: 'NalvoCareApiError' })
  // Unlike the records, the cases come back as an empty list when offline with nothing cached.
  // Both failures are still reported, hence the two errors.
  expect(await client.listCases(ravi)).toEqual([])
  expect(errors).toHaveLength(2)

  goOnline()
  await client.listDocuments(ravi)
  goOffline()
  const onStale = vi.fn()
  // With records in the cache the same failure no longer rejects. The caller gets the ten cached
  // records and learns through onStale that they may be outdated.
  expect(await client.listDocuments({ ...ravi, onStale })).toHaveLength(10)
  expect(onStale.mock.calls[0]![0]).toHaveLength(10)
})

it('stores nothing from an interrupted listing, so that the older pages are not skipped later', async () => {
  const { client, store, services } = await setUpRecords()
  store.pageSize = 4
  // The first page of four arrives and the second fails. Had the first been stored, its newest
  // update time would become the starting point of the next listing, and the six older records
  // would never be asked for.
  services.fail({ path: 'offset=4', status: 502, times: 1 })
  await expect(client.listDocuments(ravi)).rejects.toThrow('Request failed with status 502')
  expect(await client.listDocuments(ravi)).toHaveLength(10)
})

it('fails a waiting list together with one that got no response, so that a retry waits for neither', async () => {
  const { client, services, requests } = await setUpRecords()
  services.fail({ path: DOCS, drop: true })
  await Promise.allSettled([client.listDocuments(ravi), client.listDocuments(ravi)])
  // One request for two calls: the second was waiting for the first and failed with it, instead of
  // trying the dead connection again.
  expect(requests('GET', DOCS)).toHaveLength(1)
  services.clearFaults()
  expect(await client.listDocuments(ravi)).toHaveLength(10)
})

it('reports a failed refresh even if there is a cached list, and any other failure on request', async () => {
  const { client, goOffline } = await setUpRecords()
  await client.listDocuments(ravi)
  goOffline()
  // failsIfStale turns the silent fallback to the cache into a rejection, even though ten records
  // are cached.
  await expect(client.listDocuments({ ...ravi, failsIfStale: true })).rejects.toThrow()
  await expect(client.refreshDocumentSource(ravi)).rejects.toThrow()
})

it('does not mistake a non-JSON page for an empty list', async () => {
  const { client, services } = await setUpRecords()
  // A guest network can answer any request with its own sign-in page and status 200, so the status
  // alone does not prove that a list arrived.
  services.fail({ path: DOCS, status: 200, body: '<html>Sign in to the guest network</html>' })
  await expect(client.listDocuments(ravi)).rejects.toThrow('without a list')
})

it('stops paging at a repeated token', async () => {
  const { client, services, requests } = await setUpRecords()
  const items = [{ record: { item: { document_id: 'a' } } }]
  // Every answer carries the same token. The first request has none, the second sends "again" and
  // gets it back, and there paging ends. The record came twice but is listed once.
  services.fail({ path: DOCS, status: 200, body: { items, next_token: 'again' } })
  expect(idsOf(await client.listDocuments(john))).toEqual(['a'])
  expect(requests('GET', DOCS)).toHaveLength(2)
})

it('does not let a listing by file type hide older records from later listings', async () => {
  const { client } = await setUpRecords()
  // Three of the ten records match. If this partial listing set the starting point for later ones,
  // the next call would skip older records that were never fetched.
  expect(await client.listDocuments({ ...ravi, filter: { fileType: 'PDF' } })).toHaveLength(3)
  expect(await client.listDocuments(ravi)).toHaveLength(10)
})

it('does not undo a deletion or an edit that was confirmed while the list was in flight', async () => {
  const { client, holdResponse } = await setUpRecords()
  await client.listDocuments(ravi)
  const response = holdResponse(DOCS)
  const listing = client.listDocuments({ ...ravi, forceRefresh: true })
  // The answer has to exist before the deletion and the edit are made. Otherwise it could already
  // reflect them, and the test would prove nothing.
  await response.arrived
  await client.deleteDocument({ ...ravi, documentId: ids.letter })
  await client.editDocument({ ...ravi, documentId: ids.photos, data: { documentType: 'op', tags: ['ecg'] } })
  response.release()

  const records = await listing
  expect(idsOf(records)).not.toContain(ids.letter)
  // The tags are compared as a whole, so the old "cardiology" tag must be gone and not merely
  // joined by the new one.
  expect(records.find((record) => record.document_id === ids.photos)).toMatchObject({
    document_type: 'op',
    metadata: { tags: ['ecg'] },
  })
})

it('keeps nothing from a listing that arrives after sign-out', async () => {
  const { client, holdResponse } = await setUpRecords()
  const response = holdResponse(DOCS)
  const listing = client.listDocuments(ravi)
  await response.arrived
  await client.clearDbForBid(ravi.bid)
  response.release()
  // The late answer is dropped and the call resolves to an empty list instead of failing. Storing
  // it would bring back a signed-out user's records.
  expect(await listing).toEqual([])
})

it('downloads six thumbnails at a time, and creates one URL for each', async () => {
  const { client, addToService } = await setUpRecords()
  for (let i = 0; i < 20; i++) addToService(`photo-${i}`, { files: [photoFile(`Photo ${i}`, 6)] })
  const realFetch = globalThis.fetch
  let [running, most] = [0, 0]
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    // Counts each fetch from its start until it settles, failed ones included, and keeps the
    // highest number seen at once.
    most = Math.max(most, ++running)
    return realFetch(url, init).finally(() => running--)
  })
  await client.listDocuments(john)
  const thumbnails = async () =>
    (await client.listLocalDocuments(john)).map((one) => one.metadata!.thumbnail!)
  // A thumbnail has the service's link until its image is stored, and a blob: URL from then on.
  await vi.waitUntil(async () => (await thumbnails()).every((url) => url.startsWith('blob:')), 10_000)
  expect(most).toBe(6)
  // Creating an object URL twice for one image gives two different strings, so equal lists show
  // that the URLs are reused.
  expect(await thumbnails()).toEqual(await thumbnails())
})

it('picks up care contexts that were renamed or deleted elsewhere', async () => {
  const { client, newClient } = await setUpRecords()
  expect(await client.listCases(ravi)).toHaveLength(3)
  // A second client without a cache acts as another device: its changes reach the service but not
  // the first client's copy.
  const elsewhere = await newClient({ cache: false })
  await elsewhere.deleteCase({ ...ravi, caseId: ids.admissionCase })
  await elsewhere.updateCase({ ...ravi, caseId: ids.reviewCase, data: { display_name: 'Review' } })
  const names = (await client.listCases(ravi)).map((one) => one.item?.display_name)
  expect(names).toEqual(['Review', 'Night call, chest pain'])
})

it('drops a record that was deleted elsewhere once everything is listed again, at the latest after some minutes', async () => {
  const { client, store } = await setUpRecords()
  await client.listDocuments(ravi)
  store.records.delete(ids.labReport)
  // Still ten, because a listing of changes has no way to mention a record that no longer exists.
  // Only a full listing reveals it by its absence.
  expect(await client.listDocuments(ravi)).toHaveLength(10)
  expect(idsOf(await client.listDocuments({ ...ravi, forceRefresh: true }))).not.toContain(ids.labReport)
  expect(await client.listLocalDocuments(ravi)).toHaveLength(9)

  store.records.delete(ids.letter)
  // Six minutes on, an ordinary call lists everything again without being forced to.
  const later = Date.now() + 6 * 60_000
  vi.spyOn(Date, 'now').mockReturnValue(later)
  expect(idsOf(await client.listDocuments(ravi))).not.toContain(ids.letter)
})

it('keeps the records when a refresh is answered with an error and status 200', async () => {
  const { client, services } = await setUpRecords()
  await client.listDocuments(ravi)
  // The body is valid JSON but has no items. Read as an empty full listing, it would remove all
  // ten cached records.
  services.fail({ path: DOCS, status: 200, body: { message: 'Internal error' } })
  await expect(client.listDocuments({ ...ravi, forceRefresh: true })).rejects.toThrow('without a list')
  expect(await client.listLocalDocuments(ravi)).toHaveLength(10)
})

it('lists everything again ten seconds after a refresh of the sources', async () => {
  const { client, requests, store } = await setUpRecords()
  await client.listDocuments(ravi)
  // Only the timeouts are faked, and they keep moving with real time, so that other waits still
  // end.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  // The spy has to come after the fake timers, which would otherwise replace it.
  const waits = vi.spyOn(globalThis, 'setTimeout')
  const refreshing = client.refreshDocumentSource(ravi)
  // Advancing the clock before the ten-second timer exists would not shorten it, so the test first
  // waits until it has been set.
  await vi.waitUntil(() => waits.mock.calls.some(([, ms]) => ms === 10_000), 5000)
  expect(requests('GET', DOCS).at(-1)!.path).toBe(`${DOCS}/refresh`)
  vi.advanceTimersByTime(10_000)
  expect(await refreshing).toHaveLength(10)
  // The last request is now a plain listing without a starting time, which means a full one.
  expect(requests('GET', DOCS).at(-1)!.path).toBe(DOCS)
  expect(client.sourceRefreshedAt).toBe(store.refreshedAt)
})
