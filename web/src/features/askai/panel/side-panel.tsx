/*
 * Renders the assistant's panel beside a session and decides when its chat starts and restarts.
 * The open state comes from a shared store, which the shortcut and the header's collapse button
 * also change. Inside the shell, an error boundary keyed by session wraps the chat, so another
 * session begins with fresh state. The chat waits for a first moment when the panel is open and
 * the bridge is ready. After that, a counter used as its key replaces it with a new conversation,
 * on request or when the old one is dropped.
 */
import { useCallback, useState } from 'react'
import { useStore } from 'zustand'
import { ErrorBoundary } from '@/core/startup'
import { logAskAiEvent } from '@/core/telemetry'
import { onDemand, useOnlineStatus } from '@/core/ui'
import { ASK_AI_AGENT_ID } from '../agent-id'
import { DROPPED_CONVERSATION } from '../conversation-id'
import { useAskAiBridge } from '../bridge/use-ask-ai-bridge'
import { askAiMediaCardStore } from '../media-card-store'
import { askAiPanelStore, askAiShortcutLabel, PANEL_WIDTH_PX } from '../panel-store'
import { AskAiPanelHeader, AskAiPanelShell } from './chrome/panel-shell'
import { AskAiPreparingPanel } from './preparing-panel'
import { useAgentPanelConfig } from './use-agent-panel-config'
import { usePanelShortcut } from './use-panel-shortcut'

const AskAiChat = onDemand(async () => (await import('../chat/ask-ai-chat')).AskAiChat)

const failed = <p className="p-4 text-danger">Ask AI failed. Reload to get it back.</p>

/** The assistant beside a session. Put it last in the flex row that holds the session's page. */
export function AskAiSidePanel({ sessionId }: { sessionId: string }) {
  // The check sits outside Panel so that without an agent id none of its hooks run, and the
  // shortcut is not registered.
  return ASK_AI_AGENT_ID ? <Panel sessionId={sessionId} /> : null
}

function Panel({ sessionId }: { sessionId: string }) {
  const { isOpen, close } = useStore(askAiPanelStore)
  const isOnline = useOnlineStatus()
  usePanelShortcut(sessionId)
  const collapse = () => {
    logAskAiEvent('close_requested', sessionId, { source: 'header' })
    close()
  }
  return (
    <AskAiPanelShell
      isShown={isOpen}
      widthPx={PANEL_WIDTH_PX}
      header={
        <AskAiPanelHeader isOnline={isOnline} shortcutLabel={askAiShortcutLabel()} onCollapse={collapse} />
      }
    >
      {/* An error in the chat must not crash the note, or a running recording's screen */}
      <ErrorBoundary key={sessionId} fallback={failed}>
        <SessionChat sessionId={sessionId} isOpen={isOpen} />
      </ErrorBoundary>
    </AskAiPanelShell>
  )
}

/** The chat starts when the panel is open and the session is ready. From then on it stays mounted. */
function SessionChat({ sessionId, isOpen }: { sessionId: string; isOpen: boolean }) {
  const bridge = useAskAiBridge(sessionId)
  const config = useAgentPanelConfig(sessionId)
  const [hasStarted, setHasStarted] = useState(false)
  const [newChats, setNewChats] = useState(0)
  // Set during render, so React renders again at once. The hasStarted check ends the loop, and
  // nothing resets the flag, so closing the panel later keeps the chat mounted.
  if (!hasStarted && isOpen && bridge.isReady) setHasStarted(true)

  const isDropped = bridge.conversationId === DROPPED_CONVERSATION
  const [wasDropped, setWasDropped] = useState(false)
  // Counts changes into the dropped state, not renders spent in it: a first drop takes newChats
  // from 0 to 1, recovery only resets wasDropped, and a second drop gives 2.
  if (isDropped !== wasDropped) {
    setWasDropped(isDropped)
    if (isDropped) setNewChats(newChats + 1)
  }

  const startNewChat = useCallback(() => {
    logAskAiEvent('new_chat_requested', sessionId)
    askAiMediaCardStore.getState().clear(sessionId)
    setNewChats((count) => count + 1)
  }, [sessionId])

  if (!hasStarted)
    return isOpen && <AskAiPreparingPanel sessionId={sessionId} canDictate={config.allowsAudio} />
  return (
    <AskAiChat
      key={newChats}
      bridge={bridge}
      config={config}
      forceNewChat={newChats > 0}
      onNewChat={startNewChat}
    />
  )
}
