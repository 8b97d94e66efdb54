import type { JSONContent } from '@tiptap/core'
import { SerialQueue } from '@common/serial-queue.ts'
import { keepPageDuring } from '@/core/request'
import { LOCAL_PUBLISH_STATUS, sessionOf, useAppStore } from '@/core/store'
import { deletedDocuments, setLastSavedAt } from '@/features/recording/engine'
import { knownVersions, OUTDATED_MS, saveDocumentJson } from '../document-json'
import { saveDocumentMarkdown } from '../document-markdown'
import { sessionDocumentOf } from '../document-record'
import { isWithdrawalPending, pendingWithdrawals } from '../withdrawal/pending-withdrawals'
import { retrySaveLater } from './save-retries'
import { publishStateOf, unpublishNote, withdrawPublished } from '../withdrawal/unpublish'
import {
  failedDocuments,
  saveOutcomeChanged,
  unsavedRequests,
  type DocumentSaveRequest,
} from './unsaved-requests'

const queues = new Map<string, SerialQueue>()

/** Runs work in the document's save queue. A read-modify-write must happen within one call. */
export function inSaveOrder<T>(documentId: string, work: () => Promise<T>): Promise<T> {
  const queue = queues.get(documentId) ?? new SerialQueue()
  queues.set(documentId, queue)
  return queue.run(work)
}

/**
 * Saves a note after its earlier saves have settled. True when both JSON and markdown were written; never
 * rejects.
 */
export async function documentSaveQueue(request: DocumentSaveRequest): Promise<boolean> {
  const { sessionId, documentId, statusKey = documentId, preserveTyping = false } = request
  if (!documentId || deletedDocuments.has(documentId)) return false
  const { statusKey: earlierKey = documentId, staysPublished } = unsavedRequests.get(documentId) ?? request
  // If the save before fails, this one brings its changes
  request.staysPublished &&= staysPublished
  unsavedRequests.set(documentId, request)
  return inSaveOrder(documentId, async () => {
    if (deletedDocuments.has(documentId)) return false
    // A generated or copied note does not count as unsaved typing, which keeps the page too
    const isSaved = await keepPageDuring(() => save(request)).catch(() => false)
    if (unsavedRequests.get(documentId) === request) {
      if (isSaved) unsavedRequests.delete(documentId)
      failedDocuments[isSaved ? 'delete' : 'add'](documentId)
      if (!isSaved) retrySaveLater(documentId, () => retryFailedSave(documentId))
      saveOutcomeChanged.emit()
    }
    const staysTyping = preserveTyping && sessionOf(sessionId)?.ui.save_status_by_doc[statusKey] === 'typing'
    const { setDocSaveStatus } = useAppStore.getState()
    if (!staysTyping) setDocSaveStatus(sessionId, statusKey, isSaved ? 'synced' : 'error')
    // A generated note moves from its run's key to its own, and a failure must not stay behind
    if (earlierKey !== statusKey) setDocSaveStatus(sessionId, earlierKey, 'idle')
    return isSaved
  })
}

/** True once the server has everything. */
export async function retryFailedSave(documentId: string): Promise<boolean> {
  await awaitDocumentSaves(documentId)
  const failed = unsavedRequests.get(documentId)
  return !failed || documentSaveQueue({ ...failed, preserveTyping: true })
}

/** Resolves when the saves queued so far have settled. */
export async function awaitDocumentSaves(documentId: string): Promise<void> {
  await queues.get(documentId)?.idle()
}

/**
 * Waits for the saves of all documents, and retries those that failed. True when the server has everything.
 */
export async function finishAllSaves(): Promise<boolean> {
  return !(await Promise.all(Array.from(unsavedRequests.keys(), retryFailedSave))).includes(false)
}

export const isDocumentSaving = (documentId: string) => Boolean(queues.get(documentId)?.size)

/**
 * Withdraws a published version that is still in the medical record although the note has changed, and retries until
 * that works. A failed save does so itself, but a reload ends its retries.
 */
export async function finishWithdrawal(sessionId: string, documentId: string): Promise<void> {
  const needsWithdrawal = () => {
    const known = publishStateOf(sessionId, documentId)
    if (!known) return isWithdrawalPending(documentId)
    return known.emr_webhook?.status === LOCAL_PUBLISH_STATUS.outdated
  }
  const finish = () =>
    inSaveOrder(documentId, async () => {
      if (!needsWithdrawal()) return true
      // Not needed for the first screen
      const { wasPublishedAgain } = await import('../withdrawal/published-again')
      return (await wasPublishedAgain(sessionId, documentId)) || unpublishNote(sessionId, documentId)
    })
  // A key of its own, since a failed save of the note may be waiting too
  if (needsWithdrawal() && !(await finish())) retrySaveLater(`withdrawal of ${documentId}`, finish)
}

/** For the start of the program. */
export function finishPendingWithdrawals(): void {
  for (const { sessionId, documentId } of pendingWithdrawals()) void finishWithdrawal(sessionId, documentId)
}

async function save(request: DocumentSaveRequest): Promise<boolean> {
  const { sessionId, documentId, json, markdown, ifOutdated } = request
  const { confirmedAt = Infinity } = knownVersions.get(documentId) ?? {}
  if (ifOutdated && json && Date.now() - confirmedAt > OUTDATED_MS) {
    // Not needed for the first screen
    const { saveBesideNewer } = await import('./save-beside-newer')
    const isSaved = await saveBesideNewer({ ...request, json }, documentSaveQueue)
    if (isSaved !== undefined) return isSaved
  }
  const editUrl = sessionDocumentOf(sessionOf(sessionId), documentId)?.edit_url
  const isPublished = publishStateOf(sessionId, documentId)?.emr_webhook?.status === 'success'
  const done = await Promise.all([
    // Otherwise the medical record would keep a version that the doctor has changed
    (request.staysPublished && isPublished) || withdrawPublished(sessionId, documentId),
    !json || saveDocumentJson(sessionId, documentId, json),
    saveDocumentMarkdown(sessionId, documentId, markdown, editUrl),
  ])
  if (done.includes(false)) return false
  recordSave(sessionId, documentId, markdown)
  return true
}

/**
 * For content added while no editor is open; call it inside `inSaveOrder`. The JSON is written last because
 * it is what a retry checks: after a failure, the addition must still be missing from it.
 */
export async function saveMarkdownThenJson({
  sessionId,
  documentId,
  json,
  markdown,
}: DocumentSaveRequest & { json: JSONContent }): Promise<boolean> {
  if (deletedDocuments.has(documentId) || !(await withdrawPublished(sessionId, documentId))) return false
  const editUrl = sessionDocumentOf(sessionOf(sessionId), documentId)?.edit_url
  if (!(await saveDocumentMarkdown(sessionId, documentId, markdown, editUrl))) return false
  if (!(await saveDocumentJson(sessionId, documentId, json))) return false
  recordSave(sessionId, documentId, markdown)
  return true
}

function recordSave(sessionId: string, documentId: string, markdown: string): void {
  const last_saved_at = Math.floor(Date.now() / 1000)
  setLastSavedAt(documentId, last_saved_at)
  useAppStore.getState().setSessionV2Document(sessionId, documentId, { content: markdown, last_saved_at })
}
