/*
 * Tests reading, saving, renaming, deleting and withdrawing notes against a fake server.
 * `serveNote` sets up one note in session 's1', and a test then changes the `server` object to
 * decide what is stored and which requests are refused. The results are checked in three places:
 * the returned value, the store's record and the updates that reached the server. Several tests
 * depend on the order of calls that are started without being awaited, or on a clock that is moved
 * forward.
 */
import { describe, expect, it, vi } from 'vitest'
import { sessionOf } from '@/core/store'
import { scribeService, splitSessionDocuments } from '@/features/recording/engine'
import {
  createNoteDocument,
  deleteNoteDocument,
  documentSaveQueue,
  fetchRecordDocument,
  finishWithdrawal,
  loadDocumentContent,
  readNoteContent,
  refreshIfChangedElsewhere,
  renameNoteDocument,
} from '.'
import { serveNote, textDocument } from './documents.testing'
import { retryFailedSave } from './saving/save-queue'
import { unpublishNote } from './withdrawal/unpublish'

// Pauses end at once, so retries that wait between attempts don't slow the tests. The rest of the
// module stays real.
vi.mock('@common/sleep.ts', async (load) => ({ ...(await load<object>()), sleep: async () => {} }))

describe('reading a note', () => {
  const json = textDocument('Rest')
  // The second column is laid over the fake server, and the third is the part of the result that
  // must match. A missing object or a 403 from storage means an empty note, while a 503, a lost
  // network or an unreadable body is an error.
  it.each([
    ['editor JSON', { json }, { source: 'json', initialJSON: json }],
    ['JSON under the older key', { details: { tip_tap_data: json } }, { source: 'json' }],
    ['markdown only', { body: btoa('Rest') }, { source: 'markdown', initialValue: 'Rest' }],
    ['no object in storage', {}, { status: 'empty' }],
    ['403 from storage on a fresh URL too', { refuses: { storage: 403 } }, { status: 'empty' }],
    ['no read URL', { details: { presigned_url: null } }, { status: 'empty' }],
    ['a 503', { json, refuses: { read: 503 } }, { status: 'error' }],
    ['a lost network', { json, refuses: { read: 0 } }, { status: 'error' }],
    ['a 503 from storage', { refuses: { storage: 503 } }, { status: 'error' }],
    ['a body that is not Base64', { body: '<html>' }, { status: 'error' }],
    ['JSON that is not an object, and no markdown', { json: 'broken' }, { status: 'error' }],
  ])('with %s', async (_name, state, content) => {
    const note = serveNote()
    Object.assign(note.server, state)
    expect(await readNoteContent('s1', note.documentId)).toMatchObject(content)
    // The store keeps the same distinction: an empty note has the content '', but one that could
    // not be read has null, so it can't pass for empty.
    if ('status' in content) expect(note.record()!.content).toBe(content.status === 'empty' ? '' : null)
  })

  it('returns the edits whose save failed, until a save succeeds', async () => {
    const { server, documentId } = serveNote({ json })
    const save = (text: string) =>
      documentSaveQueue({ sessionId: 's1', documentId, json: textDocument(text), markdown: text })
    // Both saves are requested before the first is awaited. The refusal set after the first has
    // succeeded therefore hits only the second.
    const [first, queued] = [save('Saved first'), save('Edited')]
    expect(await first).toBe(true)
    server.refuses.write = 0
    expect(await queued).toBe(false)
    // The server still holds 'Saved first', but the unsaved edit takes precedence when the note is
    // read.
    expect(await readNoteContent('s1', documentId)).toMatchObject({ initialJSON: textDocument('Edited') })
    server.refuses = {}
    await save('Saved')
    // With nothing unsaved left, the server's text counts again, even if it differs from what was
    // saved here.
    server.json = textDocument('Changed elsewhere')
    expect(await readNoteContent('s1', documentId)).toMatchObject({ initialJSON: server.json })
  })
})

