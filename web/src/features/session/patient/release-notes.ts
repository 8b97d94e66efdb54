import { changeSession, LOCAL_PUBLISH_STATUS, mayBeInRecord, sessionOf } from '@/core/store'

/**
 * Withdraws a session's notes whose patient was removed: one that still counted as published could not be published for
 * the next patient.
 */
export async function releaseNotes(sessionId: string): Promise<void> {
  const published = (sessionOf(sessionId)?.documents ?? []).filter(({ publish }) => mayBeInRecord(publish))
  if (!published.length) return
  // On demand: the patient picker must not load the documents service
  const { finishWithdrawal, unpublishNote } = await import('@/features/note/documents')
  await Promise.all(
    published.map(async ({ document_id }) => {
      if (!(await unpublishNote(sessionId, document_id))) void finishWithdrawal(sessionId, document_id)
    }),
  )
}

/** For a correction of what the published documents say about the patient. */
export function offerToPublishAgain(sessionId: string): void {
  changeSession(sessionId, ({ documents }) => ({
    documents: documents.map((document) => {
      const { emr_webhook } = document.publish
      if (emr_webhook?.status !== 'success') return document
      const status = LOCAL_PUBLISH_STATUS.earlierPatientDetails
      return { ...document, publish: { emr_webhook: { status, published_at: emr_webhook.updated_at } } }
    }),
  }))
}
