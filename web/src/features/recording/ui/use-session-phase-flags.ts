import { useCallback } from 'react'
import { useSession, type SessionContent } from '@/core/store'

export type FooterMode =
  | 'error'
  | 'chunk-limit'
  | 'context'
  | 'none'
  | 'stream'
  | 'transcript'
  | 'transcript-error'
  | 'doc-error'
  | 'document'

/** What the open tab of a session shows. */
interface ShownTab {
  /** "context", "records", "transcript", a running generation's key that begins "stream:", or a document's id. */
  activeTab: string
  activeDocStatus: string | null | undefined
  isActiveDocEmpty: boolean
  transcriptHasDiagnostics: boolean
}

/** What the session's phase allows, for its header and its footer. */
export function useSessionPhaseFlags(sessionId: string) {
  const phase = useSession(sessionId, (session) => session?.phase ?? 'idle')
  const error = useSession(sessionId, (session) => session?.error ?? null)
  const uiLoading = useSession(sessionId, (session) => session?.ui.loading ?? false)
  const userStatus = useSession(sessionId, (session) => session?.user_status ?? '')
  const isWaiting = phase === 'idle' && !uiLoading
  return {
    phase,
    error,
    uiLoading,
    canStartRecording: isWaiting,
    showEditPreferences: isWaiting,
    showMicSelector: isWaiting,
    showAddButton: phase !== 'processing' && phase !== 'error',
    showConvertOption: userStatus === 'commit',
    getFooterMode: useCallback(
      (tab: ShownTab) => footerMode({ phase, error, user_status: userStatus }, tab),
      [phase, error, userStatus],
    ),
  }
}

/** Records stay readable after an error, and the context editable. Without a session at the service, its text would be lost. */
export const showsError = ({ phase, error }: Pick<SessionContent, 'phase' | 'error'>, activeTab: string) =>
  phase === 'error' &&
  activeTab !== 'records' &&
  (activeTab !== 'context' || error?.code === 'create_session_failed')

export function footerMode(
  { phase, error, user_status }: Pick<SessionContent, 'phase' | 'error' | 'user_status'>,
  { activeTab, activeDocStatus, isActiveDocEmpty, transcriptHasDiagnostics }: ShownTab,
): FooterMode {
  if (showsError({ phase, error }, activeTab))
    return error?.code === 'chunk_limit_reached' ? 'chunk-limit' : 'error'
  if (activeTab === 'context') return 'context'
  if (activeTab === 'records') return 'none'
  if (activeTab.startsWith('stream:')) return 'stream'
  const isUnfinished = !activeDocStatus || activeDocStatus === 'in-progress'
  if (activeTab === 'transcript') {
    const hasFailed = activeDocStatus === 'failure' && !transcriptHasDiagnostics
    const wasInterrupted = isUnfinished && user_status === 'recording_started'
    if (phase === 'output' && (hasFailed || wasInterrupted)) return 'transcript-error'
    return activeDocStatus ? 'transcript' : 'none'
  }
  if (!activeDocStatus) return 'none'
  const hasFailed = activeDocStatus === 'failure' || (activeDocStatus === 'in-progress' && isActiveDocEmpty)
  return hasFailed ? 'doc-error' : 'document'
}
