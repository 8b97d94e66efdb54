import { BrowserWindow } from 'electron'
import type { HostChannels } from './bridge/channels.ts'
import type { Reporting, WebServer } from './contracts.ts'

/** Turns the print page of a note into the bytes of a PDF, in a window that is never shown. */
export function registerPrintChannel(
  channels: HostChannels,
  { webServer, reporting }: { webServer: Pick<WebServer, 'serveOnce'>; reporting: Reporting },
): void {
  channels.handle('print:htmlToPdf', async (_page, html: unknown) => {
    if (typeof html !== 'string' || !html) throw new Error('print:htmlToPdf requires an HTML string')
    const window = new BrowserWindow({
      show: false,
      webPreferences: { offscreen: true, sandbox: true, javascript: false },
    })
    try {
      // A data URL holds no large page, and may not read the application's own styles and fonts
      await window.loadURL(webServer.serveOnce(html) ?? dataUrl(html))
      // For a PDF Electron ignores `marginType`, and leaves 1 cm at every edge that isn't named
      const margins = { top: 0, right: 0, bottom: 0, left: 0 }
      return await window.webContents.printToPDF({ pageSize: 'A4', printBackground: true, margins })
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
