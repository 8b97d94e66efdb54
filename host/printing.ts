import { app, BrowserWindow } from 'electron'
import { withTimeLimit } from '../common/time-limit.ts'
import type { HostChannels } from './bridge/channels.ts'
import type { Reporting, WebServer } from './contracts.ts'

/** Renders a note's print page to a PDF in a hidden window. */
export function registerPrintChannel(
  channels: HostChannels,
  options: { webServer: Pick<WebServer, 'serveOnce'>; reporting: Reporting; timeLimitMs?: number },
): void {
  const { webServer, reporting, timeLimitMs = 30_000 } = options
  const message = `Printing did not finish within ${timeLimitMs / 1000} s. A picture in the document may be unreachable: check the connection and try again.`
  channels.handle('print:htmlToPdf', async (page, html: unknown) => {
    if (typeof html !== 'string' || !html) throw new Error('print:htmlToPdf requires an HTML string')
    const window = new BrowserWindow({
      show: false,
      webPreferences: { offscreen: true, sandbox: true, javascript: false },
    })
    // A quit closes all windows, even if the page holds it up to finish a publish that needs this PDF
    let hasHeldQuit = false
    window.on('close', (event) => {
      event.preventDefault()
      hasHeldQuit = true
    })
    // Electron drops a quit that a window refuses, although the other windows have closed
    window.on('closed', () => {
      if (hasHeldQuit && page.isDestroyed()) app.quit()
    })
    const print = async () => {
      // Served over HTTP: a data URL has a size limit, and can't load the application's styles and fonts
      await window.loadURL(webServer.serveOnce(html) ?? dataUrl(html))
      // For a PDF Electron ignores `marginType`, and defaults each unspecified margin to 1 cm
      const margins = { top: 0, right: 0, bottom: 0, left: 0 }
      return window.webContents.printToPDF({ pageSize: 'A4', printBackground: true, margins })
    }
    try {
      return await withTimeLimit(timeLimitMs, print, { message })
    } catch (error) {
      reporting.reportError(error, { domain: 'infra', component: 'pdf' })
      throw error
    } finally {
      window.destroy()
    }
  })
}

const dataUrl = (html: string) =>
  `data:text/html;charset=utf-8;base64,${Buffer.from(html).toString('base64')}`
