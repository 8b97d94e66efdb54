// @vitest-environment node
import { describe, expect, it, vi } from 'vitest'
import { DOCS, ids, idsOf, john, ravi, setUpRecords, STORAGE, upload } from './client.testing'

const NOTHING_PENDING = { documents: 0, cases: 0 }
/**
 * Points at the record that `upload()` creates by default, whose id is 'new'.
 */
const added = { ...john, documentId: 'new' }

describe('uploads', () => {
  it('sends a file once, even if another client syncs meanwhile', async () => {
    const { client, newClient, hold, requests, store } = await setUpRecords()
    // Holding the storage request freezes the first client halfway, with its row stored as
    // 'uploading'. That is the state a sync looks for, so only the in-flight lock keeps the second
    // client from sending the file too.
    const storage = hold({ method: 'POST', path: STORAGE })
    const adding = client.addDocument(upload())
    await storage.arrived()
    const other = await newClient()
    const heard = vi.fn()
    // Subscribed after the row was stored, so what it hears is a change made later, while the
    // first client finishes the upload.
    other.subscribe('documents:changed', heard)
    storage.release()

    expect((await adding).batch_response[0]!.document_id).toBe('new')
    expect([requests('POST', DOCS).length, requests('POST', STORAGE).length]).toEqual([1, 1])
    expect(store.records.has('new')).toBe(true)
    expect(await client.listLocalDocuments(john)).toMatchObject([{ sync_state: 'upload_success' }])
    expect(heard).toHaveBeenCalled()
  })

  it('sends an offline upload after a reload, with its title and tags and after its care context', async () => {
    const { client, goOffline, goOnline, reload, newClient, store, services, errors } = await setUpRecords()
    goOffline()
    await client.createCase({ ...john, data: { id: 'visit', display_name: 'Visit' } })
    const fields = { title: 'X-ray.pdf', tags: ['chest'], cases: ['visit'], documentType: 'sc' }
    expect(await client.addDocument(upload(fields, 2))).toMatchObject({ message: 'queued_offline' })
    // One error for the care context and one for the upload: queued work is still reported, though
    // neither call rejects.
    expect(errors).toHaveLength(2)
    expect(await client.downloadFile(added)).toHaveLength(2)

    goOnline()
    const before = services.log.length
    // Two clients start at the same moment, and each starts a sync. The exact request list below
    // shows that the second run finds nothing left to send.
    const [reloaded] = await Promise.all([reload(), newClient()])
    // The care context goes first because the record refers to it. One form request then covers
    // both files, followed by one storage post for each.
    expect(services.log.slice(before).map(({ path }) => path)).toEqual([
      '/mr/api/v1/cases',
      DOCS,
      STORAGE,
      STORAGE,
    ])
    expect(store.records.get('new')).toMatchObject({ title: 'X-ray.pdf', tags: ['chest'], cases: ['visit'] })
    expect(await reloaded.getPendingCounts()).toEqual(NOTHING_PENDING)
  })

  it('resumes an upload that a closed page left unfinished', async () => {
    const { client, hold, reload, store } = await setUpRecords()
    // This request is never released, so the first call can't finish. The sync after the reload
    // has only the stored row and files to work from.
    const authorization = hold({ method: 'POST', path: DOCS })
    client.addDocument(upload()).catch(() => {})
    await authorization.arrived()
    await reload()
    expect(store.records.has('new')).toBe(true)
  })

  // An S3 form post answers 204 by default, and a 200 counts as a failure here. An empty `forms`
  // list and a body without entries both leave the files with no form to go to.
  it.each([
    ['storage answers 200', { path: STORAGE, status: 200 }],
    ['a form is missing', { path: DOCS, status: 200, body: { batch_response: [{ forms: [] }] } }],
    ['an entry is missing', { path: DOCS, status: 200, body: {} }],
  ])('fails and keeps the record for the next sync when %s', async (_, fault) => {
    const { client, services, errors, store } = await setUpRecords()
    services.fail({ ...fault, times: 1 })
    await expect(client.addDocument(upload({}, 2))).rejects.toThrow('File upload failed for document(s): new')
    // Both files can fail, yet the call reports a single error that covers the whole upload.
    expect(errors).toHaveLength(1)
    // The fault applied once, so this sync meets a working service and sends the same record
    // again.
    await client.sync()
    expect(store.records.has('new')).toBe(true)
  })

  it('keeps nothing when the storage quota is full', async () => {
    const { client, services, errors } = await setUpRecords()
    // This status and code together make the client delete the rows it had just stored, hence the
    // empty local list below.
    services.fail({ path: DOCS, status: 403, body: { code: 'STORAGE_LIMIT_EXCEEDED' } })
    await expect(client.addDocument(upload())).rejects.toMatchObject({ name: 'StorageLimitExceededError' })
    expect(errors).toHaveLength(1)
    expect(await client.listLocalDocuments(john)).toEqual([])
  })

  it('keeps the files when the service refuses them for another reason, until every page is sent', async () => {
    const { client, services, store } = await setUpRecords()
    // The same status as a full quota but another code, so the upload is queued instead of
    // dropped.
    services.fail({ path: DOCS, status: 403, body: { code: 'CONSENT_REQUIRED' }, times: 1 })
    expect(await client.addDocument(upload({}, 2))).toMatchObject({ message: 'queued_offline' })
    // Fails one of the two storage posts. The record must not count as sent with a page missing,
    // so the next sync asks for new forms and posts both files again.
    services.fail({ path: STORAGE, status: 503, times: 1 })
    await client.sync()
    expect(store.records.has('new')).toBe(false)
    await client.sync()
    expect(store.records.has('new')).toBe(true)
  })

  // With no cache there is no row for a later sync to find, so the original error must reach the
  // caller.
  it('does not report a failure as queued when there is no cache', async () => {
    const { client, goOffline } = await setUpRecords({ cache: false })
    goOffline()
    await expect(client.addDocument(upload())).rejects.toMatchObject({ name: 'NalvoCareApiError' })
  })

  const png = { contentType: 'image/png', file_size: 1 }
  // Each batch breaks one rule and is otherwise valid. The last one passes validation and is
  // refused only when its declared files are matched with the given contents, since `files` is
  // empty for every case.
  it.each([
    [Array.from({ length: 6 }, () => ({ files: [png] })), 'Too many batch items: got 6, maximum is 5.'],
    [
      [{ files: [png], documentDate: 1.5 }],
      'Batch[0]: documentDate must be an integer (epoch seconds). Got 1.5.',
    ],
    [
      [{ files: [{ ...png, contentType: 'image/gif' }] }],
      'Batch[0] File[0]: unsupported content type "image/gif"',
    ],
    [
      [{ files: [png, { ...png, contentType: 'application/pdf' }] }],
      'all files must share the same content type',
    ],
    [[{ files: [{ ...png, file_size: 12 * 2 ** 20 }] }], 'file size 12.00 MB exceeds the 10 MB limit'],
    [[{ files: [png] }], '1 files are declared, but 0 were given'],
  ])('refuses a bad batch and keeps nothing: %#', async (batchRequests, message) => {
    const { client, services } = await setUpRecords()
    await expect(client.addDocument({ ...john, batchRequests, files: [] })).rejects.toThrow(message)
    // An empty request log and an empty local list show that the refusal comes before both the
    // cache write and the first request.
    expect([services.log, await client.listLocalDocuments(john)]).toEqual([[], []])
  })
})

