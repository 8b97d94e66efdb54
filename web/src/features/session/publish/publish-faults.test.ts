import type { JSONContent } from '@tiptap/core'
import { act, renderHook } from '@testing-library/react'
import { beforeEach, expect, it, vi } from 'vitest'
import type { ServicesServer } from '@services/server.ts'
import { getPlatform } from '@/core/platform'
import { connectStandIns } from '@/core/stand-ins.testing'
import { sessionOf, useAppStore, type PublishState } from '@/core/store'
import type { NoteViewHandle } from '@/features/editor'
import { withPendingWithdrawals } from '@/features/note'
import {
  createNoteDocument,
  discardUnsavedContent,
  documentSaveQueue,
  readNoteContent,
  sessionDocumentOf,
} from '@/features/note/documents'
import { exportDocumentPdf } from '@/features/note/print'
import {
  configureSDK,
  loadSessionDetails,
  provideCorrectPublishStates,
  scribeService,
} from '@/features/recording/engine'
import { noteStateOf } from '../footer/footer-config'
import { useReviewPublish } from './use-review-publish'

const sessionId = 'sc-5a00000000000000000000000002'
/**
 * The keys appear in the test titles, and their order matters: the first two requests belong to an
 * edit, the rest to a publish.
 */
const REQUESTS = {
  'save of the text': { method: 'PUT', path: '/documents-storage/' },
  withdrawal: { method: 'POST', path: '/\\/documents$/' },
  'upload form': { method: 'GET', path: '/vault-upload' },
  'PDF upload': { method: 'POST', path: '/vault-storage' },
  'post of the sections': { method: 'POST', path: '/publish' },
}
/**
 * The last three names: "upload form", "PDF upload" and "post of the sections".
 */
const ofPublish = Object.keys(REQUESTS).slice(2)

let services: ServicesServer
let documentId: string
/** The dose in the open note. */
let dose: string
/**
 * Handed to the hook as the notes on screen; emptying it plays a doctor who has left the note.
 */
const openNotes = new Map<string, NoteViewHandle>()

/**
 * The default is evaluated at each call, so `json()` holds the dose of that moment.
 */
const json = (text = dose): JSONContent => ({
  type: 'doc',
  content: [{ type: 'paragraph', content: [{ type: 'text', text }] }],
})
/**
 * Finds "10 mg" in any text around it, serialized JSON included, and undefined where there is no
 * dose.
 */
const doseIn = (text: string) => /\d+ mg/.exec(text)?.[0]
const save = () => documentSaveQueue({ sessionId, documentId, json: json(), markdown: dose })
function edit(text: string): Promise<boolean> {
  // Set before the save, as an editor shows the new text whether or not its save succeeds.
  dose = text
  return save()
}

/** `sinceReview` runs before the doctor presses "Publish". */
async function publish(sinceReview?: () => Promise<unknown>): Promise<void> {
  openNotes.set(documentId, { getJson: () => json(), save: async () => true } as unknown as NoteViewHandle)
  const { result } = renderHook(() =>
    useReviewPublish(sessionId, { notes: openNotes, context: { current: null } }),
  )
  act(() => result.current.openReviewPublish({ tabId: documentId, documentId, noteType: 'Note' }))
  // The patient is read before `sinceReview` runs, so it is the one the doctor has reviewed.
  const printed = {
    patientOid: sessionOf(sessionId)?.patient_details?.oid,
    previewHtml: '',
    lacksImage: false,
    // Prints the text held by the review, not the current dose, so that a PDF of an outdated
    // version can be told apart.
    buildPdfHtml: async () => result.current.review!.json!.content![0]!.content![0]!.text!,
  }
  await sinceReview?.()
  await act(() => result.current.publishActiveNote(result.current.review!, printed, 'prescription'))
}

async function reload(): Promise<void> {
  // Local text and save statuses go first; otherwise the note read below could be the unsaved one.
  discardUnsavedContent(documentId)
  useAppStore.getState().setSessionV2Ui(sessionId, { save_status_by_doc: {} })
  await loadSessionDetails(sessionId)
  const content = await readNoteContent(sessionId, documentId)
  dose = doseIn(JSON.stringify(content))!
}

/** The doses in the medical record and in the vault's PDF, or null while no version is published. */
async function published() {
  const { data } = await scribeService.getDocument({ documentId })
  if ((data?.publish as PublishState | undefined)?.emr_webhook?.status !== 'success') return null
  // The last post counts, as a test may publish several times.
  const posted = services.log.findLast(({ path, body }) => path.endsWith('/publish') && body)!
  const pdf = await (await fetch(`${services.url}/vault-storage/${documentId}`)).text()
  return [doseIn(posted.body), doseIn(pdf)]
}

function footer() {
  const session = sessionOf(sessionId)
  const status = session!.ui.save_status_by_doc[documentId] ?? 'idle'
  return noteStateOf(sessionDocumentOf(session, documentId)!, status, 'ready')
}

async function expectTrueFooter(): Promise<void> {
  const { isPublished, isPrintable } = footer()
  // Printing must be offered exactly when the footer says "Published". An unpublished footer makes
  // no claim, so the services are asked only in the other case.
  expect(isPrintable).toBe(isPublished)
  if (isPublished) expect(await published()).toEqual([dose, dose])
}

beforeEach(async () => {
  services = await connectStandIns()
  configureSDK()
  provideCorrectPublishStates(withPendingWithdrawals)
  // The "PDF" is the HTML itself, which lets `published` read the dose back from the vault.
  vi.spyOn(getPlatform().printer, 'htmlToPdf').mockImplementation(async (html) => new Blob([html]))
  await loadSessionDetails(sessionId)
  documentId = (await createNoteDocument(sessionId, 'Prescription'))!.document_id
  await edit('5 mg')
})

