/** The assistant. Only its open state is part of the first screen; the rest loads on demand. */
import { onDemand } from '@/core/ui'

export { askAiPanelStore, askAiPanelWidth } from './panel-store'

export const AskAiSidePanel = onDemand(async () => (await import('./panel/side-panel')).AskAiSidePanel)
export const AskAiTabBarButton = onDemand(
  async () => (await import('./panel/tab-bar-button')).AskAiTabBarButton,
)