describe('edits', () => {
  const photos = { ...ravi, documentId: ids.photos }

  it('keeps an offline edit through a listing, a describe and a reload, and then sends all of it', async () => {
    const { client, services, reload, store, goOnline } = await setUpRecords()
    await client.listDocuments(ravi)
    // Without `times` the fault lasts until `goOnline`, so the edit stays unsent through the steps
    // between. Listing still works, because only PATCH fails.
    services.fail({ method: 'PATCH', path: DOCS, status: 503 })
    await client.editDocument({ ...photos, data: { documentType: 'lr', tags: ['ecg'], ndhm: true } })
    // The forced listing and the describe both bring the service's old values, which must not
    // overwrite the unsent edit in the cache.
    await client.listDocuments({ ...ravi, forceRefresh: true })
    await client.describeDocument(photos)
    goOnline()
    expect(await (await reload()).getPendingCounts()).toEqual(NOTHING_PENDING)
    // All three edited fields must arrive, with `ndhm` showing up at the service as
    // `isAbhaLinked`.
    expect(store.records.get(ids.photos)).toMatchObject({ type: 'lr', tags: ['ecg'], isAbhaLinked: true })
  })

  it('keeps an edit pending if it was made while another was being sent', async () => {
    const { client, hold, services, store, goOnline } = await setUpRecords()
    await client.listDocuments(ravi)
    // The hold keeps the first edit on its way while the second is made. When it ends, it must not
    // clear the pending mark that now stands for the newer edit.
    const patch = hold({ method: 'PATCH', path: DOCS })
    services.fail({ method: 'PATCH', path: DOCS, drop: true })
    const first = client.editDocument({ ...photos, data: { documentType: 'lr' } })
    await patch.arrived()
    const second = client.editDocument({ ...photos, data: { documentType: 'dc' } })
    patch.release()
    await Promise.all([first, second])
    // Both edits belong to one record, so the count is 1, not 2.
    expect(await client.getPendingCounts()).toEqual({ documents: 1, cases: 0 })
    goOnline()
    await client.sync()
    // The later of the two edits must win.
    expect(store.records.get(ids.photos)!.type).toBe('dc')
  })

  it('sends only the changed field of a care context, and an unsent edit along with the next', async () => {
    const { client, goOffline, goOnline, bodies, store } = await setUpRecords()
    await client.listCases(ravi)
    const review = { ...ravi, caseId: ids.reviewCase }
    await client.updateCase({ ...review, data: { type: 'EM' } })
    // The name is left out because it didn't change.
    expect(bodies('PATCH', 'cases')).toEqual([{ type: 'EM' }])

    goOffline()
    await client.updateCase({ ...review, data: { display_name: 'Renamed' } })
    goOnline()
    // Makes the service's copy newer than the cached one, so the listing has a reason to replace
    // it. The unsent name must survive that.
    store.cases.get(ids.reviewCase)!.updatedAt = store.now()
    await client.listCases(ravi)
    // Only the type is edited here, yet the service must end up with the new name too: the unsent
    // field travels with this edit, and no sync is needed.
    await client.updateCase({ ...review, data: { type: 'HH' } })
    expect(store.cases.get(ids.reviewCase)).toMatchObject({ display_name: 'Renamed', type: 'HH' })
    expect(await client.getPendingCounts()).toEqual(NOTHING_PENDING)
  })
})

