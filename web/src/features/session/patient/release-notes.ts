import { changeSession, LOCAL_PUBLISH_STATUS, sessionOf } from '@/core/store'
import { setWithdrawalPending } from '@/features/note'
import { findContextDocument, warnOfPatient } from '@/features/recording/engine'

/**
 * Withdraws a session's notes whose patient was removed: one that still counted as published could not be published for
 * the next patient.
 */
export async function releaseNotes(sessionId: string): Promise<void> {
  const notes = sessionOf(sessionId)?.documents ?? []
  if (!notes.length) return
  // On demand: the patient picker must not load the documents service
  const { finishWithdrawal, withdrawPublished } = await import('@/features/note/documents')
  await Promise.all(
    notes.map(async ({ document_id }) => {
      if (!(await withdrawPublished(sessionId, document_id))) void finishWithdrawal(sessionId, document_id)
    }),
  )
  const { forgetRecord } = await import('@/features/records/client')
  await Promise.all(notes.map(({ document_id }) => forgetRecord(document_id)))
}

/** The context may hold the previous patient's history, or readings that were copied from their records. */
export async function warnOfContext(sessionId: string, previousName: string): Promise<void> {
  const context = findContextDocument(sessionId)
  if (!context) return
  const { document_id, get_url } = context
  const readStored = async () => {
    const { readDocumentMarkdown } = await import('@/features/note/documents')
    return readDocumentMarkdown(sessionId, document_id, get_url)
  }
  // This page may not have read it yet
  const text = context.content?.trim() || (await readStored().catch(() => null))?.trim()
  // The next patient's notes would be made with it
  if (text) warnOfPatient(sessionId, previousName)
}

/** When the patient is linked or corrected, since the published documents say something else about them, or nothing. */
export function offerToPublishAgain(sessionId: string): void {
  changeSession(sessionId, ({ documents }) => ({
    documents: documents.map((document) => {
      const { status, updated_at, published_at } = document.publish.emr_webhook ?? {}
      // The PDF of a publish that is under way has the earlier details too
      if (status !== 'success' && status !== LOCAL_PUBLISH_STATUS.unconfirmed) return document
      setWithdrawalPending(sessionId, document.document_id, true, true)
      const lastPublish = updated_at ?? published_at
      const emr_webhook = {
        status: LOCAL_PUBLISH_STATUS.earlierPatientDetails,
        ...(lastPublish !== undefined && { published_at: lastPublish }),
      }
      return { ...document, publish: { emr_webhook } }
    }),
  }))
}
