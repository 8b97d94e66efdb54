/*
 * Fetches what the agent's configuration says about the greeting, audio and files, and gives the
 * panel defaults until it arrives. A failed fetch is logged and leaves the current values in
 * place.
 */
import { useEffect, useState } from 'react'
import { errorText } from '@common/error-text.ts'
import { logAskAiEvent } from '@/core/telemetry'
import { prefetchAgentConfig, TIRSA_CHANNELS, TIRSA_CONVERSATION, type AgentGreeting } from '@/features/agent'
import { ASK_AI_AGENT_ID } from '../agent-id'

export interface AgentPanelConfig {
  initialMessage?: AgentGreeting
  allowsAudio: boolean
  allowsFiles: boolean
}

/** Used until the agent's configuration arrives, and permanently if it cannot be read. */
const DEFAULTS: AgentPanelConfig = { allowsAudio: true, allowsFiles: false }

export function useAgentPanelConfig(sessionId: string): AgentPanelConfig {
  const [config, setConfig] = useState(DEFAULTS)
  useEffect(() => {
    let isWanted = true
    prefetchAgentConfig({
      agentId: ASK_AI_AGENT_ID,
      environment: 'production',
      channel: TIRSA_CHANNELS.SIDE_PANEL,
    }).then(
      (agent) => {
        // Without an agent or a list of allowed kinds, each kind counts as allowed, so files are
        // then permitted although DEFAULTS refuses them.
        const allows = (kind: string) => agent?.allowed?.includes(kind) ?? true
        if (!isWanted) return
        setConfig({
          initialMessage: agent?.initial_message,
          allowsAudio: allows(TIRSA_CONVERSATION.AUDIO),
          allowsFiles: allows(TIRSA_CONVERSATION.FILE),
        })
      },
      (error: unknown) =>
        isWanted && logAskAiEvent('agent_config_failed', sessionId, { message: errorText(error) }),
    )
    // A reply that arrives after unmounting or a change of session neither sets state nor logs a
    // failure.
    return () => {
      isWanted = false
    }
  }, [sessionId])
  return config
}
