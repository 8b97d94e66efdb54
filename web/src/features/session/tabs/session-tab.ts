import { useAppStore, type NamedOption, type SessionContent, type SessionDocument } from '@/core/store'
import { effectiveOutputTemplates, FIXED_SESSION_TABS } from '@/features/note'

/**
 * Ids: one of `FIXED_SESSION_TABS`, a note's document id, the stream key of a note that is being generated
 * ("stream:<template id>:…"), or "pending-…" for a placeholder.
 */
export interface SessionTab {
  id: string
  label: string
  closable?: boolean
  /** Shows a spinner and can't be selected. */
  loading?: boolean
}

export const isStreamTab = (tabId: string) => tabId.startsWith('stream:')
export const isProcessingTab = (tabId: string) => tabId.startsWith('pending-processing-')
export const templateIdOfTab = (streamTabId: string) => streamTabId.split(':')[1] ?? ''

export const isFinishedNote = (note: SessionDocument) => note.status !== 'in-progress'

/** The templates that the session's notes are made from, each with the best name that is known. */
export function outputTemplatesOf(session: SessionContent | undefined): NamedOption[] {
  const { templateNameById, userLevelPreferences, userSelectedTemplatesList } = useAppStore.getState()
  const preferred = userLevelPreferences.output_format_template
  const selectedName = (id: string) =>
    [...preferred, ...userSelectedTemplatesList].find((template) => template.id === id)?.name
  return effectiveOutputTemplates(session?.session_config?.output_format_template, preferred).map(
    ({ id, name }) => ({ id, name: templateNameById[id] || name || selectedName(id) || 'Note' }),
  )
}

/** The tab strip, in order: fixed tabs, notes, pending tabs, and placeholders while the session is processed. */
export function listTabs(
  session: SessionContent | undefined,
  pendingTabs: readonly SessionTab[],
  streamDocIds: ReadonlyMap<string, string>,
): SessionTab[] {
  const streamed = new Set(streamDocIds.values())
  const notes = session?.documents.filter(({ document_id }) => !streamed.has(document_id)) ?? []
  const awaited = session?.phase === 'processing' ? outputTemplatesOf(session) : []
  return [
    ...FIXED_SESSION_TABS.map(({ id, name }) => ({ id, label: name })),
    ...notes.map((note) => ({
      id: note.document_id,
      label: note.document_name || 'Note',
      closable: true,
    })),
    ...pendingTabs,
    ...awaited.map(({ id, name }) => ({ id: `pending-processing-${id}`, label: name, loading: true })),
  ]
}
