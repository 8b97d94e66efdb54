import { withAuthRetry } from '@/core/request'
import { LOCAL_PUBLISH_STATUS, mayBeInRecord, sessionOf, useAppStore, type PublishState } from '@/core/store'
import { scribeService } from '@/features/recording/engine'
import { readDocumentDetails } from '../api'
import { sessionDocumentOf } from '../document-record'
import { setWithdrawalPending } from './pending-withdrawals'

type Webhook = NonNullable<PublishState['emr_webhook']>

export function publishedAtOf(webhook: PublishState['emr_webhook']) {
  return webhook?.status === 'success' ? webhook.updated_at : webhook?.published_at
}

export const publishStateOf = (sessionId: string, documentId: string): PublishState | undefined =>
  sessionDocumentOf(sessionOf(sessionId), documentId)?.publish

/** Stores what is known about the note's published version. The time of the last publish stays. */
export function setPublishStatus(sessionId: string, documentId: string, webhook: Webhook): PublishState {
  const published_at = publishedAtOf(publishStateOf(sessionId, documentId)?.emr_webhook)
  const publish = { emr_webhook: { ...(published_at !== undefined && { published_at }), ...webhook } }
  useAppStore.getState().setSessionV2Document(sessionId, documentId, { publish })
  const needsWithdrawal = webhook.status === LOCAL_PUBLISH_STATUS.outdated
  // A publish that is under way replaces the old version only when it succeeds
  if (webhook.status !== LOCAL_PUBLISH_STATUS.unconfirmed)
    setWithdrawalPending(sessionId, documentId, needsWithdrawal)
  return publish
}

/**
 * Withdraws the published version of a note that has changed. The note stops counting as published at once, also when
 * the service refuses.
 */
export async function unpublishNote(sessionId: string, documentId: string): Promise<boolean> {
  const { emr_webhook } = setPublishStatus(sessionId, documentId, { status: LOCAL_PUBLISH_STATUS.outdated })
  const withdrawn = { ...emr_webhook, status: 'unpublished', updated_at: Math.floor(Date.now() / 1000) }
  const publish = { emr_webhook: { ...withdrawn, error: null } }
  const update = { document_id: documentId, session_id: sessionId, publish }
  const response = await withAuthRetry(
    () => scribeService.updateDocument(update),
    'unpublish document',
  ).catch((error: unknown) => console.error('unpublishDoc error:', error))
  // A deleted note is no longer published either
  if (!response || !(response.ok || response.status_code === 404)) return false
  setPublishStatus(sessionId, documentId, withdrawn)
  return true
}

/** For a note that changes, whether it was edited or regenerated. True if no version is left in the medical record. */
export async function withdrawPublished(sessionId: string, documentId: string): Promise<boolean> {
  if (mayBeInRecord(publishStateOf(sessionId, documentId))) return unpublishNote(sessionId, documentId)
  // Another computer may have published the note since it was opened here
  const publish = (await readDocumentDetails(documentId, 'check publish state'))?.publish as
    | PublishState
    | undefined
  if (publish?.emr_webhook?.status !== 'success') return true
  useAppStore.getState().setSessionV2Document(sessionId, documentId, { publish })
  return unpublishNote(sessionId, documentId)
}
