// @vitest-environment node
import { htmlFile, pdfFile } from '@services/sample/records/files.ts'
import { afterEach, expect, it, vi } from 'vitest'
import type { MedicalRecordsClient } from './client'
import { DOCS, ids, idsOf, john, ravi, setUpRecords, upload } from './client.testing'

// The navigator stub has to go as well as the fetch spy, or the faked storage usage would carry
// over into the tests that follow.
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

/**
 * Imported at the time of the call, so this is the instance that the module registry holds at that
 * moment.
 */
const database = async () => (await import('./db/records-db')).recordsDb
const cachedFiles = async (id: string) => (await database()).getCachedFiles(id)

/**
 * describeDocument returns before its files are stored, so this polls the cache until one has
 * arrived. For a record with several files the rest may still be downloading.
 */
async function open(client: MedicalRecordsClient, options: Parameters<typeof client.describeDocument>[0]) {
  await client.describeDocument(options)
  await vi.waitUntil(async () => (await cachedFiles(options.documentId)).length > 0, 5000)
}

// The first open goes to the service and stores the details, and the second is answered from the
// cache. A listing then brings a newer update time, which makes the stored details outdated, so
// the smart report is fetched afresh.
it('opens a record from the cache until it changes at the service', async () => {
  const { client, store, requests } = await setUpRecords()
  const report = { ...ravi, documentId: ids.labReport }
  await client.listDocuments(ravi)
  await open(client, report)
  const { files, smart_report } = await client.describeDocument(report)
  expect(await (await fetch(files![0]!.asset_url!)).text()).toMatch(/^%PDF/)
  expect(smart_report?.verified).toHaveLength(13)
  expect(requests('GET', ids.labReport)).toHaveLength(1)

  // The new updatedAt matters as much as the emptied readings: later listings ask only for records
  // changed after the newest known time, so without it the change would go unnoticed.
  Object.assign(store.records.get(ids.labReport)!, { readings: [], updatedAt: store.now() })
  await client.listDocuments(ravi)
  expect(await client.getSmartReport(report)).toEqual({ verified: [], unverified: [] })
})

it('returns a FHIR bundle, and caches no files that could later be mistaken for the whole record', async () => {
  const { client } = await setUpRecords()
  const prescription = { ...ravi, documentId: ids.prescription }
  // The download comes first on purpose. If it stored its files as the record's details, the
  // describeDocument after it could be answered from them, without the bundle.
  await client.downloadFile(prescription)
  expect((await client.describeDocument(prescription)).fhir?.bundle?.entry?.length).toBeGreaterThan(10)
})

it('picks the preferred files, and all photos for a viewer', async () => {
  const { client, addToService } = await setUpRecords()
  // The HTML file is listed first, so getting the PDF by default shows a preference and not just
  // the order of the files.
  addToService('both', { files: [htmlFile('Letter', ''), pdfFile([['Letter']])] })
  const types = async (options: Parameters<typeof client.describeDocument>[0]) =>
    (await client.describeDocument(options)).files!.map((file) => file.file_type)
  expect(await types({ ...john, documentId: 'both' })).toEqual(['PDF'])
  expect(await types({ ...john, documentId: 'both', preferenceType: 'HTML' })).toEqual(['HTML'])
  expect(await types({ ...ravi, documentId: ids.photos })).toEqual(['IMG'])
  // The record holds three photos. Without allImages only one of them is returned.
  expect(await types({ ...ravi, documentId: ids.photos, allImages: true })).toEqual(['IMG', 'IMG', 'IMG'])
})

it('returns before the files have downloaded, fetches each once, and caches all of them', async () => {
  const { client } = await setUpRecords()
  const realFetch = globalThis.fetch
  let release = () => {}
  // The promise callback runs at once, so release is already the real resolver before any fetch
  // can wait for it.
  const released = new Promise<void>((resolve) => (release = resolve))
  let fileFetches = 0
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    // The incremented count is never zero, so the condition depends on the data: prefix alone and
    // counts the file downloads in passing. Requests to the service are not held up.
    if ((url as string).startsWith('data:') && ++fileFetches) await released
    return realFetch(url, init)
  })
  const photos = { ...ravi, documentId: ids.photos }
  // This would hang if describeDocument waited for its files, since they are released only further
  // down.
  await Promise.all([client.describeDocument(photos), client.describeDocument(photos)])
  // Started while the files are still held, so it has to join the downloads under way instead of
  // fetching again. It returns one photo, although three are being cached.
  const downloading = client.downloadFile(photos)
  release()
  expect(await downloading).toMatchObject([{ filename: 'sample-e_0.jpg' }])
  await vi.waitUntil(async () => (await cachedFiles(ids.photos)).length === 3, 5000)
  // Two describeDocument calls and one download asked for the same record, yet there is one fetch
  // for each of the three photos.
  expect(fileFetches).toBe(3)
})

