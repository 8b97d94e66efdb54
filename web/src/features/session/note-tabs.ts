/*
 * Joins a session's stored documents with the output templates that apply to it. While no document
 * exists, each template has a tab; after that, only templates with a run in this page keep one. A
 * document that such a run names is shown in the run's tab, and the others get tabs of their own,
 * placed first.
 */
import { useSyncExternalStore } from 'react'
import { useAppStore, useSession, type SessionDocument } from '@/core/store'
import {
  autoDocumentStreamKey,
  effectiveOutputTemplates,
  getAgentRunSnapshot,
  hasAgentRun,
  subscribeAllAgentRuns,
  templateStreamKey,
} from '@/features/note'

/** A note that is stored, that is being written, or both. */
export interface NoteTab {
  id: string
  label: string
  templateId: string
  /** Of the run that writes it, or would. */
  streamKey: string
  document: SessionDocument | undefined
}

/**
 * One shared array, so that the selector returns the same reference each time; a fresh one would
 * look like a change to the store's subscribers.
 */
const NONE: SessionDocument[] = []

export function useNoteTabs(sessionId: string): NoteTab[] {
  const documents = useSession(sessionId, (session) => session?.documents ?? NONE)
  const own = useSession(sessionId, (session) => session?.session_config)
  const preferred = useAppStore((state) => state.userLevelPreferences.output_format_template)
  const names = useAppStore((state) => state.templateNameById)
  const templates = effectiveOutputTemplates(own?.output_format_template, preferred)
  const keys = templates.map(({ id }) => templateStreamKey(sessionId, id))
  // The tabs change only when a run begins or names its note, not with each of its words.
  useSyncExternalStore(subscribeAllAgentRuns, () =>
    keys.map((key) => hasAgentRun(key) && getAgentRunSnapshot(key).state.document_id).join(),
  )

  const ofTemplates = templates.flatMap(({ id, name }, index): NoteTab[] => {
    const streamKey = keys[index]!
    if (documents.length > 0 && !hasAgentRun(streamKey)) return []
    const { document_id } = getAgentRunSnapshot(streamKey).state
    const document = documents.find((one) => one.document_id === document_id)
    return [{ id: streamKey, label: names[id] || name || 'Note', templateId: id, streamKey, document }]
  })
  // Compares by identity, which works because the template tabs took their documents from this
  // same array.
  const ofDocuments = documents
    .filter((document) => !ofTemplates.some((tab) => tab.document === document))
    .map((document) => ({
      id: document.document_id,
      label: document.document_name || 'Note',
      templateId: document.template_id,
      streamKey: autoDocumentStreamKey(document.document_id),
      document,
    }))
  return [...ofDocuments, ...ofTemplates]
}