it('keeps what another computer wrote while this one slept, and the text typed here in a note of its own', async () => {
  const { server, documentId } = serveNote({ json: textDocument('Fever') })
  vi.spyOn(scribeService, 'createDocument').mockResolvedValue({
    ok: true,
    status_code: 200,
    data: { document_id: 'separate' },
  })
  const save = (text: string) =>
    documentSaveQueue({
      sessionId: 's1',
      documentId,
      json: textDocument(text),
      markdown: text,
      ifOutdated: 'separate',
    })
  // Counts only the updates that carry editor JSON, since a request for a write URL also goes
  // through `updateDocument`.
  const savedTo = () =>
    server.updates.filter((update) => update.tiptap_json).map((update) => update.document_id)
  await readNoteContent('s1', documentId)
  const hours = vi.spyOn(Date, 'now')
  // Moves the clock an hour on from its current, perhaps already moved, value. That is well beyond
  // the 180,000 ms of `OUTDATED_MS`, so the version known here must be compared with the server's
  // before a save.
  const sleep = () => hours.mockReturnValue(Date.now() + 3_600_000)

  sleep()
  // The server still holds 'Fever', the version that was opened, so an hour's sleep alone doesn't
  // divert the save.
  expect(await save('Fever, cough')).toBe(true)
  // The request arrives, but its answer is lost
  server.refuses.write = 0
  expect(await save('Fever, cough, rash')).toBe(false)
  // The server now holds text whose save was reported as failed. It is one of this page's own
  // versions, so the next save still goes to the same note.
  server.json = textDocument('Fever, cough, rash')
  server.refuses = {}
  sleep()
  expect(await save('Fever and rash')).toBe(true)
  expect(savedTo()).toEqual([documentId, documentId, documentId])

  // This text was never written by this page. The server's version stays, the typed text goes to
  // the new note 'SOAP (earlier)', and the original is marked for reloading.
  server.json = textDocument('Written at home')
  sleep()
  expect(await save('Fever and')).toBe(true)
  expect(savedTo().slice(3)).toEqual(['separate'])
  expect(sessionOf('s1')!.ui.pending_reload_doc_id).toBe(documentId)
  expect(sessionOf('s1')!.documents.map(({ document_name }) => document_name)).toEqual([
    'SOAP',
    'SOAP (earlier)',
  ])
})

it.each([
  ['was given up', false],
  ['was given up and repeated', true],
])('keeps the newest words when a save that %s arrives after them', async (_what, isRepeated) => {
  const { server, documentId } = serveNote({ json: textDocument('Fever') })
  const save = (text: string) =>
    documentSaveQueue({ sessionId: 's1', documentId, json: textDocument(text), markdown: text })
  await readNoteContent('s1', documentId)
  server.refuses.write = 0
  expect(await save('Fever, cough')).toBe(false)
  server.refuses = {}
  // The repeated save succeeds, yet the first attempt can still arrive later. Success must not
  // make the page forget that it once gave this version up.
  if (isRepeated) expect(await retryFailedSave(documentId)).toBe(true)
  const newest = textDocument('Fever, cough, rash')
  expect(await save('Fever, cough, rash')).toBe(true)

  // Imitates the late arrival: the older text has replaced the newest on the server.
  server.json = textDocument('Fever, cough')
  expect(await readNoteContent('s1', documentId)).toMatchObject({ initialJSON: newest })
  // False, because the older text is this page's own and not another computer's. By now the newest
  // text has been written back.
  expect(await refreshIfChangedElsewhere('s1', documentId)).toBe(false)
  expect(server.json).toEqual(newest)
})

it('takes no Wi-Fi login page for a transcript', async () => {
  const { server, documentId, record } = serveNote({ record: { content: 'Since Monday' } })
  server.body = '<!DOCTYPE html><p>Log in'
  // Storage answers with a page instead of Base64 text. The content that was already loaded must
  // survive this.
  await loadDocumentContent('s1', record()!)
  expect(record()).toMatchObject({ document_id: documentId, content: 'Since Monday' })
})

describe('an earlier session’s note', () => {
  // A note counts as published if its content has not changed since, whatever the unit of the
  // times. 1,700,000,000,000 ms and 1,700,000,000 s are the same moment, and a change 0.4 s after
  // publishing is still tolerated. The last case was published an hour after its last change, but
  // its 'unpublished' status decides.
  it.each([
    [{}, false],
    [{ published_at: 1_700_000_000_000, content_updated_at: 1_700_000_000 }, true],
    [{ published_at: '1700000000', content_updated_at: '2024-01-01T00:00:00Z' }, false],
    [{ published_at: 1_700_000_000 }, true],
    [{ published_at: 1_700_000_000, content_updated_at: 1_700_000_000_400 }, true],
    [
      {
        published_at: 1_700_003_600,
        content_updated_at: 1_700_000_000,
        publish: { emr_webhook: { status: 'unpublished' } },
      },
      false,
    ],
  ])('with %j is published: %s', async (details, published) => {
    const note = serveNote({ markdown: 'Café' })
    note.server.details = details
    expect(await fetchRecordDocument(note.documentId)).toEqual({
      tiptapJson: null,
      markdown: 'Café',
      published,
    })
  })

  it('throws the status of an error response', async () => {
    const note = serveNote()
    // Unlike `readNoteContent`, which returns an error status, this function rejects and passes on
    // the HTTP status.
    note.server.refuses.read = 403
    await expect(fetchRecordDocument(note.documentId)).rejects.toMatchObject({
      name: 'ScribeRecordDocumentError',
      status: 403,
    })
  })
})

