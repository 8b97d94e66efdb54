import { expect, it, vi } from 'vitest'
import { getPlatform } from '@/core/platform'
import { connectStandIns } from '@/core/stand-ins.testing'
import { recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import {
  createNoteDocument,
  deleteNoteDocument,
  documentSaveQueue,
  fetchDocumentMarkdown,
} from '@/features/note/documents'
import {
  configureSDK,
  createSession,
  ensureContextDocument,
  findContextDocument,
  scribeService,
  startRecording,
} from '@/features/recording/engine'
import { movePreparation } from '@/features/session/context'
import { wireFeatures } from './wire-features'

// Needed before the recording starts: it registers the `sessionRenewed` handler that calls
// `movePreparation`.
wireFeatures()

async function write(sessionId: string, documentId: string, markdown: string): Promise<void> {
  const content = [{ type: 'paragraph', content: [{ type: 'text', text: markdown }] }]
  await documentSaveQueue({ sessionId, documentId, json: { type: 'doc', content }, markdown })
}

// The two waits below may take 10 and 30 seconds, well over Vitest's default limit of 5 seconds
// for a test.
it(
  'takes what was prepared the evening before into the session that is recorded, and keeps notes in the history',
  { timeout: 60_000 },
  async () => {
    await connectStandIns()
    configureSDK()
    vi.spyOn(getPlatform().audioCapture, 'requestPermission').mockResolvedValue('granted')
    vi.spyOn(scribeService, 'startRecordingForExistingSession').mockResolvedValue({
      ok: true,
      status_code: 200,
    })
    const prepared = (await createSession())!
    await write(prepared, (await ensureContextDocument(prepared))!, 'Diabetic since 2019')
    await write(
      prepared,
      (await createNoteDocument(prepared, 'Plan', 'notes'))!.document_id,
      'Check the feet',
    )
    // 24 * 3,600,000 ms is one day, so the start below is expected to record into another session
    // than `prepared`.
    const created_at = new Date(Date.now() - 24 * 3_600_000).toISOString()
    // This computer has not read what another one has added
    useAppStore.getState().setSessionV2Content(prepared, { created_at, context: [], documents: [] })

    // One failed request keeps nothing back
    vi.spyOn(scribeService, 'createDocument').mockResolvedValueOnce({ ok: false, status_code: 503 })

    await startRecording(prepared)
    const id = recordingSessionId()
    expect([id === prepared, sessionOf(id)?.phase]).toEqual([false, 'recording'])
    const isContextClosed = () => sessionOf(id)?.ui.context_summary_loading
    // The flag has to be seen as true first; otherwise the check for false further down would also
    // pass if it had never been set.
    await vi.waitFor(() => expect(isContextClosed()).toBe(true), 10_000)
    await vi.waitFor(() => expect(sessionOf(id)!.documents).toHaveLength(1), 30_000)
    const [note] = sessionOf(id)!.documents
    expect(note?.document_name).toBe('Plan')
    expect(await fetchDocumentMarkdown(id, note!.document_id)).toBe('Check the feet')
    expect(await fetchDocumentMarkdown(id, findContextDocument(id)!.document_id)).toBe('Diabetic since 2019')
    expect(isContextClosed()).toBe(false)

    // Repeating the move keeps the old session while it still holds its note. Once that note is
    // deleted, the next move removes the session from the store.
    await movePreparation(prepared, id)
    expect(sessionOf(prepared)?.documents).toHaveLength(1)
    await deleteNoteDocument(prepared, sessionOf(prepared)!.documents[0]!.document_id)
    await movePreparation(prepared, id)
    expect(sessionOf(prepared)).toBeUndefined()
  },
)
