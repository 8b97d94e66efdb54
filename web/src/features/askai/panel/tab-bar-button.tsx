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
  return <AskAiLauncher isOnline={isOnline} shortcutLabel={askAiShortcutLabel()} onOpen={onOpen} />
}
