import type { JSONContent } from '@tiptap/core'
import { Listeners } from '@common/listeners.ts'

export interface DocumentSaveRequest {
  sessionId: string
  documentId: string
  /** The key under which the outcome is recorded in the session; by default the document's id. */
  statusKey?: string | undefined
  json?: JSONContent | undefined
  markdown: string
  /** Text typed meanwhile is not part of this save, and still counts as unsaved after it. */
  preserveTyping?: boolean
  /** Nothing has changed that a publish sends, so the version in the medical record is still right. */
  staysPublished?: boolean | undefined
  /**
   * For text that may wait here while another computer changes the note. The newer text then stays, and this one goes into
   * a note of its own, or is dropped.
   */
  ifOutdated?: 'separate' | 'drop'
}

/** Each document's latest save until it has succeeded, so that a note that is closed and reopened loses nothing. */
export const unsavedRequests = new Map<string, DocumentSaveRequest>()
export const failedDocuments = new Set<string>()
export const saveOutcomeChanged = new Listeners()

/** The document's latest save, if it hasn't succeeded yet. */
export const unsavedRequestOf = (documentId: string): Readonly<DocumentSaveRequest> | undefined =>
  unsavedRequests.get(documentId)
export const hasUnsavedRequests = () => unsavedRequests.size > 0

/** True from a failed save until a later one succeeds. */
export const hasFailedSave = (documentId: string) => failedDocuments.has(documentId)

export function discardUnsavedContent(documentId: string): void {
  unsavedRequests.delete(documentId)
  if (failedDocuments.delete(documentId)) saveOutcomeChanged.emit()
}

/** For a session that is gone, whose failed saves would be retried for ever. */
export function discardUnsavedNotes(sessionId: string): void {
  for (const [documentId, request] of Array.from(unsavedRequests))
    if (request.sessionId === sessionId) discardUnsavedContent(documentId)
}