describe('deletions', () => {
  it('hides what was deleted offline, and tells the service when it is back', async () => {
    const { client, goOffline, goOnline, store } = await setUpRecords()
    // Fills the cache first, so that the offline deletions have rows to mark.
    await Promise.all([client.listDocuments(ravi), client.listCases(ravi)])
    goOffline()
    await client.deleteDocument({ ...ravi, documentId: ids.letter })
    await client.deleteCase({ ...ravi, caseId: ids.reviewCase })
    expect(await client.listLocalDocuments({ ...ravi, filter: { caseId: ids.reviewCase } })).toEqual([])
    goOnline()
    // The service still has the letter at this point, so a forced listing would bring it back if
    // the pending deletion weren't respected.
    expect(idsOf(await client.listDocuments({ ...ravi, forceRefresh: true }))).not.toContain(ids.letter)
    // Listing sends no deletions; both wait for the sync below.
    expect(await client.getPendingCounts()).toEqual({ documents: 1, cases: 1 })

    await client.sync()
    // The service drops a deleted record entirely but keeps a deleted care context with a flag.
    expect([store.records.has(ids.letter), store.cases.get(ids.reviewCase)!.isDeleted]).toEqual([false, true])
    expect(await client.getPendingCounts()).toEqual(NOTHING_PENDING)
  })

  it('does not let a deletion overtake the upload', async () => {
    const { client, hold, store } = await setUpRecords()
    // With the upload held at the storage step, a deletion sent now would reach the service before
    // the files did.
    const storage = hold({ method: 'POST', path: STORAGE })
    const adding = client.addDocument(upload())
    await storage.arrived()
    const deleting = client.deleteDocument(added)
    // The record disappears from the list at once, although its deletion can't finish until the
    // upload does. Polling is needed because `deleting` is not awaited yet.
    await vi.waitUntil(async () => (await client.listLocalDocuments(john)).length === 0, 5000)
    storage.release()
    await Promise.all([adding, deleting])
    expect(store.records.has('new')).toBe(false)
  })

  it('sends nothing for a record that the service never got', async () => {
    const { client, goOffline, requests } = await setUpRecords()
    goOffline()
    await client.addDocument(upload())
    await client.deleteDocument(added)
    expect(requests('DELETE', DOCS)).toEqual([])
    // Still offline, so a count of zero means that the deletion was settled locally and not
    // queued.
    expect(await client.getPendingCounts()).toEqual(NOTHING_PENDING)
  })

  it('finishes a deletion whose response was lost', async () => {
    const { client, services } = await setUpRecords()
    await client.listDocuments(ravi)
    // The service carries out the deletion and then the response is lost. The client can't tell
    // this from a failure, so the sync deletes a record that is already gone and must accept that
    // as done.
    services.fail({ method: 'DELETE', path: DOCS, drop: true, afterWork: true, times: 1 })
    await client.deleteDocument({ ...ravi, documentId: ids.letter })
    await client.sync()
    expect(await client.getPendingCounts()).toEqual(NOTHING_PENDING)
  })
})

