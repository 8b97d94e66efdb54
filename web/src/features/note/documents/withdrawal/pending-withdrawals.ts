/**
 * Notes that have changed, or whose patient has, and whose published version the service has not withdrawn. It still
 * reports them as published, so this outlives the page and a sign-out.
 */
import { isRecord } from '@common/is-record.ts'
import { parseJson } from '@common/parse-json.ts'
import { toEpochSeconds } from '@common/service-time.ts'
import { getStorage } from '@/core/platform'
import { isSignedInOwner, keepAfterSignOut, signedInOwner } from '@/core/request'
import { LOCAL_PUBLISH_STATUS, type SessionDocument } from '@/core/store'

const KEY = 'nalvoscribe.pending_withdrawals'

/** Between this computer's and the service's. */
const CLOCK_DIFFERENCE_MS = 180_000

keepAfterSignOut(KEY)

interface PendingWithdrawal {
  sessionId: string
  doctor: string
  /** When the first attempt began, or the patient changed. */
  since?: number
  /** Only the patient has changed: that version stays until the next publish. */
  isKept?: boolean
}

/** By document id. */
function readPending(): Map<string, PendingWithdrawal> {
  const stored = parseJson(getStorage().local.get(KEY) ?? '')
  return new Map(Object.entries(isRecord(stored) ? (stored as Record<string, PendingWithdrawal>) : {}))
}

export function setWithdrawalPending(
  sessionId: string,
  documentId: string,
  isPending: boolean,
  isKept = false,
): void {
  const pending = readPending()
  const known = pending.get(documentId)
  if (isPending ? known && (isKept || !known.isKept) : !known) return
  if (isPending) pending.set(documentId, { sessionId, doctor: signedInOwner(), since: Date.now(), isKept })
  else pending.delete(documentId)
  const { local } = getStorage()
  if (pending.size) local.set(KEY, JSON.stringify(Object.fromEntries(pending)))
  else local.remove(KEY)
}

export function isWithdrawalPending(documentId: string): boolean {
  const known = readPending().get(documentId)
  return known !== undefined && !known.isKept
}
export const withdrawalPendingSince = (documentId: string) => readPending().get(documentId)?.since

/** The signed-in doctor's. The service refuses those of others. */
export const pendingWithdrawals = () =>
  Array.from(readPending(), ([documentId, pending]) => ({ documentId, ...pending })).filter(
    ({ doctor, isKept }) => !isKept && isSignedInOwner(doctor),
  )

/** Corrects what the service says of notes that it should have withdrawn. */
export function withPendingWithdrawals(documents: SessionDocument[]): SessionDocument[] {
  const pending = readPending()
  return documents.map((document) => {
    const { emr_webhook } = document.publish
    const known = pending.get(document.document_id)
    if (emr_webhook?.status !== 'success' || !known) return document
    const { updated_at: published_at } = emr_webhook
    const { isKept, since = 0 } = known
    // Another computer has published it again
    if (isKept && (toEpochSeconds(published_at) ?? 0) * 1000 > since + CLOCK_DIFFERENCE_MS) return document
    const status = isKept ? LOCAL_PUBLISH_STATUS.earlierPatientDetails : LOCAL_PUBLISH_STATUS.outdated
    return { ...document, publish: { emr_webhook: { status, published_at } } }
  })
}
