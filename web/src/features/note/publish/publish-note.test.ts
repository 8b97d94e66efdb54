import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getPlatform } from '@/core/platform'
import { setTransport } from '@/core/request'
import { sessionOf, useAppStore, type SessionDocument } from '@/core/store'
import type { NoteSection } from '../sections'
import { publishNote } from './publish-note'

const form = { url: 'https://vault.test/?signature=secret', fields: { key: 'k' } }
const sections = [
  { key: 'rx', kind: 'MEDICATION_TABLE', payload: { rows: [], ai_suggestions: ['Warfarin'] } },
] as unknown as NoteSection[]

let statuses: { publish: number; form: number; uploads: number[] }
let requests: { url: string; body: unknown }[]
const upload = vi.fn<typeof fetch>()

const respond = (status: number, body: object = {}) =>
  ({ status, text: async () => JSON.stringify(body) }) as Response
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
  statuses = { publish: 200, form: 200, uploads: [204] }
  requests = []
  setTransport({
    async request(url, init) {
      requests.push({ url, body: init?.body })
      return url.endsWith('/publish')
        ? respond(statuses.publish)
        : respond(statuses.form, { data: { upload: form } })
    },
  })
  upload.mockReset().mockImplementation(async () => respond(statuses.uploads.shift()!))
  vi.stubGlobal('fetch', upload)
  vi.spyOn(getPlatform().printer, 'htmlToPdf').mockResolvedValue(new Blob(['%PDF-1.7']))
  const documents = [{ document_id: 'n1', publish: {} } as SessionDocument]
  useAppStore.getState().setSessionV2Content('s/1', { documents })
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

it('posts the sections without suggestions, uploads the PDF with a fresh form after a 403, and marks the note', async () => {
  const logged = vi.spyOn(console, 'log').mockReturnValue()
  statuses.uploads = [403, 204]
  expect(await publish({ vaultForm: Promise.resolve(form) })).toEqual({ ok: true })

  expect(requests.map(({ url }) => url.split('/v1')[1])).toEqual([
    '/sessions/s%2F1/documents/n1/publish',
    '/sessions/s%2F1/documents/n1/vault-upload?publish_document_type=prescription',
  ])
  expect(requests[0]!.body).not.toContain('Warfarin')
  expect(upload).toHaveBeenCalledTimes(2)
  // Otherwise the host adds the doctor's token when the storage is on the maker's domain.
  expect(upload.mock.calls[0]![1]).toMatchObject({ credentials: 'omit' })
  expect(note()).toMatchObject({
    publish: { emr_webhook: { status: 'success' } },
    vault_document_type: 'NALVOPRESCRIPTION',
  })
  expect(JSON.stringify(logged.mock.calls)).not.toContain('secret')
})

it.each([
  [{ publish: 0 }, {}, 'publish_rejected', undefined],
  [{ publish: 500, uploads: [500] }, {}, 'publish_rejected', undefined],
  [{ form: 0 }, {}, 'pdf_upload_rejected', 'prescription'],
  [{ uploads: [0] }, {}, 'pdf_upload_rejected', 'prescription'],
  [{ uploads: [403, 403, 204] }, {}, 'pdf_upload_rejected', 'prescription'],
  [{}, { pdfHtml: '' }, 'pdf_generation_failed', 'prescription'],
  [{}, { sections: [] }, 'no_sections', undefined],
])('with the statuses %j and %j it fails as %s', async (changed, request, reason, storedType) => {
  Object.assign(statuses, changed)
  expect(await publish(request)).toEqual({ ok: false, reason })
  expect([note().publish, note().publish_document_type]).toEqual([{}, storedType])
})