describe('after a switch of workspace', () => {
  it('keeps every pending change for the workspace that it was made in', async () => {
    // The client reads the workspace through a function, so assigning this variable is the switch
    // itself, with no new client.
    let bid: string = ravi.bid
    const { client, goOffline, goOnline, services, store } = await setUpRecords({ signedInBid: () => bid })
    await Promise.all([client.listDocuments(ravi), client.listCases(ravi)])
    goOffline()
    await client.createCase({ ...john, data: { id: 'visit', display_name: 'Visit' } })
    await client.addDocument(upload())
    await client.editDocument({ ...ravi, documentId: ids.photos, data: { documentType: 'lr' } })
    await client.deleteDocument({ ...ravi, documentId: ids.letter })
    await client.updateCase({ ...ravi, caseId: ids.reviewCase, data: { type: 'EM' } })
    await client.deleteCase({ ...ravi, caseId: ids.admissionCase })
    goOnline()

    bid = 'another-workspace'
    const before = services.log.length
    await client.sync()
    // Not one request may go out: the service would assign it to the workspace of the current
    // token.
    expect(services.log.slice(before)).toEqual([])
    // The documents are the upload, the edit and the deletion; the care contexts are likewise one
    // created, one edited and one deleted. All six must still count as pending.
    expect(await client.getPendingCounts()).toEqual({ documents: 3, cases: 3 })

    bid = ravi.bid
    await client.sync()
    expect(await client.getPendingCounts()).toEqual(NOTHING_PENDING)
    expect(store.records.has('new')).toBe(true)
  })

  it('stops a run in progress', async () => {
    let bid: string = john.bid
    const { client, goOffline, goOnline, hold } = await setUpRecords({ signedInBid: () => bid })
    goOffline()
    for (const document_id of ['first', 'second']) await client.addDocument(upload({ document_id }))
    goOnline()
    // Stops the run inside the first upload, so that the workspace changes between two rows of the
    // same phase.
    const storage = hold({ method: 'POST', path: STORAGE })
    const syncing = client.sync()
    await storage.arrived()
    bid = 'another-workspace'
    storage.release()
    await syncing
    // The upload under way is allowed to finish. The workspace is checked again before each row,
    // so the second one is not started and remains pending.
    expect(await client.getPendingCounts()).toEqual({ documents: 1, cases: 0 })
  })
})
