/*
 * Looks up tabs, documents and open editors by id. Each lookup answers with an empty value,
 * "Note", false or undefined where the session, document or editor is missing, so a caller must
 * check for that.
 */
import { sessionOf } from '@/core/store'
import { documentHasActiveRun, getAgentRunSnapshot, getOpenEditor, isRunActive } from '@/features/note'

export const selectedTabOf = (sessionId: string) => sessionOf(sessionId)?.ui.selected_tab ?? ''

export const sessionDocumentsOf = (sessionId: string) => sessionOf(sessionId)?.documents ?? []

export const noteDocumentOf = (sessionId: string, documentId: string) =>
  sessionDocumentsOf(sessionId).find(({ document_id }) => document_id === documentId)

export const noteNameOf = (sessionId: string, documentId: string) =>
  noteDocumentOf(sessionId, documentId)?.document_name || 'Note'

export function openEditorOf(sessionId: string, documentId: string) {
  // A destroyed editor counts as not open, since its document can no longer be edited.
  const editor = getOpenEditor(sessionId, documentId)?.getEditor()
  return editor && !editor.isDestroyed ? editor : undefined
}

/**
 * False also when no editor is open, so false alone does not prove that text is stored.
 */
export const lacksStoredText = (sessionId: string, documentId: string) =>
  getOpenEditor(sessionId, documentId)?.lacksStoredText ?? false

/** A tab whose note has no document yet has the id of its run. */
export const isBeingGenerated = (tabId: string) =>
  documentHasActiveRun(tabId) || isRunActive(getAgentRunSnapshot(tabId))
