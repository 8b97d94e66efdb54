import { markExponents } from '@/features/note/blocks'
import { isHttpsUrl } from '../schema/standard-extensions'

/** The result is inert: it runs no scripts and loads nothing. */
export const parseInertHtml = (html: string) => new DOMParser().parseFromString(html, 'text/html').body

/**
 * Reduces external HTML to what a note can hold. This is not an XSS filter: event attributes and `svg` stay,
 * so the result may only be parsed inertly, and never assigned to `innerHTML`.
 */
export function sanitizeNoteHtml(html: string): string {
  const body = parseInertHtml(markExponents(html))
  for (const element of body.querySelectorAll('script, style, noscript, iframe, object, embed, img'))
    element.remove()
  for (const link of body.querySelectorAll('a[href]')) {
    if (!isHttpsUrl(link.getAttribute('href') ?? '')) link.replaceWith(...link.childNodes)
  }
  for (const table of body.querySelectorAll('table')) {
    const rows = [...table.querySelectorAll('tr')]
      .filter((row) => row.closest('table') === table)
      .map(cellsOf)
    // The first row is not made a header: printing drops a column that is blank below its header
    if (!isRegular(rows)) flatten(rows)
  }
  return body.innerHTML
}

export const cellsOf = (row: Element) => [...row.children].filter((cell) => cell.matches('th, td'))

/** Browsers cap a span at 1,000 too. */
export const spanOf = (cell: Element, name: 'colspan' | 'rowspan') =>
  Math.min(1000, Math.max(1, Number.parseInt(cell.getAttribute(name) ?? '') || 1))

function isRegular(rows: Element[][]): boolean {
  const widths = rows.map((cells) => cells.reduce((width, cell) => width + spanOf(cell, 'colspan'), 0))
  return new Set(widths).size <= 1 && rows.flat().every((cell) => spanOf(cell, 'rowspan') === 1)
}

/** Drops the spans, and widens the last cell of a short row. No content moves. */
function flatten(rows: Element[][]): void {
  const width = Math.max(...rows.map((cells) => cells.length))
  for (const cells of rows) {
    for (const cell of cells) {
      cell.removeAttribute('rowspan')
      cell.removeAttribute('colspan')
    }
    if (cells.length < width) cells.at(-1)?.setAttribute('colspan', String(width - cells.length + 1))
  }
}
