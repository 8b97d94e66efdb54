import { mayBeInRecord, sessionOf } from '@/core/store'
import { getOpenEditor } from '@/features/note'

/**
 * Resets what a session's notes hold for a patient who was removed. Pending suggestions were made for that patient,
 * and a note that still counted as published could not be published for the next one.
 */
export async function releaseNotes(sessionId: string): Promise<void> {
  await Promise.all(
    (sessionOf(sessionId)?.documents ?? []).map(async ({ document_id, publish }) => {
      await dismissPendingSuggestions(sessionId, document_id)
      if (mayBeInRecord(publish)) await unpublish(sessionId, document_id)
    }),
  )
}

// Both import on demand: the patient picker must not load the editor.
async function dismissPendingSuggestions(sessionId: string, documentId: string): Promise<void> {
  const editor = getOpenEditor(sessionId, documentId)?.getEditor()
  if (!editor) return
  const { dismissSuggestions, getPendingSuggestions } = await import('@/features/askai/suggestions')
  const ids = editor.isDestroyed ? [] : getPendingSuggestions(editor.state).map(({ id }) => id)
  if (ids.length > 0) dismissSuggestions(editor, ids)
}

async function unpublish(sessionId: string, documentId: string): Promise<void> {
  const { finishWithdrawal, unpublishNote } = await import('@/features/note/documents')
  if (!(await unpublishNote(sessionId, documentId))) void finishWithdrawal(sessionId, documentId)
}
