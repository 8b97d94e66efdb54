import { isUnsaved } from './save-status'
import type { SessionContent } from './session-types'
import type { AppStore } from './state'
import { useAppStore } from './store'

/**
 * Selects from one session, which may not exist (yet). A recording changes its session 16 times a second, so select
 * only what you render: `useSession(id, (session) => session?.phase)`.
 */
export const useSession = <T>(sessionId: string, select: (session: SessionContent | undefined) => T): T =>
  useAppStore((state) => select(state.sessionV2ContentById[sessionId]))

/** The session that is being recorded, or is about to be. */
export const recordingSession = (
  state: Pick<AppStore, 'sessionV2Ongoing' | 'sessionV2ContentById'>,
): SessionContent | undefined => state.sessionV2ContentById[state.sessionV2Ongoing.recording_session_id]

export const recordingSessionId = () => useAppStore.getState().sessionV2Ongoing.recording_session_id

export const sessionOf = (sessionId: string): SessionContent | undefined =>
  useAppStore.getState().sessionV2ContentById[sessionId]

/** Updates a session only if it still exists, so that a late response can't bring back a discarded one. */
export function changeSession(
  sessionId: string,
  change: Partial<SessionContent> | ((session: SessionContent) => Partial<SessionContent>),
): void {
  const session = sessionOf(sessionId)
  if (!session) return
  const patch = typeof change === 'function' ? change(session) : change
  useAppStore.getState().setSessionV2Content(sessionId, patch)
}

/** Whether the text of this tab waits to be saved. */
export const hasUnsavedChanges = (sessionId: string, tabId: string): boolean =>
  isUnsaved(sessionOf(sessionId)?.ui.save_status_by_doc[tabId])
