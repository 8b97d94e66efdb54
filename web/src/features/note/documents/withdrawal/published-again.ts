import { toEpochSeconds } from '@common/service-time.ts'
import { useAppStore, type PublishState } from '@/core/store'
import { readDocumentDetails } from '../api'
import { OUTDATED_MS } from '../document-json'
import { setWithdrawalPending, withdrawalPendingSince } from './pending-withdrawals'
import { isLatestTextPublished } from '../record-document'

/**
 * For a withdrawal that failed before this computer slept or was closed. True if another one has corrected and published
 * the note since: that version stays in the medical record.
 */
export async function wasPublishedAgain(sessionId: string, documentId: string): Promise<boolean> {
  const since = withdrawalPendingSince(documentId)
  if (!since || Date.now() - since < OUTDATED_MS) return false
  const data = await readDocumentDetails(documentId, 'check publish state')
  if (!data || !isLatestTextPublished(data)) return false
  if ((toEpochSeconds(data.published_at) ?? 0) * 1000 < since + OUTDATED_MS) return false
  setWithdrawalPending(sessionId, documentId, false)
  useAppStore
    .getState()
    .setSessionV2Document(sessionId, documentId, { publish: data.publish as PublishState })
  return true
}
