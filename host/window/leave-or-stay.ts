import { dialog, type BrowserWindow } from 'electron'
import { sleep } from '../../common/sleep.ts'
import { withTimeLimit } from '../../common/time-limit.ts'
import { bringForward } from './bring-forward.ts'

/** The second button of each question. */
const STAY = 1
const question = { type: 'warning', defaultId: STAY, cancelId: STAY, noLink: true } as const

/**
 * Asks the doctor when a page blocks unloading; by default Electron would silently cancel the close. During a quit the
 * page first gets time to save.
 */
export function askBeforeLeaving(
  window: BrowserWindow,
  { records, isEnding, waitForSaves }: Record<'records' | 'isEnding' | 'waitForSaves', () => boolean>,
): void {
  window.webContents.on('will-prevent-unload', (event) => {
    if (!waitForSaves() && (isEnding() || choosesToLeave(window, records()))) event.preventDefault()
  })
}

function choosesToLeave(window: BrowserWindow, recording: boolean): boolean {
  bringForward(window)
  const choice = dialog.showMessageBoxSync(window, {
    ...question,
    message: recording ? 'A recording is still running' : 'Not everything is saved or sent yet',
    detail: recording
      ? 'If you leave now, the recording is discarded, with all that was typed in its session. Stay to end it first and get its notes.'
      : 'If you leave now, what is missing may be lost.',
    buttons: ['Leave', 'Stay'],
  })
  return choice !== STAY
}

const saveChecks = 8
const saveCheckMs = 500

/**
 * Lets a page save its edits before the program is replaced, by running its unload handlers. If they go on blocking, the
 * doctor decides. False if they stay.
 */
export async function saveEdits(window: BrowserWindow | null): Promise<boolean> {
  if (!window) return true
  const isSaved = () =>
    withTimeLimit(saveCheckMs, () =>
      window.webContents.executeJavaScript(`dispatchEvent(new Event('beforeunload', { cancelable: true }))`),
    ).catch(() => false) as Promise<boolean>
  for (let check = 0; check < saveChecks; check++) {
    if (await isSaved()) return true
    await sleep(saveCheckMs)
  }
  bringForward(window)
  const { response } = await dialog.showMessageBox(window, {
    ...question,
    message: 'Your latest changes could not be saved',
    detail: 'If you restart now to install the update, they may be lost.',
    buttons: ['Restart anyway', 'Not now'],
  })
  return response !== STAY
}
