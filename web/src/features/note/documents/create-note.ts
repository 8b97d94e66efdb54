/*
 * Creates a document on the server, then builds the store's record of it from the answer. The
 * server comes first because it assigns the id.
 */
import { newSessionDocument, useAppStore, type SessionDocument } from '@/core/store'
import { scribeService } from '@/features/recording/engine'
import { send } from './api'

export async function createNoteDocument(
  sessionId: string,
  name: string,
  type?: string,
  { skipStoreUpdate = false } = {},
): Promise<SessionDocument | null> {
  const request = { session_id: sessionId, document_name: name, type: type ?? 'markdown' }
  const data = (await send(() => scribeService.createDocument(request), 'create document', 'addNote error:'))
    ?.data
  // A refused request, an exception and an answer without an id all end here, before the store is
  // touched.
  if (!data?.document_id) return null
  const note = newSessionDocument({
    document_id: data.document_id,
    template_id: data.template_id ?? '',
    document_name: name,
    document_type: 'notes',
    type: request.type,
    edit_url: data.presigned_url ?? null,
  })
  if (!skipStoreUpdate) useAppStore.getState().addSessionV2Document(sessionId, note)
  return note
}
