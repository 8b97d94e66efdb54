/**
 * Notes that have changed, and whose published version the service has not withdrawn yet. It still reports them as
 * published, so this outlives the page and a sign-out.
 */
import { isRecord } from '@common/is-record.ts'
import { parseJson } from '@common/parse-json.ts'
import { getStorage } from '@/core/platform'
import { isSignedInOwner, keepAfterSignOut, signedInOwner } from '@/core/request'
import { LOCAL_PUBLISH_STATUS, type SessionDocument } from '@/core/store'

const KEY = 'nalvoscribe.pending_withdrawals'

keepAfterSignOut(KEY)

interface PendingWithdrawal {
  sessionId: string
  doctor: string
  /** When the first attempt began. */
  since?: number
}

/** By document id. */
function readPending(): Map<string, PendingWithdrawal> {
  const stored = parseJson(getStorage().local.get(KEY) ?? '')
  return new Map(Object.entries(isRecord(stored) ? (stored as Record<string, PendingWithdrawal>) : {}))
}

export function setWithdrawalPending(sessionId: string, documentId: string, isPending: boolean): void {
  const pending = readPending()
  if (pending.has(documentId) === isPending) return
  if (isPending) pending.set(documentId, { sessionId, doctor: signedInOwner(), since: Date.now() })
  else pending.delete(documentId)
  const { local } = getStorage()
  if (pending.size) local.set(KEY, JSON.stringify(Object.fromEntries(pending)))
  else local.remove(KEY)
}

export const isWithdrawalPending = (documentId: string) => readPending().has(documentId)
export const withdrawalPendingSince = (documentId: string) => readPending().get(documentId)?.since

/** The signed-in doctor's. The service refuses those of others. */
export const pendingWithdrawals = () =>
  Array.from(readPending(), ([documentId, { sessionId, doctor }]) => ({
    documentId,
    sessionId,
    doctor,
  })).filter(({ doctor }) => isSignedInOwner(doctor))

/** Corrects what the service says of notes that it should have withdrawn. */
export function withPendingWithdrawals(documents: SessionDocument[]): SessionDocument[] {
  const pending = readPending()
  return documents.map((document) => {
    const { emr_webhook } = document.publish
    if (emr_webhook?.status !== 'success' || !pending.has(document.document_id)) return document
    const outdated = { status: LOCAL_PUBLISH_STATUS.outdated, published_at: emr_webhook.updated_at }
    return { ...document, publish: { emr_webhook: outdated } }
  })
}
