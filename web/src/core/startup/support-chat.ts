import { settings } from '../settings'

declare global {
  interface Window {
    /** The support chat's command queue, present when the page has loaded the chat. */
    $crisp?: unknown[]
    /** Called by the chat's widget once it has loaded. */
    CRISP_READY_TRIGGER?: () => void
  }
}

export function loadSupportChat(): void {
  const src = settings.supportChat.script
  if (!src || window.$crisp) return
  window.$crisp = []
  document.head.append(Object.assign(document.createElement('script'), { src, async: true }))
}

/** False when this build has no support chat. */
export function openSupportChat(): boolean {
  window.$crisp?.push(['do', 'chat:show'])
  window.$crisp?.push(['do', 'chat:open'])
  return window.$crisp !== undefined
}

export function openSupportChatWhenReady(): void {
  if (!openSupportChat()) window.CRISP_READY_TRIGGER = () => void openSupportChat()
}
