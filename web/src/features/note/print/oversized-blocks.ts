import { withTimeLimit } from '@common/time-limit.ts'

// A4 at 96 pixels per inch.
const PAGE_WIDTH_PX = 794
const PAGE_HEIGHT_PX = 1122.5
const LOAD_LIMIT_MS = 3000

/**
 * Blocks are kept on one page, which would push one that is taller than a page to the next and leave a gap. This lays
 * the document out in a hidden frame and lets such blocks split.
 */
export async function markOversizedBlocks(html: string): Promise<string> {
  const frame = document.createElement('iframe')
  frame.setAttribute('aria-hidden', 'true')
  frame.setAttribute('sandbox', 'allow-same-origin')
  frame.tabIndex = -1
  frame.style.cssText = `position:fixed;top:0;left:-10000px;width:${PAGE_WIDTH_PX}px;height:1123px;border:0`
  document.body.append(frame)
  try {
    const page = frame.contentDocument
    if (!page) return html
    page.open()
    page.write(html)
    page.close()
    // A scroll bar would narrow the page.
    page.documentElement.style.overflow = 'hidden'
    await withTimeLimit(LOAD_LIMIT_MS, () => whenLoaded(page)).catch(() => {})

    const oversized = findOversized(page)
    if (oversized.length === 0) return html
    for (const block of oversized) block.classList.add('print-split')
    page.documentElement.removeAttribute('style')
    return `<!DOCTYPE html>\n${page.documentElement.outerHTML}`
  } finally {
    frame.remove()
  }
}

async function whenLoaded(page: Document): Promise<void> {
  const images = [...page.querySelectorAll<HTMLImageElement>('.print-body img')]
  await Promise.allSettled(images.map((image) => image.decode()))
  // Fonts are requested only once the text has been laid out.
  page.body.getBoundingClientRect()
  await page.fonts.ready
}

/** Reads only: a write between two reads would lay the page out again. */
function findOversized(page: Document): Element[] {
  const heightOf = (element: Element | null) => element?.getBoundingClientRect().height ?? 0
  const flow = page.querySelector('.print-flow')
  const { paddingTop = '0', paddingBottom = '0' } = (flow && page.defaultView?.getComputedStyle(flow)) ?? {}
  const reserved =
    parseFloat(paddingTop) + parseFloat(paddingBottom) + heightOf(page.querySelector('.print-table > thead'))
  const blocks = page.querySelectorAll(
    '.print-body :is(.scribe-section, .compact-line, table, .tableWrapper)',
  )
  return [...blocks].filter((block) => heightOf(block) > PAGE_HEIGHT_PX - reserved)
}
