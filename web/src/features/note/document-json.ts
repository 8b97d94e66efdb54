/*
 * Reads and writes the editor JSON of a document through the scribe service. Reading also copies
 * the fresh read URL and the status into the store, while saving leaves the store alone. Neither
 * function throws when a request fails: the caller gets nulls or false.
 */
import type { JSONContent } from '@tiptap/core'
import { withAuthRetry } from '@/core/request'
import { useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { scribeService } from '@/features/recording/engine'

/** The editor's form of a document as it is stored, and where its markdown is. Nulls when it can't be read. */
export async function fetchDocument(
  sessionId: string,
  documentId: string,
): Promise<{ tiptapJson: unknown; presignedUrl: string | null }> {
  const answer = await withAuthRetry(() => scribeService.getDocument({ documentId }), 'fetch document').catch(
    () => null,
  )
  // An exception has become null above, and an error status or an answer without data ends up in
  // the same branch below.
  const data = answer && answer.status_code < 400 && answer.data
  if (!data) return { tiptapJson: null, presignedUrl: null }
  const { presigned_url = null, status, publish_document_type } = data
  // `status` and `publish_document_type` are written only if the answer has them, so what the
  // store knows is not overwritten with undefined.
  useAppStore.getState().setSessionV2Document(sessionId, documentId, {
    get_url: presigned_url,
    ...(status && { status }),
    ...(publish_document_type !== undefined && { publish_document_type }),
  })
  return { tiptapJson: data.tiptap_json ?? data.tip_tap_data ?? null, presignedUrl: presigned_url }
}

/**
 * False covers both an error status and an exception, but only the exception is sent to telemetry.
 */
export async function saveDocumentJson(
  session_id: string,
  document_id: string,
  tiptap_json: JSONContent,
): Promise<boolean> {
  try {
    const update = { document_id, session_id, tiptap_json, params: 'tiptap_json=true' }
    const answer = await withAuthRetry(() => scribeService.updateDocument(update), 'save document json')
    return answer.status_code < 400
  } catch (error) {
    const extra = { action: 'save_document_json', session_id, doc_id: document_id }
    telemetry.error(error, { domain: 'api', component: 's3', extra })
    return false
  }
}
