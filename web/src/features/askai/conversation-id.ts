import { changeSession, sessionOf } from '@/core/store'
import { logAskAiEvent, telemetry } from '@/core/telemetry'
import { saveConversation, whenCreated } from '@/features/recording/engine'
import { askAiMediaCardStore } from './media-card-store'

/** The session's chat was dropped. With no id at all, the page's own copy of the chat would be resumed. */
export const DROPPED_CONVERSATION = ''

/** Remembers the agent conversation on the session, so that reopening the session resumes its chat. */
export async function saveConversationId(sessionId: string, conversation_id: string): Promise<void> {
  if (sessionOf(sessionId)?.conversation_id === conversation_id) return
  changeSession(sessionId, { conversation_id })
  // A chat can start while the server is still creating the session
  const session_id = await whenCreated(sessionId)
  if (!session_id || sessionOf(session_id)?.conversation_id !== conversation_id) return

  logAskAiEvent('conversation_save_requested', session_id, { conversation_id })
  try {
    const { success } = await saveConversation(session_id, conversation_id)
    if (!success) logAskAiEvent('conversation_save_failed', session_id, { conversation_id })
  } catch (error) {
    const extra = { action: 'conversation_id_update', session_id }
    telemetry.error(error, { domain: 'api', component: 'ask_ai', extra })
  }
}

/**
 * For a session whose patient was removed or replaced: what the agent knows about them must not influence the
 * next patient's note.
 */
export function dropAskAiChat(sessionId: string): void {
  askAiMediaCardStore.getState().clear(sessionId)
  // The note editor's code, which the first screen does without
  void import('./suggestions').then(({ dropSuggestions }) => dropSuggestions(sessionId))
  // Once its details are read again, a session without a chat has no id, and the page's own copy would be resumed
  void import('./chat/session-scoped-storage').then(({ removeStoredChat }) => removeStoredChat(sessionId))
  if (sessionOf(sessionId)?.conversation_id) void saveConversationId(sessionId, DROPPED_CONVERSATION)
  else changeSession(sessionId, { conversation_id: DROPPED_CONVERSATION })
}
