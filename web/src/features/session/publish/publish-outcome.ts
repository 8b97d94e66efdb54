import { create } from 'zustand'
import { tellDoctor } from '@/core/messages'
import { toast } from '@/core/ui'
import type { PublishFailure } from '@/features/note/publish'
import type { ActionStatus } from '../footer/footer-config'

export const PUBLISH_FAILURE_TEXTS: Record<PublishFailure, string> = {
  no_document: 'This document is still being prepared. Wait for it to finish and try again.',
  no_sections: 'There is nothing to publish yet. Add some content to the document first.',
  unsaved: "Your last changes couldn't be saved, so the document was not published. Please try again.",
  changed: 'The document has changed since you reviewed it. Please review it again.',
  publish_rejected: "The server couldn't save this document. Please try again.",
  pdf_generation_failed:
    "The PDF copy couldn't be created, so the document was not published. Please try again.",
  pdf_upload_rejected: 'The PDF copy failed to upload, so the document was not published. Please try again.',
  network_error: "Couldn't reach the server. Check your internet connection and try again.",
}

/** By document id. A publish goes on when its workspace is closed, and the note still shows the outcome later. */
export const usePublishStatuses = create<Record<string, ActionStatus>>(() => ({}))

/**
 * By document id: the reviews that are on screen, and show the outcome themselves. A failure is reported again if
 * something else than the doctor closes its review.
 */
export const openReviews = new Map<string, (() => void) | null>()

const toastId = (documentId: string) => `publish-${documentId}`

export function setPublishProgress(documentId: string, status: ActionStatus): void {
  usePublishStatuses.setState({ [documentId]: status })
  toast.dismiss(toastId(documentId))
}

/** For a doctor who has closed the review and moved on. */
export function showPublishFailure(
  sessionId: string,
  documentId: string,
  noteType: string,
  reason: PublishFailure,
): void {
  tellDoctor({
    id: toastId(documentId),
    sessionId,
    needsDoctor: true,
    text: `Couldn't publish ${noteType}`,
    details: PUBLISH_FAILURE_TEXTS[reason],
  })
}
