/*
 * Derives the state of the active tab from the session in the store and from the agent runs, which
 * are kept outside it. The workspace and the error action use these hooks, so the footer and the
 * buttons judge a note by the same facts. A session that is missing from the store is tolerated.
 */
import { useSyncExternalStore } from 'react'
import { useSession, type SessionContent } from '@/core/store'
import { documentHasActiveRun, rawTranscript, subscribeAllAgentRuns } from '@/features/note'
import { useSessionPhaseFlags, type FooterMode } from '@/features/recording/ui'

/**
 * Gives undefined for an id that no document has, so callers can pass the active tab's id whatever
 * kind of tab it is.
 */
export const findNote = (session: SessionContent | undefined, documentId: string) =>
  session?.documents.find(({ document_id }) => document_id === documentId)

/** What the active tab shows. It decides the footer and the action of error panels. */
export function useFooterMode(sessionId: string, activeTab: string): FooterMode {
  const { getFooterMode } = useSessionPhaseFlags(sessionId)
  return useSession(sessionId, (session) => {
    // The transcript is looked up apart from the notes, as its tab id is the fixed word
    // `transcript`. Its errors and warnings are passed on for every tab.
    const transcript = rawTranscript(session)
    const note = findNote(session, activeTab)
    return getFooterMode({
      activeTab,
      activeDocStatus: (activeTab === 'transcript' ? transcript : note)?.status,
      isActiveDocEmpty: note?.content === '',
      transcriptHasDiagnostics: Boolean(transcript?.errors.length || transcript?.warnings.length),
    })
  })
}

/** Whether the note was made from a template, so that it can be generated again. */
export const useIsTemplateNote = (sessionId: string, documentId: string) =>
  useSession(sessionId, (session) => {
    const note = findNote(session, documentId)
    return note?.document_type === 'custom' && Boolean(note.template_id)
  })

export function useIsNoteGenerating(sessionId: string, documentId: string): boolean {
  // Either source is enough: the store marks one regenerating document per session, while a run
  // reports through its own subscription.
  const isRegenerating = useSession(sessionId, (session) => session?.ui.regenerating_doc_id === documentId)
  const hasActiveRun = useSyncExternalStore(subscribeAllAgentRuns, () => documentHasActiveRun(documentId))
  return isRegenerating || hasActiveRun
}

/**
 * `recommit` sets and clears the same `raw` key.
 */
export const useIsRecommitting = (sessionId: string) =>
  useSession(sessionId, (session) => session?.ui.transcript_loading['raw'] === true)
