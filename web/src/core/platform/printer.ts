import { hostMember, nothing } from './bridge'

export interface PrinterAdapter {
  /** Resolves once the print dialog is closed, and rejects if none could open. */
  printHtml(html: string): Promise<void>
  /** Without a host it opens the print dialog instead, and returns an empty blob. */
  htmlToPdf(html: string): Promise<Blob>
}

export const printer: PrinterAdapter = {
  async printHtml(html) {
    const print = hostMember('printApi', 'printHtml')
    if (print) await print(html)
    else await printInHiddenFrame(html)
  },

  async htmlToPdf(html) {
    const convert = hostMember('printApi', 'htmlToPdf')
    if (!convert) {
      void printInHiddenFrame(html).catch(nothing)
      return new Blob([], { type: 'application/pdf' })
    }
    const bytes = await convert(html)
    return new Blob([new Uint8Array(bytes)], { type: 'application/pdf' })
  },
}

/** Removes the frame of the last print, which stays if its print events never came. */
let removeLastFrame = () => {}

/** No print dialog closes as quickly: the system had no printer to offer. */
const SHORTEST_DIALOG_MS = 100
const DIALOG_OPENS_WITHIN_MS = 5000

/** Resolves once the print dialog is closed. Rejects if none opened, which the browser does without a word. */
function printInHiddenFrame(html: string): Promise<void> {
  const url = URL.createObjectURL(new Blob([html], { type: 'text/html' }))
  const frame = document.createElement('iframe')
  frame.style.cssText = 'position:fixed;width:0;height:0;border:0;visibility:hidden'
  // The HTML may contain untrusted text, so scripts must not run.
  frame.setAttribute('sandbox', 'allow-same-origin allow-modals')
  const cleanUp = () => {
    URL.revokeObjectURL(url)
    frame.remove()
  }
  return new Promise((resolve, reject) => {
    let openedAt: number | null = null
    const fail = () => {
      cleanUp()
      reject(new Error('No print dialog opened'))
    }
    const closed = () => {
      if (openedAt === null || performance.now() - openedAt < SHORTEST_DIALOG_MS) return fail()
      cleanUp()
      resolve()
    }
    const load = () => {
      const page = frame.contentWindow
      if (!page) return fail()
      // Not earlier: two frames may load at once
      removeLastFrame()
      removeLastFrame = cleanUp
      page.addEventListener('beforeprint', () => (openedAt = performance.now()), { once: true })
      page.addEventListener('afterprint', closed, { once: true })
      page.focus()
      page.print()
      setTimeout(() => {
        if (openedAt === null) fail()
      }, DIALOG_OPENS_WITHIN_MS)
    }
    frame.addEventListener('load', load, { once: true })
    frame.src = url
    document.body.append(frame)
  })
}
