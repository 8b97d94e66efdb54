export { askAiPanelStore, askAiPanelWidth } from './panel-store'