/**
 * 5 requests, 3 faults and 3 next steps give 45 cases.
 */
const cases = Object.keys(REQUESTS).flatMap((name) =>
  ['refused', 'lost', 'late'].flatMap((fault) =>
    ['an edit', 'a reload', 'a restart'].map((next) => [name, fault, next]),
  ),
)

it.each(cases)(
  'says "Published" only of the text in the medical record when the %s is %s before %s',
  async (name, fault, next) => {
    const request = REQUESTS[name as keyof typeof REQUESTS]
    const isOfPublish = ofPublish.includes(name)
    // A fault in an edit's requests matters only with a published version to withdraw, so 5 mg is
    // published first.
    if (!isOfPublish) {
      await publish()
      expect([footer().isPrintable, await published()]).toEqual([true, ['5 mg', '5 mg']])
    }
    let answer = () => {}
    // Lets the poll below look only at requests sent after the fault was set.
    const seen = services.log.length
    // "refused" answers 503, "lost" drops the connection after the work, and "late" holds the
    // request until `answer` is called.
    services.fail({
      ...request,
      ...(fault === 'refused' && { status: 503 }),
      ...(fault === 'lost' && { drop: true, afterWork: true }),
      ...(fault === 'late' && { heldUntil: new Promise<void>((resolve) => (answer = resolve)) }),
    })
    const acting: Promise<unknown>[] = [isOfPublish ? publish() : edit('10 mg')]
    if (fault === 'late') {
      // Status 0 marks a logged request that has no answer yet. Going on earlier would let the
      // edit overtake the request it should meet halfway.
      await expect.poll(() => services.log.slice(seen).some(({ status }) => status === 0)).toBe(true)
      acting.push(edit('10 mg'))
      await loadSessionDetails(sessionId)
      await expectTrueFooter()
      answer()
    }
    await Promise.all(acting)
    await expectTrueFooter()
    // A restart also empties the stored content before the reload; "an edit" skips both and goes
    // on with what is in memory.
    if (next === 'a restart') useAppStore.getState().clearSessionV2Content(sessionId)
    if (next !== 'an edit') await reload()
    await expectTrueFooter()

    // Whatever the fault left behind, the next edit must withdraw the version and the next publish
    // must succeed, also after a reload.
    services.clearFaults()
    expect(await edit('10 mg')).toBe(true)
    expect([footer().isPublished, await published()]).toEqual([false, null])
    await publish()
    await reload()
    expect([footer().isPrintable, await published()]).toEqual([true, ['10 mg', '10 mg']])
  },
)

it('publishes no version that was edited during the check for other changes, also when the note was left', async () => {
  let answer = () => {}
  const heldUntil = new Promise<void>((resolve) => (answer = resolve))
  // Holds one read of the document, so that the edit falls between the start of the publish and
  // the end of its check.
  services.fail({ method: 'GET', path: `/documents/${documentId}`, heldUntil, times: 1 })
  const publishing = publish()
  await expect.poll(() => services.log.some(({ status }) => status === 0)).toBe(true)
  await edit('10 mg')
  openNotes.clear()
  answer()
  await publishing
  expect([footer().isPublished, await published()]).toEqual([false, null])
})

it('sends and publishes no version that another computer has changed meanwhile, and reads the new one', async () => {
  await publish()
  await reload()
  const withdrawn = { emr_webhook: { status: 'unpublished' } }
  const update = { document_id: documentId, session_id: sessionId, tiptap_json: json('10 mg') }
  // Goes to the service directly, so the store does not learn of it and the footer still offers
  // printing.
  await scribeService.updateDocument({ ...update, publish: withdrawn })
  expect(footer().isPrintable).toBe(true)
  await expect(exportDocumentPdf(sessionId, documentId, 'Note')).rejects.toThrow('another computer')
  // The refused export marks the document for a reload. The publish that follows sends nothing
  // new, and only after `reload` has taken over 10 mg does one succeed.
  expect([footer().isPrintable, sessionOf(sessionId)?.ui.pending_reload_doc_id]).toEqual([false, documentId])
  await publish()
  expect(await published()).toBeNull()
  await reload()
  await publish()
  expect(await published()).toEqual(['10 mg', '10 mg'])
})

it('publishes no document with the name of a patient whom another computer has replaced since the review', async () => {
  const body = JSON.stringify({ patient_details: { oid: 'p9', name: 'Another Patient' } })
  const headers = { authorization: 'Bearer access', 'x-timezone': 'UTC' }
  const url = `${services.url}/voice/recordings/v2/sessions/${sessionId}`
  // Sent with a plain `fetch`, between the opening of the review and the press of "Publish", so
  // that the store still has the former patient.
  await publish(() => fetch(url, { method: 'PATCH', headers, body }))
  expect(await published()).toBeNull()
  await publish()
  expect(await published()).toEqual(['5 mg', '5 mg'])
})

it('withdraws a version that another computer has published since the note was opened', async () => {
  const publish = { emr_webhook: { status: 'success', updated_at: 1_700_000_000 } }
  await scribeService.updateDocument({ document_id: documentId, session_id: sessionId, publish })
  expect(await edit('10 mg')).toBe(true)
  const { data } = await scribeService.getDocument({ documentId })
  // The withdrawal keeps the other computer's `updated_at` as `published_at`, which shows that the
  // edit took notice of a version absent from the store.
  expect(data?.publish).toMatchObject({ emr_webhook: { status: 'unpublished', published_at: 1_700_000_000 } })
})
