/*
 * Keeps each document's last save time in session storage under its id, and adds it to documents
 * on request.
 */
import { getStorage } from '@/core/platform'
import type { SessionDocument } from '@/core/store'

const keyOf = (documentId: string) => `nalvoscribe:last-saved:${documentId}`

/** Remembers for this tab when a document was last saved, in epoch seconds. */
export function setLastSavedAt(documentId: string, epochSeconds: number): void {
  getStorage().session.set(keyOf(documentId), String(epochSeconds))
}

export function withLastSavedAt(documents: SessionDocument[]): SessionDocument[] {
  return documents.map((document) => {
    // A missing entry converts to 0 or NaN, which both fail the check below.
    const last_saved_at = Number(getStorage().session.get(keyOf(document.document_id)))
    return last_saved_at > 0 && Number.isFinite(last_saved_at) ? { ...document, last_saved_at } : document
  })
}
