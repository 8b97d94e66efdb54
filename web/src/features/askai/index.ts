/** The assistant. The panel and its chat load on demand, to keep them out of the first screen. */
import { onDemand } from '@/core/ui'

export { dropAskAiChat } from './conversation-id'
export { askAiPanelStore, askAiPanelWidth } from './panel-store'

export const AskAiSidePanel = onDemand(async () => (await import('./panel/side-panel')).AskAiSidePanel)
export const AskAiTabBarButton = onDemand(
  async () => (await import('./panel/tab-bar-button')).AskAiTabBarButton,
)
