/*
 * Chooses the one button that an error panel offers, going by the footer mode. A session error
 * comes first and retries the session, then a transcript error, which recommits it, then a failed
 * note, which is generated again through `regenerate`. In other cases the result is null and the
 * panel has no action.
 */
import { useMemo, useSyncExternalStore } from 'react'
import { useSession } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import type { ErrorAction } from '@/features/editor/status'
import { documentHasErroredRun, hasSuccessfulTranscript, subscribeAllAgentRuns } from '@/features/note'
import type { FooterMode } from '@/features/recording/ui'
import { useErrorRecovery } from './use-error-recovery'
import { findNote, useIsNoteGenerating, useIsRecommitting, useIsTemplateNote } from './tab-state'

/** The primary button of the error panel that the active tab may show. */
export function useErrorAction(
  sessionId: string,
  mode: FooterMode,
  activeTab: string,
  regenerate: (documentId: string) => void,
): ErrorAction | null {
  const { handleTryAgain, handleRecommit } = useErrorRecovery(sessionId)
  const isRecommitting = useIsRecommitting(sessionId)
  const isTemplateNote = useIsTemplateNote(sessionId, activeTab)
  const isGenerating = useIsNoteGenerating(sessionId, activeTab)
  // The service may call a note ready whose run has failed in this page, or was refused since another window made it
  const hasFailedRun = useSyncExternalStore(subscribeAllAgentRuns, () => documentHasErroredRun(activeTab))
  const isUnfinished = useSession(
    sessionId,
    (session) => findNote(session, activeTab)?.status === 'in-progress',
  )
  // Without a successful transcript the note's button stays visible but disabled, with a tooltip
  // that says where to go.
  const hasTranscript = useSession(sessionId, (session) => hasSuccessfulTranscript(session?.transcript))

  // Memoised so that the memoised note views receive the same object until one of the inputs
  // changes.
  return useMemo(() => {
    if (mode === 'error') return { label: 'Try again', onClick: () => void handleTryAgain() }
    if (mode === 'transcript-error')
      return { label: 'Try again', onClick: () => void handleRecommit(), isLoading: isRecommitting }
    // A note that was not made from a template has nothing to be generated from, so it gets no
    // button even in mode `doc-error`. A template note in mode `document` gets one once its run
    // has failed.
    if (!(mode === 'doc-error' || hasFailedRun) || !isTemplateNote) return null
    // In mode `doc-error` a note with status `in-progress` gives "Resume generation" and another
    // status "Retry generation"; a failed run in another mode gives "Try again". The icon depends
    // on the status alone.
    return {
      label: mode !== 'doc-error' ? 'Try again' : isUnfinished ? 'Resume generation' : 'Retry generation',
      icon: isUnfinished ? 'resume' : 'retry',
      disabled: !hasTranscript || isGenerating,
      isLoading: isGenerating,
      ...(!hasTranscript && {
        disabledTooltip: 'Transcript unavailable — recommit from the Transcript tab first',
      }),
      // In this branch the active tab's id is the document id, since `useIsTemplateNote` found a
      // note under it.
      onClick: () => {
        const properties = { session_id: sessionId, document_id: activeTab }
        telemetry.log({ name: 'retry_generation_clicked', properties })
        regenerate(activeTab)
      },
    }
  }, [
    sessionId,
    mode,
    activeTab,
    regenerate,
    handleTryAgain,
    handleRecommit,
    isRecommitting,
    isTemplateNote,
    isGenerating,
    hasFailedRun,
    isUnfinished,
    hasTranscript,
  ])
}
