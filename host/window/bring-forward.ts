import type { BrowserWindow } from 'electron'

/** Call this before a dialog too: the doctor may not see one whose window is hidden or minimized. */
export function bringForward(window: BrowserWindow): void {
  if (window.isMinimized()) window.restore()
  window.show()
  window.focus()
}
