/*
 * Shows the button that opens the panel, in place of the panel itself: it renders nothing while
 * the panel is open or when there is no agent id. Opening goes through the same store that the
 * panel reads, so one disappears as the other appears.
 */
import { useStore } from 'zustand'
import { logAskAiEvent } from '@/core/telemetry'
import { useOnlineStatus } from '@/core/ui'
import { ASK_AI_AGENT_ID } from '../agent-id'
import { askAiPanelStore, askAiShortcutLabel } from '../panel-store'
import { AskAiLauncher } from './chrome/launcher'

export function AskAiTabBarButton({ sessionId }: { sessionId: string }) {
  const isOnline = useOnlineStatus()
  const { isOpen, open } = useStore(askAiPanelStore)
  if (isOpen || !ASK_AI_AGENT_ID) return null
  const onOpen = () => {
    logAskAiEvent('open_requested', sessionId, { source: 'tab_toggle' })
    open()
  }
  // Read as the panel closes: it becomes inert, so a keyboard user would lose the focus
  const takesFocus = document.activeElement?.matches('[data-slot=ask-ai-panel] :focus-visible')
  return (
    <AskAiLauncher
      autoFocus={takesFocus}
      isOnline={isOnline}
      shortcutLabel={askAiShortcutLabel()}
      onOpen={onOpen}
    />
  )
}
