import { sessionOf, useAppStore } from '@/core/store'
import { deletedDocuments, scribeService } from '@/features/recording/engine'
import { send } from './api'
import { sessionDocumentOf } from './document-record'
import { retryFailedSave } from './saving/save-queue'
import { discardUnsavedContent } from './saving/unsaved-requests'

/** Removes the note at once. If the server refuses, it comes back at the end of the list. */
export async function deleteNoteDocument(sessionId: string, documentId: string): Promise<boolean> {
  const note = sessionDocumentOf(sessionOf(sessionId), documentId)
  const store = useAppStore.getState()
  deletedDocuments.add(documentId)
  store.removeSessionV2Document(sessionId, documentId)
  const request = async () => {
    const response = await scribeService.deleteDocument(documentId)
    // Another computer has deleted it, or the answer to an earlier request was lost
    return { ...response, ok: response.ok || response.status_code === 404 }
  }
  if (await send(request, 'delete document', 'deleteNote error:')) {
    discardUnsavedContent(documentId)
    return true
  }
  deletedDocuments.delete(documentId)
  // Its last save may have ended meanwhile, so the content is read again
  if (note && !sessionDocumentOf(sessionOf(sessionId), documentId))
    store.addSessionV2Document(sessionId, { ...note, content: null })
  // Unsaved edits were held back by the deletion
  void retryFailedSave(documentId)
  return false
}

/** Renames the note at once, and undoes that if the server refuses. */
export async function renameNoteDocument(
  sessionId: string,
  documentId: string,
  name: string,
): Promise<boolean> {
  const currentName = () => sessionDocumentOf(sessionOf(sessionId), documentId)?.document_name
  const setName = (document_name: string) =>
    useAppStore.getState().setSessionV2Document(sessionId, documentId, { document_name })
  const oldName = currentName()
  setName(name)
  const update = { document_id: documentId, session_id: sessionId, document_name: name }
  if (await send(() => scribeService.updateDocument(update), 'update document', 'renameDocument error:'))
    return true
  if (oldName !== undefined && currentName() === name) setName(oldName)
  return false
}