it('never downloads a file behind a plain http link', async () => {
  const { client, services, requests } = await setUpRecords()
  const files = [{ asset_url: `${services.url}/scan.pdf`, file_type: 'PDF' }]
  // With status 200 this is simply a prepared answer: a record whose only file has a plain http
  // link.
  services.fail({ path: `${DOCS}/plain`, status: 200, body: { files } })
  expect((await client.describeDocument({ ...john, documentId: 'plain' })).files).toEqual(files)
  await expect(client.downloadFile({ ...john, documentId: 'plain' })).rejects.toThrow('insecure')
  // The rejection alone would not show that nothing was sent, so the service's request log is
  // checked too.
  expect(requests('GET', 'scan.pdf')).toEqual([])
})

it('filters a trend by its result, after a failed request too', async () => {
  const { client, services } = await setUpRecords()
  // The fault applies once, so the trend must come from a second request, and the filter has to
  // hold for that answer as well.
  services.fail({ path: '/parameters/', status: 502, times: 1 })
  const trend = await client.getParameterTrend({ ...ravi, parameterId: 'lab-haemoglobin', filter: 'Low' })
  expect(trend.vitals_info).toMatchObject([{ val: 12.4 }])
})

// The last column is the expected error, or null for an accepted range. From 1 to 8 March is a
// difference of exactly 7 days and passes; 9 March makes it 8. The 30th of February has the right
// format but is no real day, so checking the pattern is not enough.
it.each([
  ['2025-03-01', '2025-03-08', null],
  ['2025-03-01', '2025-03-09', 'cannot exceed 7 days'],
  ['2025-02-30', '2025-03-03', 'must be valid dates'],
  ['2025-13-01', '2025-13-02', 'must be valid dates'],
  ['2025-03-02', '2025-03-01', 'cannot be before'],
  ['1 March', '2025-03-02', 'YYYY-MM-DD'],
  ['2025-03-01', undefined, 'together'],
])('asks for appointments from %s to %s: %s', async (startDate, endDate, fault) => {
  const { client } = await setUpRecords()
  const asking = client.getAppointments({ ...ravi, startDate, endDate })
  if (fault) await expect(asking).rejects.toThrow(fault)
  else expect(await asking).toEqual({ appointments: [], hasMore: false })
})

it('frees space without touching what has not been sent', async () => {
  const { client, goOffline, goOnline } = await setUpRecords()
  // The same patient under a second business, to show that eviction reaches beyond the business it
  // is called for, yet spares unsent changes there too.
  const elsewhere = { ...ravi, bid: 'other-business' }
  await client.listDocuments(elsewhere)
  await client.listDocuments({ ...john, linkedPatientIds: ['800000000000002'] })
  await open(client, { ...john, documentId: 'sample-meera-vaccination' })
  // Offline, the three changes below stay pending: a new document, an edit and a new case.
  goOffline()
  await client.addDocument(upload())
  await client.editDocument({ ...elsewhere, documentId: ids.prescription, data: { tags: ['mine'] } })
  await client.createCase({ ...elsewhere, data: { id: 'visit', display_name: 'Visit' } })

  // Reports 900 MiB in use, so that evictIfNeeded finds a reason to evict.
  vi.stubGlobal('navigator', { storage: { estimate: async () => ({ usage: 900 * 2 ** 20 }) } })
  await (await database()).evictIfNeeded(john.bid)
  expect(await cachedFiles('sample-meera-vaccination')).toEqual([])
  expect(await cachedFiles('new')).toHaveLength(1)
  // Ten records were listed for the other business. Only the one with an unsent edit is left.
  expect(idsOf(await client.listLocalDocuments(elsewhere))).toEqual([ids.prescription])
  expect(await client.getPendingCounts()).toEqual({ documents: 2, cases: 1 })

  // The spared record is the newest; the evicted ones must come back all the same.
  goOnline()
  expect(await client.listDocuments(elsewhere)).toHaveLength(10)
})

it('clears one business at sign-out, including details without a record', async () => {
  const { client } = await setUpRecords()
  const elsewhere = { bid: 'other-business', patientId: '800000000000002' }
  await Promise.all([client.listDocuments(elsewhere), client.listCases(ravi)])
  await open(client, { ...elsewhere, documentId: 'sample-meera-vaccination' })
  // Only cases were listed for this patient, not records, so these details are cached with no
  // record beside them. A clean-up that went through the records alone would leave them behind.
  await open(client, { ...ravi, documentId: ids.labReport })
  await client.addDocument(upload())

  await client.clearDbForBid(ravi.bid)
  expect([await client.listLocalCases(ravi), await client.listLocalDocuments(john)]).toEqual([[], []])
  expect([await cachedFiles(ids.labReport), await cachedFiles('new')]).toEqual([[], []])
  // Clearing goes by business: the other one keeps both its records and the downloaded file.
  expect(await client.listLocalDocuments(elsewhere)).toHaveLength(2)
  expect(await cachedFiles('sample-meera-vaccination')).toHaveLength(1)
})
