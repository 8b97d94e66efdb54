import { renderHook } from '@testing-library/react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { connectStandIns } from '@/core/stand-ins.testing'
import { sessionOf, useAppStore } from '@/core/store'
import { createNoteDocument, readNoteContent, saveDocumentJson } from '@/features/note/documents'
import { configureSDK, loadSessionDetails, scribeService } from '@/features/recording/engine'
import { useNewestNote } from './newest-note'

const sessionId = 'sc-5a00000000000000000000000002'
const note = (text: string) => ({
  type: 'doc',
  content: [{ type: 'paragraph', content: [{ type: 'text', text }] }],
})

// With null the save is skipped, so the other computer is the first to write in the note.
it.each([
  ['changed', note('5 mg')],
  ['begun', null],
])('reads a note again that another computer has %s, unless it has unsaved edits', async (_, stored) => {
  const services = await connectStandIns()
  configureSDK()
  await loadSessionDetails(sessionId)
  const { document_id } = (await createNoteDocument(sessionId, 'Prescription'))!
  if (stored) await saveDocumentJson(sessionId, document_id, stored)
  await readNoteContent(sessionId, document_id)
  const reads = () =>
    services.log.filter(({ method, path }) => method === 'GET' && path.includes(document_id))
  const isReloading = () => sessionOf(sessionId)!.ui.pending_reload_doc_id === document_id

  const { setDocSaveStatus } = useAppStore.getState()
  // Must be set before the hook mounts, since the hook refreshes at once.
  setDocSaveStatus(sessionId, document_id, 'typing')
  await scribeService.updateDocument({ document_id, session_id: sessionId, tiptap_json: note('10 mg') })
  const before = reads().length
  // Comes before renderHook, so that the hook's interval is the fake one. setTimeout stays real.
  vi.useFakeTimers({ toFake: ['setInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  renderHook(() => useNewestNote(sessionId, document_id, document_id))
  window.dispatchEvent(new Event('focus'))
  // Neither the mount nor the focus event may have led to a read or a reload.
  expect([reads().length, isReloading()]).toEqual([before, false])

  // With the edits saved, the same focus event now has to bring in the change.
  setDocSaveStatus(sessionId, document_id, 'synced')
  window.dispatchEvent(new Event('focus'))
  await expect.poll(isReloading, { timeout: 5000 }).toBe(true)

  // Nobody needs to come back for it
  useAppStore.getState().setSessionV2Ui(sessionId, { pending_reload_doc_id: null })
  // Equal to CHECK_EVERY_MS, so the interval fires once, this time without a focus event.
  vi.advanceTimersByTime(60_000)
  await expect.poll(isReloading, { timeout: 5000 }).toBe(true)
})
