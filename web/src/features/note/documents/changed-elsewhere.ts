import { isRecord } from '@common/is-record.ts'
import { useAppStore } from '@/core/store'
import { loadSessionDetails } from '@/features/recording/engine'
import { confirmVersion, fetchDocument, holdsEarlier, knownVersions } from './document-json'
import { documentSaveQueue } from './saving/save-queue'
import { unsavedRequestOf } from './saving/unsaved-requests'

export class ChangedElsewhereError extends Error {
  override name = 'ChangedElsewhereError'
  override message = 'This note was changed on another computer. Check it, and try again.'
}

/**
 * True if another computer has changed the note while it was open here. It is then read again. Call it before the note
 * leaves this computer, and when the doctor returns to it. `isEdited` tells of typing that no save has taken yet.
 */
export async function refreshIfChangedElsewhere(
  sessionId: string,
  documentId: string,
  isEdited = () => false,
): Promise<boolean> {
  const known = knownVersions.get(documentId)?.latest
  if (!known || unsavedRequestOf(documentId) || isEdited()) return false
  const [{ tiptapJson: stored }, { blocksToMarkdown, comparableContent }] = await Promise.all([
    fetchDocument(sessionId, documentId),
    // Not needed for the first screen
    import('../sections'),
  ])
  // An edit here may have been saved meanwhile
  if (known !== knownVersions.get(documentId)?.latest || !isRecord(stored) || isEdited()) return false
  if (comparableContent(stored) === comparableContent(known)) {
    confirmVersion(documentId, known)
    return false
  }
  if (await holdsEarlier(documentId, stored)) {
    const markdown = blocksToMarkdown(known.content ?? [])
    const request = { sessionId, documentId, json: known, markdown }
    await documentSaveQueue({ ...request, preserveTyping: true, staysPublished: true })
    return false
  }
  useAppStore.getState().setSessionV2Ui(sessionId, { pending_reload_doc_id: documentId })
  // For whether it is still published
  await loadSessionDetails(sessionId)
  return true
}
