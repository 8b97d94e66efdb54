import type { BrowserWindow } from 'electron'
import type { HelperLink } from '../contracts.ts'

const debounceMs = 50

/** Tells the helper whether the main window has the focus, which decides whether its overlay is shown. */
export function createFocusTracker() {
  let stop = () => {}

  function trackWindowFocus(
    window: BrowserWindow,
    bridge: Pick<HelperLink, 'isConnected' | 'sendEvent'>,
  ): void {
    stop()
    let lastSent = false
    let timer: NodeJS.Timeout | undefined

    function report(isFocused: boolean): void {
      clearTimeout(timer)
      timer = setTimeout(() => {
        if (isFocused === lastSent) return
        lastSent = isFocused
        if (bridge.isConnected()) bridge.sendEvent('app.focus.changed', { isFocused })
        else console.log('[FocusTracker] bridge not connected, skipping focus event')
      }, debounceMs)
    }
    const focused = () => report(true)
    const unfocused = () => report(false)
    const restored = () => {
      if (!window.isDestroyed() && window.isFocused()) report(true)
    }

    window.on('focus', focused).on('blur', unfocused).on('minimize', unfocused).on('restore', restored)
    stop = () => {
      clearTimeout(timer)
      stop = () => {}
      if (window.isDestroyed()) return
      window.off('focus', focused).off('blur', unfocused).off('minimize', unfocused).off('restore', restored)
    }
  }

  return { trackWindowFocus, untrackWindowFocus: () => stop() }
}
