import type { JSONContent } from '@tiptap/core'
import { beforeEach, expect, it } from 'vitest'
import type { ServicesServer } from '@services/server.ts'
import { connectStandIns, watchToasts } from '@/core/stand-ins.testing'
import { sessionOf } from '@/core/store'
import { sectionOf } from '@/features/editor/blocks/blocks.testing'
import { decodeMarkdown } from '@/features/note'
import { readNoteContent } from '@/features/note/documents'
import { blocksToMarkdown } from '@/features/note/sections'
import { configureSDK, loadSessionDetails } from '@/features/recording/engine'
import { forAnotherSession, forAnyPatient } from '../for-another-session'
import { addedLabel } from './added-label'
import { copyNoteIntoSession } from './copy-note'

const [target, source] = ['sc-5a00000000000000000000000001', 'sc-5a00000000000000000000000003']
let services: ServicesServer

/**
 * Copies the first document of the source session. `adapt` is left out of the note altogether when
 * it isn't given, which is the plain copy.
 */
const copy = (adapt?: (note: JSONContent) => JSONContent) =>
  copyNoteIntoSession(target, source, { ...sessionOf(source)!.documents[0]!, ...(adapt && { adapt }) })

beforeEach(async () => {
  services = await connectStandIns()
  configureSDK()
  await Promise.all([loadSessionDetails(target), loadSessionDetails(source)])
})

const fromNovember = (note: JSONContent) => forAnotherSession(note, '17 Nov 25')

// In the first case every read fails. In the second only one does, so the plain markdown could
// still be read, but it can't be adapted and the copy has to be refused as well.
it.each([
  ['the source', {}, undefined],
  ['more than undated text', { times: 1 }, fromNovember],
])('creates no note when it cannot read %s', async (_, fault, adapt) => {
  services.fail({ method: 'GET', path: '/documents', status: 503, ...fault })
  const toasts = watchToasts()
  expect(await copy(adapt)).toBeNull()
  expect(toasts).toEqual(['Failed to copy note. Please try again.'])
  // The source is read before the note is created, so a failed read must leave no empty note
  // behind.
  expect(services.log.filter(({ method }) => method === 'POST')).toEqual([])
})

// The `s` flag lets a pattern run across line breaks. The leading `(?!.*132\/84)` demands that the
// reading appears nowhere, while the vital's name and unit must remain.
it.each([
  [
    'dates what was measured at an earlier visit',
    fromNovember,
    /5 days as of 17 Nov 2025.*132\/84.*17 Nov 25/s,
  ],
  [
    "keeps the names of another patient's vitals without the values",
    forAnyPatient,
    /^(?!.*132\/84).*Blood pressure.*mmHg/s,
  ],
])('%s', async (_, adapt, expected) => {
  const id = await copy(adapt)
  // The last PUT is the write of the copy. The content read back and the markdown sent are checked
  // separately, as the markdown is derived from the JSON and both have to be adapted.
  const written = services.log.findLast(({ method }) => method === 'PUT')!
  for (const text of [JSON.stringify(await readNoteContent(target, id!)), decodeMarkdown(written.body)])
    expect(text).toMatch(expected)
})

// The calendar dates must go, but 'In 3 days' stays because it is relative, and the ticked `[x]`
// comes back as `[ ]`.
it("keeps no ticks, and no dates of another patient's appointments and tests, in a favourite note", () => {
  const followUp = sectionOf('FOLLOW_UP', { date: '2127-01-15', notes: 'With reports' })
  const rows = [{ investigation: 'Creatinine', test_on: 'In 3 days', repeat_on: '15 Jan 2127' }]
  const checklist = sectionOf('NARRATIVE', { markdown: '- [x] Consent taken' })
  const content = [checklist, followUp, sectionOf('LAB_INVESTIGATIONS', { rows })]
  const copied = blocksToMarkdown(forAnyPatient({ type: 'doc', content }).content)
  expect(copied).toMatch(/^(?!.*15 Jan).*\[ \] Consent taken.*With reports.*In 3 days/s)
})

it('keeps a copy whose write failed as unsaved, until a retry succeeds', async () => {
  // Only the write fails. Creating the note still works, so the copy has an id and opens from the
  // content the queue kept.
  services.fail({ method: 'PUT', path: '/documents-storage/', status: 503 })
  const id = (await copy())!
  // A function, so that each poll reads the current store and not the status at this moment.
  const status = () => sessionOf(target)?.ui.save_status_by_doc[id]
  expect(status()).toBe('error')
  expect(JSON.stringify(await readNoteContent(target, id))).toContain('Paracetamol')
  services.clearFaults()
  // The fault has to be cleared before this event sets off the retry, or the retry would fail too.
  window.dispatchEvent(new Event('online'))
  await expect.poll(status).toBe('synced')
})

// Months count from 0, so 8 is September.
it.each([
  [new Date(2026, 8, 5).toISOString(), 'Added 05 Sept 26'],
  ['soon', ''],
  [undefined, ''],
])('labels a favourite added at %s %j', (time, label) => expect(addedLabel(time)).toBe(label))
