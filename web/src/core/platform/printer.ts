import { hostMember } from './bridge'

export interface PrinterAdapter {
  printHtml(html: string): Promise<void>
  /** Without a host it opens the print dialog instead, and returns an empty blob. */
  htmlToPdf(html: string): Promise<Blob>
}

export const printer: PrinterAdapter = {
  async printHtml(html) {
    const print = hostMember('printApi', 'printHtml')
    if (print) await print(html)
    else printInHiddenFrame(html)
  },

  async htmlToPdf(html) {
    const convert = hostMember('printApi', 'htmlToPdf')
    if (!convert) {
      printInHiddenFrame(html)
      return new Blob([], { type: 'application/pdf' })
    }
    const bytes = await convert(html)
    return new Blob([new Uint8Array(bytes)], { type: 'application/pdf' })
  },
}

function printInHiddenFrame(html: string): void {
  const url = URL.createObjectURL(new Blob([html], { type: 'text/html' }))
  const frame = document.createElement('iframe')
  frame.style.cssText = 'position:fixed;width:0;height:0;border:0;visibility:hidden'
  // The HTML may contain untrusted text, so scripts must not run.
  frame.setAttribute('sandbox', 'allow-same-origin allow-modals')
  const cleanUp = () => {
    URL.revokeObjectURL(url)
    frame.remove()
  }
  frame.addEventListener(
    'load',
    () => {
      const page = frame.contentWindow
      page?.addEventListener('afterprint', cleanUp, { once: true })
      page?.focus()
      page?.print()
      if (!page) cleanUp()
    },
    { once: true },
  )
  frame.src = url
  document.body.append(frame)
}
