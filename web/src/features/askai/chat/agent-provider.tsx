/*
 * Starts the session's chat once the host has answered about its tokens, and shows a preparing
 * panel until then. What the chat begins with is collected on the first render and passed to the
 * provider unchanged. In return, the provider's callbacks feed telemetry and toasts, and hand the
 * agent's session id to the bridge to be saved.
 */
import { useEffect, useState, type ReactNode } from 'react'
import { NOTE_TOOLS_ENABLED } from '@/core/app-constants'
import { useAuthTokens } from '@/core/platform/react'
import { refreshUserToken } from '@/core/request'
import { logAskAiEvent } from '@/core/telemetry'
import { toast } from '@/core/ui'
import { ConnectionType, TIRSA_CHANNELS, type AgentEvent, type ClientToolEvent } from '@/features/agent'
import { ASK_AI_AGENT_ID } from '../agent-id'
import { VantriProvider, type InitialMessage } from '../binding'
import type { AskAiBridge } from '../bridge/use-ask-ai-bridge'
import { AskAiPreparingPanel } from '../panel/preparing-panel'
import { clientToolsFor } from './catalogue/client-tools'
import { sessionScopedStorage } from './session-scoped-storage'

interface AskAiAgentProviderProps {
  /**
   * Replaced by a new object whenever the open tab or the conversation id changes, so this
   * component may render often during a chat.
   */
  bridge: AskAiBridge
  /** This chat replaces the session's saved one. */
  forceNewChat: boolean
  initialMessage: InitialMessage | null
  canDictate: boolean
  children: ReactNode
}

/** Whether the host has reported on its tokens, which it adds to this page's requests. */
function useHostTokenGate(): boolean {
  const authTokens = useAuthTokens()
  const [hasResponded, setHasResponded] = useState(false)
  useEffect(() => {
    // A rejected request opens the gate too: the chat waits for an answer, not for tokens.
    const open = () => setHasResponded(true)
    authTokens?.getTokens().then(open, open)
  }, [authTokens])
  // Without a token source there is nothing to wait for.
  return hasResponded || !authTokens
}

/** Connects one chat to the agent platform. Its context, storage and tools are fixed when it mounts. */
export function AskAiAgentProvider({
  bridge,
  forceNewChat,
  initialMessage,
  canDictate,
  children,
}: AskAiAgentProviderProps) {
  const { sessionId } = bridge
  const mayStart = useHostTokenGate()
  // Held in state because the bridge changes during the chat. A fresh snapshot on each render
  // would be a new `context` for the provider, which would write it to the store again.
  const [chat] = useState(() => ({
    context: bridge.getContextSnapshot(),
    storage: sessionScopedStorage(sessionId),
    sessionId: forceNewChat ? undefined : bridge.conversationId,
    tools: NOTE_TOOLS_ENABLED ? clientToolsFor(sessionId) : [],
  }))
  // The hooks above have to run on every render, so this return comes after them. The snapshot may
  // therefore be older than the start of the chat.
  if (!mayStart) return <AskAiPreparingPanel sessionId={sessionId} canDictate={canDictate} />

  return (
    <VantriProvider
      {...chat}
      agentId={ASK_AI_AGENT_ID}
      channel={TIRSA_CHANNELS.SIDE_PANEL}
      connectionType={ConnectionType.SOCKET}
      force={forceNewChat}
      renewHostToken={refreshUserToken}
      initialMessage={initialMessage}
      onError={({ message, code }) => logAskAiEvent('error', sessionId, { message, code })}
      onAuthExpired={() => logAskAiEvent('auth_expired', sessionId)}
      onToast={toast.info}
      onSessionStart={({ session_id }) => {
        // `resumed` compares with the id this chat was mounted with. If that was 'a', a start with
        // 'a' is a resumption and one with 'b' is not; a forced new chat has no id and never
        // counts as resumed.
        logAskAiEvent('chat_started', sessionId, {
          chat_session_id: session_id,
          resumed: session_id === chat.sessionId,
        })
        bridge.saveConversationId(session_id)
      }}
      onEvent={(event, payload) => {
        // The cast below holds only for client tool events, so others leave here.
        if (!event.startsWith('client_tool_')) return
        const { name, type } = (payload as AgentEvent<ClientToolEvent>).data
        logAskAiEvent('tool_event', sessionId, { name, type })
      }}
    >
      {children}
    </VantriProvider>
  )
}
