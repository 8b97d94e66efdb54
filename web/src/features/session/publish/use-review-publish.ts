import type { JSONContent } from '@tiptap/core'
import { useRef, useState } from 'react'
import { keepPageDuring } from '@/core/request'
import { hasUnsavedChanges, sessionOf, useAppStore, whenStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import {
  awaitDocumentSaves,
  hasFailedSave,
  knownVersions,
  refreshIfChangedElsewhere,
} from '@/features/note/documents'
import { captureRenderedNote, type PrintedNote } from '@/features/note/print'
import {
  fetchVaultUploadForm,
  publishNote,
  type PublishResult,
  type VaultUploadForm,
} from '@/features/note/publish'
import { comparableContent, documentToSections } from '@/features/note/sections'
import { refreshSessionPatient } from '@/features/recording/engine'
import { withPatientLocked } from '../patient-lock'
import { findNote } from '../workspace/tab-state'
import type { TabViews } from '../workspace/use-save-on-tab-change'
import { setPublishProgress, usePublishStatuses } from './publish-outcome'

/**
 * The note as it was when its review opened. The preview, the sections and the PDF are all made from this, since the
 * active tab can change under the open dialog.
 */
export interface Review {
  tabId: string
  documentId: string
  /** The note's name. */
  noteType: string
  /** The type that the note was published as before. It can't be changed. */
  publishDocumentType: string | undefined
  noteHtml: string | null
  json: JSONContent | undefined
}

/** Another note may have opened behind the dialog, and the next "Share" would send that one. */
export function returnToNote(sessionId: string, tabId: string): void {
  if (findNote(sessionOf(sessionId), tabId))
    useAppStore.getState().setSessionV2Ui(sessionId, { selected_tab: tabId })
}

/** The workspace's side of "Review & publish". A publish continues when its dialog is closed. */
export function useReviewPublish(sessionId: string, views: TabViews) {
  const [review, setReview] = useState<Review | null>(null)
  const statuses = usePublishStatuses()
  const prefetchedForm = useRef<Promise<VaultUploadForm | null>>(undefined)

  function openReviewPublish(note: Pick<Review, 'tabId' | 'documentId' | 'noteType'>): void {
    const { tabId, documentId } = note
    telemetry.log({
      name: 'review_publish_clicked',
      properties: { session_id: sessionId, doc_id: documentId },
    })
    const documentType = findNote(sessionOf(sessionId), documentId)?.publish_document_type ?? undefined
    setPublishProgress(documentId, 'idle')
    // An upload form is for one document type and one patient, so it can be prefetched only when both are fixed.
    const { is_patient_changing: isPatientChanging, patient_being_linked } = sessionOf(sessionId)?.ui ?? {}
    prefetchedForm.current =
      documentType && !isPatientChanging
        ? fetchVaultUploadForm({ sessionId, documentId, documentType })
        : undefined
    setReview({
      ...note,
      publishDocumentType: documentType,
      noteHtml: captureRenderedNote(documentId),
      json: structuredClone(views.notes.get(tabId)?.getJson()),
    })
    if (patient_being_linked) void closeIfNotLinked()
  }

  /** The message that the patient could not be linked is behind the review, and the document would have no name. */
  async function closeIfNotLinked(): Promise<void> {
    await whenStore(() => !sessionOf(sessionId)?.ui.is_patient_changing)
    if (!sessionOf(sessionId)?.patient_details) setReview(null)
  }

  /** Publishes the note that was active when the review opened, whichever tab is active now. */
  async function publishActiveNote(
    reviewed: Review,
    printed: PrintedNote | null,
    documentType: string,
  ): Promise<PublishResult> {
    const result = await withPatientLocked(sessionId, () =>
      keepPageDuring(() => publish(reviewed, printed, documentType)),
    )
    return result ?? { ok: false, reason: 'no_document' }
  }

  async function publish(
    reviewed: Review,
    printed: PrintedNote | null,
    documentType: string,
  ): Promise<PublishResult> {
    const { tabId, documentId, json } = reviewed
    if (!findNote(sessionOf(sessionId), documentId)) return { ok: false, reason: 'no_document' }
    const vaultForm = prefetchedForm.current
    prefetchedForm.current = undefined
    setPublishProgress(documentId, 'pending')
    let isPublished = false
    const savedBefore = knownVersions.get(documentId)?.latest
    try {
      // A save that landed after the publish would unpublish the note.
      await views.notes.get(tabId)?.save()
      await awaitDocumentSaves(documentId)
      if (hasFailedSave(documentId)) return { ok: false, reason: 'unsaved' }
      const [wasChangedElsewhere, pdfHtml] = await Promise.all([
        refreshIfChangedElsewhere(sessionId, documentId),
        printed?.buildPdfHtml(),
        refreshSessionPatient(sessionId),
      ])
      // Another computer may have replaced the patient since the review opened
      const isForAnother = printed && printed.patientOid !== sessionOf(sessionId)?.patient_details?.oid
      // The doctor may have typed since the review, and then left the note
      const saved = knownVersions.get(documentId)?.latest
      const current = views.notes.get(tabId)?.getJson() ?? (saved === savedBefore ? undefined : saved)
      const isChanged = current && json && comparableContent(current) !== comparableContent(json)
      if (wasChangedElsewhere || isChanged || isForAnother) return { ok: false, reason: 'changed' }
      const sections = json ? documentToSections(json) : []
      const result = await publishNote({ sessionId, documentId, sections, pdfHtml, vaultForm, documentType })
      isPublished = result.ok
      // Typing that began meanwhile still counts as unsaved
      if (isPublished && !hasUnsavedChanges(sessionId, tabId))
        useAppStore.getState().setDocSaveStatus(sessionId, tabId, 'idle')
      return result
    } finally {
      setPublishProgress(documentId, isPublished ? 'idle' : 'failed')
    }
  }

  function closeReview(): void {
    returnToNote(sessionId, review?.tabId ?? '')
    setReview(null)
  }

  return {
    review,
    openReviewPublish,
    publishActiveNote,
    closeReview,
    getPublishStatus: (documentId: string) => statuses[documentId] ?? 'idle',
  }
}
