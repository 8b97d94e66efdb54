/*
 * Marks a published note as changed, first at the service and then in the app's store. The store
 * is written only after the service has accepted the update, so a failed request returns false and
 * leaves the stored state as it was.
 */
import { sessionOf, useAppStore, type PublishState } from '@/core/store'
import { scribeService } from '@/features/recording/engine'
import { send } from './api'
import { sessionDocumentOf } from './document-record'

/**
 * A successful publish has its time in updated_at; any other status carries it in published_at.
 */
export function publishedAtOf(webhook: PublishState['emr_webhook']) {
  return webhook?.status === 'success' ? webhook.updated_at : webhook?.published_at
}

/** Marks a published note as changed since. */
export async function unpublishNote(sessionId: string, documentId: string): Promise<boolean> {
  const emr_webhook = {
    status: 'unpublished',
    updated_at: Math.floor(Date.now() / 1000),
    published_at: publishedAtOf(sessionDocumentOf(sessionOf(sessionId), documentId)?.publish.emr_webhook),
  }
  const publish = { emr_webhook: { ...emr_webhook, error: null } }
  const update = { document_id: documentId, session_id: sessionId, publish }
  if (!(await send(() => scribeService.updateDocument(update), 'unpublish document', 'unpublishDoc error:')))
    return false
  useAppStore.getState().setSessionV2Document(sessionId, documentId, { publish: { emr_webhook } })
  return true
}
