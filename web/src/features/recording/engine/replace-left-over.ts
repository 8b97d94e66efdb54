import { isBlankSession, recordingSessionId, sessionOf } from '@/core/store'
import { isTypingAhead } from '@/core/ui'
import { isOutdated, renewUnusable } from './renew-session'
import { loadSessionDetails } from './session-loader'
import { isStarting, sessionsWithUpload } from './start-recording'

/**
 * Begins a new session in place of an empty one from before `today`, which would put its day on a note that is typed into
 * it without a recording.
 */
export async function replaceLeftOver(today: number): Promise<void> {
  const sessionId = recordingSessionId()
  if (!isLeftOver(sessionId, today)) return
  // Another computer may have used it. Without a network, no other could be had.
  if ((await loadSessionDetails(sessionId).catch(() => null)) === null) return
  if (sessionId !== recordingSessionId() || !isLeftOver(sessionId, today)) return
  await renewUnusable(sessionId, new Set([sessionId]), false)
}

function isLeftOver(sessionId: string, today: number): boolean {
  const session = sessionOf(sessionId)
  if (!session || !isOutdated(session, today) || !isBlankSession(session)) return false
  // After a restart, nobody has read the text yet
  const mayHaveContext = session.context.some(({ content }) => content === null)
  return !mayHaveContext && !isTypingAhead() && !isStarting() && !sessionsWithUpload.has(sessionId)
}