describe('managing notes', () => {
  it('adds a created note to the store unless told not to', async () => {
    serveNote()
    vi.spyOn(scribeService, 'createDocument').mockResolvedValue({
      ok: true,
      status_code: 200,
      data: { document_id: 'new', presigned_url: 'put' },
    })
    expect(await createNoteDocument('s1', 'Letter', 'notes', { skipStoreUpdate: true })).toMatchObject({
      type: 'notes',
    })
    // Only this second note may appear after 'SOAP' in the store. It also shows the default type,
    // 'markdown', which the first call replaced with 'notes'.
    await createNoteDocument('s1', 'Letter')
    expect(sessionOf('s1')!.documents.slice(1)).toMatchObject([
      { document_name: 'Letter', type: 'markdown', edit_url: 'put' },
    ])
  })

  it('rolls back a failed rename or delete', async () => {
    const { server, documentId, record } = serveNote()
    server.refuses.write = 500
    // Not awaited yet, so the next line sees the new name in the store before the server has
    // answered. The deletion below is checked in the same way.
    const renamed = renameNoteDocument('s1', documentId, 'Letter')
    expect(record()!.document_name).toBe('Letter')
    expect(await renamed).toBe(false)
    const deleted = deleteNoteDocument('s1', documentId)
    expect(record()).toBeUndefined()
    expect(await deleted).toBe(false)
    // The record is back, and with its first name, so both changes were undone.
    expect(record()!.document_name).toBe('SOAP')
  })

  it('saves the last edits of a note whose deletion was refused', async () => {
    const { documentId, storedMarkdown } = serveNote()
    vi.mocked(scribeService.deleteDocument).mockResolvedValueOnce({ ok: false, status_code: 500 })
    // The save is deliberately not awaited, so the deletion starts while it is still pending.
    void documentSaveQueue({ sessionId: 's1', documentId, markdown: 'Last words' })
    expect(await deleteNoteDocument('s1', documentId)).toBe(false)
    // The text is polled for because the save may finish only after the refused deletion has
    // returned.
    await expect.poll(storedMarkdown).toBe('Last words')
  })

  it('reads a note again that was saved while its deletion was refused', async () => {
    const { documentId, record } = serveNote({ record: { content: 'First words' } })
    const saved = documentSaveQueue({ sessionId: 's1', documentId, markdown: 'Last words' })
    await Promise.resolve()
    // The deletion answers only after the save is done, so the note changes on the server while it
    // is missing from the store.
    vi.mocked(scribeService.deleteDocument).mockImplementationOnce(async () => {
      await saved
      return { ok: false, status_code: 500 }
    })
    expect(await deleteNoteDocument('s1', documentId)).toBe(false)
    // Restoring 'First words' would show text older than the server's. Null makes the note be read
    // again.
    expect(record()!.content).toBeNull()
  })

  it('does not write to a deleted note, or list it again', async () => {
    const { server, documentId } = serveNote()
    await deleteNoteDocument('s1', documentId)
    expect(await documentSaveQueue({ sessionId: 's1', documentId, markdown: 'Late' })).toBe(false)
    expect(server.updates).toEqual([])
    // The server's list may still name a note that was deleted here, and it must not come back
    // from there.
    expect(splitSessionDocuments([{ document_id: documentId }]).documents).toEqual([])
  })

  // An edit makes the published version wrong, so it has to be withdrawn as part of the save.
  // Until the server accepts that, the status is 'outdated' and the save counts as failed.
  it('fails a save whose withdrawal is refused, and withdraws the published version with the next one', async () => {
    const publish = { emr_webhook: { status: 'success', updated_at: 42 } }
    const { server, documentId, record } = serveNote({ record: { publish } })
    const save = () => documentSaveQueue({ sessionId: 's1', documentId, markdown: '5 mg' })
    const status = () => record()!.publish.emr_webhook!.status
    server.refuses.write = 503
    expect([await save(), status()]).toEqual([false, 'outdated'])
    server.refuses = {}
    expect([await save(), status()]).toEqual([true, 'unpublished'])
  })

  it('retries a failed save also after a withdrawal of the same note has failed', async () => {
    const publish = { emr_webhook: { status: 'success', updated_at: 42 } }
    const { server, documentId, record, storedMarkdown } = serveNote({ record: { publish } })
    server.refuses.write = 503
    await documentSaveQueue({ sessionId: 's1', documentId, markdown: '5 mg' })
    // This withdrawal fails as well, as writes are still refused. It must not displace the failed
    // save that waits for a retry.
    await finishWithdrawal('s1', documentId)
    server.refuses = {}
    // No save is requested again: the network's return alone must bring both the withdrawal and
    // the text to the server.
    window.dispatchEvent(new Event('online'))
    await expect.poll(() => record()!.publish.emr_webhook!.status).toBe('unpublished')
    await expect.poll(storedMarkdown).toBe('5 mg')
  })

  // The number is in seconds from the failed withdrawal. 3000 is 50 minutes later, within the hour
  // that passes, so that version is new and stays. -60 is a minute earlier, so it is the version
  // that was to be withdrawn.
  it.each([
    ['keeps the version that another computer has published since', 3000, 'success'],
    ['withdraws the version that was published before', -60, 'unpublished'],
  ])('when a withdrawal had failed an hour ago, %s', async (_what, publishedAfter, status) => {
    const publish = { emr_webhook: { status: 'success', updated_at: 42 } }
    const { server, documentId, record } = serveNote({ record: { publish } })
    server.refuses.write = 503
    await unpublishNote('s1', documentId)
    const now = Date.now()
    vi.spyOn(Date, 'now').mockReturnValue(now + 3_600_000)
    const published_at = now / 1000 + publishedAfter
    // The content is 10 seconds older than the publishing, so the server's details describe a note
    // that is currently published.
    server.details = { publish, published_at, content_updated_at: published_at - 10 }
    server.refuses = {}
    await finishWithdrawal('s1', documentId)
    expect(record()!.publish.emr_webhook!.status).toBe(status)
  })

  it('keeps the page until a generated note is saved, since the service has only its text', async () => {
    const { server, documentId } = serveNote()
    let write!: () => void
    // The server's write waits for this promise, which keeps the save unfinished until `write` is
    // called.
    server.gate = new Promise((resolve) => (write = resolve))
    // `dispatchEvent` returns false if a listener has cancelled the event, which for
    // `beforeunload` asks the browser to confirm leaving.
    const mayLeave = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
    const saving = documentSaveQueue({ sessionId: 's1', documentId, markdown: 'Rest', preserveTyping: true })
    await vi.waitFor(() => expect(mayLeave()).toBe(false))
    write()
    await saving
    expect(mayLeave()).toBe(true)
  })

  it('leaves no failure behind when a generated note is saved again under its own key', async () => {
    const { server, documentId, saveStatus } = serveNote()
    const request = { sessionId: 's1', documentId, markdown: '5 mg' }
    server.refuses.write = 503
    // The failure is recorded under 'run-1', while the next save uses the note's own key. Its
    // success must clear the first key too, or the error would stay.
    await documentSaveQueue({ ...request, statusKey: 'run-1' })
    expect(saveStatus('run-1')).toBe('error')
    server.refuses = {}
    await documentSaveQueue(request)
    expect([saveStatus('run-1'), saveStatus()]).toEqual(['idle', 'synced'])
  })

  it('keeps the publish time when a note is unpublished, even twice', async () => {
    const note = serveNote({ record: { publish: { emr_webhook: { status: 'success', updated_at: 42 } } } })
    await unpublishNote('s1', note.documentId)
    // The second call finds a status that is already 'unpublished', and must not replace the
    // publish time with a later one.
    await unpublishNote('s1', note.documentId)
    const publish = { emr_webhook: { status: 'unpublished', published_at: 42 } }
    // The 42 moves from `updated_at` to `published_at`, and must be the same in both updates and
    // in the store.
    expect([...note.server.updates, note.record()]).toMatchObject([{ publish }, { publish }, { publish }])
  })
})
