/*
 * Checks what happens to a session's notes when its patient is removed, and when one is linked
 * after a note was published. Both tests go through `unlinkPatient` and `linkPatient` and look at
 * the calls, toasts and stored documents that result.
 */
import { expect, it, vi } from 'vitest'
import { watchToasts } from '@/core/stand-ins.testing'
import { sessionOf } from '@/core/store'
import { dropSuggestions } from '@/features/askai/suggestions'
import { withdrawPublished } from '@/features/note/documents'
import { scribeService } from '@/features/recording/engine'
import { forgetRecord } from '@/features/records/client'
import { note, resetStore, setSession } from '../session.testing'
import { linkPatient, unlinkPatient } from './patient-actions'

// Vitest hoists these mocks above the imports, and they also apply to modules that are imported on
// demand.
vi.mock('@/features/note/documents', () => ({
  withdrawPublished: vi.fn(async () => true),
  finishWithdrawal: vi.fn(),
  // The context below has no content in the store, so the warning depends on this text being read
  // and not blank.
  readDocumentMarkdown: async () => 'Potassium: 4.4',
}))
vi.mock('@/features/records/client', () => ({ forgetRecord: vi.fn(async () => {}) }))
vi.mock('@/features/askai/suggestions', () => ({
  dropSuggestions: vi.fn(),
}))

it("dismisses suggestions, unpublishes notes and mentions the context when the session's patient is removed", async () => {
  resetStore()
  const toasts = watchToasts()
  vi.spyOn(scribeService, 'patchSessionStatus').mockResolvedValue({ success: true } as never)
  setSession({
    created_at: '1',
    patient_details: { oid: 'p1', username: 'Ravi', age: 40, biologicalSex: 'M' },
    documents: [{ ...note('published'), publish: { emr_webhook: { status: 'success' } } }, note('draft')],
    context: [{ ...note('context'), document_type: 'context', content: null }],
  })

  // The context document is kept apart from `documents`, so the calls expected below name just the
  // two notes.
  expect(await unlinkPatient('s1', 'p1')).toBe(true)
  // Another computer may have published the draft meanwhile
  expect(vi.mocked(withdrawPublished).mock.calls).toEqual([
    ['s1', 'published'],
    ['s1', 'draft'],
  ])
  // The previous patient's records would keep showing the next one's note
  expect(vi.mocked(forgetRecord).mock.calls).toEqual([['published'], ['draft']])
  expect(vi.mocked(dropSuggestions).mock.calls).toEqual([['s1']])
  // Polled, as the warning may appear only after `unlinkPatient` has resolved.
  await expect.poll(() => toasts).toEqual(["Check the patient and the context of Ravi's visit"])
})

it('offers to publish again for a patient who was linked after the publish', async () => {
  resetStore()
  vi.spyOn(scribeService, 'patchSessionStatus').mockResolvedValue({ success: true } as never)
  const publish = { emr_webhook: { status: 'success', updated_at: 1 } }
  setSession({ created_at: '1', documents: [note('published', { publish })] })

  expect(await linkPatient('s1', { oid: 'p1', username: 'Ravi', age: 40, biologicalSex: 'M' })).toBe(true)
  // The earlier `updated_at` of 1 is kept as `published_at`, and the success gives way to a status
  // that asks for another publish.
  expect(sessionOf('s1')?.documents[0]?.publish).toEqual({
    emr_webhook: { status: 'earlier_patient_details', published_at: 1 },
  })
})
