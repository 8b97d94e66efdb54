import { useAppStore, type SessionContent, type SessionError } from '@/core/store'

export const recordingSessionId = () => useAppStore.getState().sessionV2Ongoing.recording_session_id

export const sessionOf = (sessionId: string): SessionContent | undefined =>
  useAppStore.getState().sessionV2ContentById[sessionId]

/** Changes a session that is still there. One that was discarded meanwhile must not come back with a late answer. */
export function changeSession(
  sessionId: string,
  change: Partial<SessionContent> | ((session: SessionContent) => Partial<SessionContent>),
): void {
  const session = sessionOf(sessionId)
  if (!session) return
  const patch = typeof change === 'function' ? change(session) : change
  useAppStore.getState().setSessionV2Content(sessionId, patch)
}

export const failSession = (sessionId: string, error: SessionError) =>
  changeSession(sessionId, { phase: 'error', error })
