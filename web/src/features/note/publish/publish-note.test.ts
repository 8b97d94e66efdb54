/*
 * Runs publishNote against three faked endpoints and checks both its result and the state it
 * leaves on the note in the store. Requests for the form and the publish go through the faked
 * transport, while the PDF goes through the stubbed global fetch. Each test adjusts the shared
 * answers before it publishes, and the setup before each test restores answers under which
 * everything succeeds.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getPlatform } from '@/core/platform'
import { setTransport } from '@/core/request'
import { sessionOf, useAppStore, type SessionDocument } from '@/core/store'
import { scribeService } from '@/features/recording/engine'
import { finishWithdrawal } from '../documents/saving/save-queue'
import type { NoteSection } from '../sections'
import { publishNote } from './publish-note'

const form = { url: 'https://vault.test/?signature=secret', fields: { key: 'k' } }
/**
 * The differing end of the address shows which of the two forms an upload used.
 */
const freshForm = { ...form, url: `${form.url}2` }
const sections = [
  { key: 'rx', kind: 'MEDICATION_TABLE', payload: { rows: [], ai_suggestions: ['Warfarin'] } },
] as unknown as NoteSection[]

type Endpoint = 'publish' | 'form' | 'vault'
/**
 * The numbers are HTTP statuses, with 0 for no answer. Each upload takes the next entry of
 * uploads. The endpoint in webPageFrom sends HTML with its usual status, as a login page would.
 */
let answers: { publish: number; form: number; uploads: number[]; webPageFrom?: Endpoint }
let requests: { url: string; body: unknown }[]
const upload = vi.fn<typeof fetch>()

function respond(endpoint: Endpoint, status: number, body: object = {}): Response {
  const text = answers.webPageFrom === endpoint ? '<!DOCTYPE html><p>Log in' : JSON.stringify(body)
  // The request code reads nothing but the status and the text, so the fake needs no more.
  return { status, text: async () => text } as Response
}
const publish = (more = {}) =>
  publishNote({
    sessionId: 's/1',
    documentId: 'n1',
    sections,
    pdfHtml: '<p>Note</p>',
    documentType: 'prescription',
    ...more,
  })
const note = () => sessionOf('s/1')!.documents[0]!

beforeEach(() => {
  answers = { publish: 200, form: 200, uploads: [204] }
  requests = []
  setTransport({
    async request(url, init) {
      requests.push({ url, body: init?.body })
      return url.endsWith('/publish')
        ? respond('publish', answers.publish)
        : respond('form', answers.form, { data: { upload: freshForm } })
    },
  })
  upload.mockReset().mockImplementation(async () => respond('vault', answers.uploads.shift()!))
  vi.stubGlobal('fetch', upload)
  // The blob must not be empty, because a PDF of size 0 counts as failed.
  vi.spyOn(getPlatform().printer, 'htmlToPdf').mockResolvedValue(new Blob(['%PDF-1.7']))
  // The note starts without a publish status, so a restored note shows undefined in the table
  // below.
  const documents = [{ document_id: 'n1', publish: {} } as SessionDocument]
  useAppStore.getState().setSessionV2Content('s/1', { documents })
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

it('posts the sections without suggestions, uploads the PDF with a fresh form after a 403, and marks the note', async () => {
  const logged = vi.spyOn(console, 'log').mockReturnValue()
  answers.uploads = [403, 204]
  expect(await publish({ vaultForm: Promise.resolve(form) })).toEqual({ ok: true })

  // The form passed in is used first, so a form is requested only after the 403. The publish comes
  // last, once the PDF is stored. The slash in "s/1" must arrive encoded, or it would split the
  // path.
  expect(requests.map(({ url }) => url.split('/v1')[1])).toEqual([
    '/sessions/s%2F1/documents/n1/vault-upload?publish_document_type=prescription',
    '/sessions/s%2F1/documents/n1/publish',
  ])
  expect(requests[1]!.body).not.toContain('Warfarin')
  expect(upload.mock.calls.map(([url]) => url)).toEqual([form.url, freshForm.url])
  // Otherwise the host adds the doctor's token when the storage is on the maker's domain.
  expect(upload.mock.calls[0]![1]).toMatchObject({ credentials: 'omit' })
  expect(note()).toMatchObject({
    publish: { emr_webhook: { status: 'success' } },
    vault_document_type: 'NALVOPRESCRIPTION',
  })
  // The signature is in the query of the upload address, which must be cut off before logging.
  expect(JSON.stringify(logged.mock.calls)).not.toContain('secret')
})

// The last column tells whether the medical record may hold the text. After 0, 503 or a web page
// the service may have accepted the publish, so the note stays unconfirmed. A 400 is a clear
// refusal, and a failed PDF means that nothing was posted, so the earlier state returns. The row
// with two 403s shows that only one fresh form is tried.
it.each([
  [{ publish: 0 }, {}, 'network_error', 'unconfirmed'],
  [{ publish: 503 }, {}, 'publish_rejected', 'unconfirmed'],
  [{ publish: 400 }, {}, 'publish_rejected', undefined],
  [{ webPageFrom: 'publish' }, {}, 'publish_rejected', 'unconfirmed'],
  [{ webPageFrom: 'form' }, {}, 'pdf_upload_rejected', undefined],
  [{ webPageFrom: 'vault' }, {}, 'pdf_upload_rejected', undefined],
  [{ form: 0 }, {}, 'pdf_upload_rejected', undefined],
  [{ uploads: [0] }, {}, 'pdf_upload_rejected', undefined],
  [{ uploads: [403, 403, 204] }, {}, 'pdf_upload_rejected', undefined],
  [{}, { pdfHtml: '' }, 'pdf_generation_failed', undefined],
  [{}, { sections: [] }, 'no_sections', undefined],
])(
  'with the answers %j and %j it fails as %s, and the note is %s',
  async (changed, request, reason, status) => {
    Object.assign(answers, changed)
    expect(await publish(request)).toEqual({ ok: false, reason })
    // The document type is recorded only on success, so it stays undefined in every row.
    expect([note().publish.emr_webhook?.status, note().publish_document_type]).toEqual([status, undefined])
  },
)

it('withdraws the outdated version that a failed publish leaves in the medical record', async () => {
  const withdraw = vi
    .spyOn(scribeService, 'updateDocument')
    .mockResolvedValue({ ok: false, status_code: 503 })
  const publishing = { emr_webhook: { status: 'outdated' } }
  useAppStore.getState().setSessionV2Document('s/1', 'n1', { publish: publishing })
  // This first attempt gets a 503, which leaves the withdrawal pending when the publish begins.
  await finishWithdrawal('s/1', 'n1')

  withdraw.mockResolvedValue({ ok: true, status_code: 200 })
  answers.uploads = [0]
  upload.mockImplementationOnce(async () => {
    // The retry finds a publish under way, which would replace the version
    window.dispatchEvent(new Event('online'))
    return respond('vault', 503)
  })
  expect(await publish()).toEqual({ ok: false, reason: 'pdf_upload_rejected' })
  // The failed publish restores the outdated status and starts the withdrawal again without
  // awaiting it, hence the polling.
  await expect.poll(() => note().publish.emr_webhook?.status).toBe('unpublished')
})
