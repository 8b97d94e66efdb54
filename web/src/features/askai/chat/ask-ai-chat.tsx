/*
 * Prepares one chat from its panel config and nests the view inside the agent provider. The
 * initial message and the dictation permission go to both, so the two work from the same values,
 * while the permission to attach files goes to the view alone.
 */
import { useMemo } from 'react'
import { toInitialMessage } from '../binding'
import type { AskAiBridge } from '../bridge/use-ask-ai-bridge'
import type { AgentPanelConfig } from '../panel/use-agent-panel-config'
import { AskAiAgentProvider } from './agent-provider'
import { AskAiChatView } from './view/chat-view'

interface AskAiChatProps {
  bridge: AskAiBridge
  config: AgentPanelConfig
  forceNewChat: boolean
  onNewChat: () => void
}

/** One chat, from its connection to its view. A new chat is a new mount. */
export function AskAiChat({ bridge, config, forceNewChat, onNewChat }: AskAiChatProps) {
  // Memoised so that a re-render with the same config message hands both children the value they
  // already have.
  const initialMessage = useMemo(() => toInitialMessage(config.initialMessage), [config.initialMessage])
  const canDictate = config.allowsAudio
  return (
    <AskAiAgentProvider
      bridge={bridge}
      forceNewChat={forceNewChat}
      initialMessage={initialMessage}
      canDictate={canDictate}
    >
      <AskAiChatView
        bridge={bridge}
        prefetchedInitialMessage={initialMessage}
        canDictate={canDictate}
        canAttach={config.allowsFiles}
        onNewChat={onNewChat}
      />
    </AskAiAgentProvider>
  )
}
