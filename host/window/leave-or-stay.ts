import { dialog, type BrowserWindow } from 'electron'

/**
 * A page with something to lose asks to be kept when it is closed or left. The window would silently stay then, so
 * the doctor decides; while the program ends, the page has to go.
 */
export function askBeforeLeaving(
  window: BrowserWindow,
  { records, isEnding }: { records: () => boolean; isEnding: () => boolean },
): void {
  window.webContents.on('will-prevent-unload', (event) => {
    const leave = isEnding() || choosesToLeave(window, records())
    if (leave) event.preventDefault()
  })
}

function choosesToLeave(window: BrowserWindow, recording: boolean): boolean {
  const buttons = ['Leave', 'Stay']
  const stay = buttons.indexOf('Stay')
  const answer = dialog.showMessageBoxSync(window, {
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
  return answer !== stay
}
