import { dialog, type BrowserWindow } from 'electron'

/**
 * Asks the doctor when a page blocks unloading; by default Electron would silently cancel the close. During a quit the
 * page is unloaded without asking, once it has had time to save.
 */
export function askBeforeLeaving(
  window: BrowserWindow,
  { records, isEnding, waitForSaves }: Record<'records' | 'isEnding' | 'waitForSaves', () => boolean>,
): void {
  window.webContents.on('will-prevent-unload', (event) => {
    const leave = isEnding() ? !waitForSaves() : choosesToLeave(window, records())
    if (leave) event.preventDefault()
  })
}

function choosesToLeave(window: BrowserWindow, recording: boolean): boolean {
  const buttons = ['Leave', 'Stay']
  const stay = buttons.indexOf('Stay')
  const choice = dialog.showMessageBoxSync(window, {
    type: 'warning',
    message: recording ? 'A recording is still running' : 'This page has unsaved changes',
    detail: recording
      ? 'If you leave now, the recording is discarded. Stay to end it first and get its notes.'
      : 'If you leave now, your latest changes may be lost.',
    buttons,
    defaultId: stay,
    cancelId: stay,
    noLink: true,
  })
  return choice !== stay
}
