/*
 * Listens for the end of a window's renderer process, reports it, and reloads the page unless too
 * many recent crashes have been counted. In that case a dialog holds back the reload until it is
 * dismissed, and the count starts again.
 */
import { dialog, type BrowserWindow } from 'electron'
import type { Reporting, WriteLog } from '../contracts.ts'

const crashWindowMs = 300_000
const allowedReloads = 3

/** Reloads a crashed page. If it keeps crashing, the doctor decides when to start it again. */
export function reloadAfterCrashes(
  window: BrowserWindow,
  { reporting, writeOverlayLog }: { reporting: Reporting; writeOverlayLog: WriteLog },
): void {
  // Holds only crashes that led to an automatic reload.
  let crashTimes: number[] = []
  window.webContents.on('render-process-gone', (_event, { reason, exitCode }) => {
    const report = (message: string, extra: Record<string, unknown>) =>
      reporting.reportError(new Error(message), { domain: 'crash', component: 'renderer', extra })
    report(`Renderer process gone: ${reason}`, { reason, exitCode })
    if (window.isDestroyed() || reason === 'clean-exit') return

    const now = performance.now()
    crashTimes = crashTimes.filter((time) => now - time <= crashWindowMs)
    // After crashes at 0, 60 and 120 s, one at 180 s brings up the dialog. One at 310 s would
    // reload, because the first is then older than 300 s.
    if (crashTimes.length >= allowedReloads) {
      report('Renderer crash loop — not reloading', { crashesInWindow: crashTimes.length })
      void askToStartAgain(window).then(() => {
        crashTimes = []
        reload(reason)
      })
      return
    }
    crashTimes.push(now)
    writeOverlayLog('reloading main window after renderer crash', { reason })
    // Chromium is still cleaning up the dead process: reloading inside this event can crash the host.
    setTimeout(() => reload(reason))
  })

  function reload(reason: string): void {
    // The window may have been closed while the timer or the dialog was pending.
    if (window.isDestroyed()) return
    window.webContents.reload()
    reporting.reportEvent('window_reloaded_after_crash', { reason })
  }
}

/**
 * The answer isn't looked at: with a single button, closing the dialog also restarts the page.
 */
const askToStartAgain = (window: BrowserWindow) =>
  dialog.showMessageBox(window, {
    type: 'error',
    message: 'NalvoScribe has stopped several times',
    detail: 'Start it again to go on working. If it stops again, restart your computer.',
    buttons: ['Start again'],
    noLink: true,
  })
