import TurndownService from 'turndown'
import { cellsOf, parseInertHtml, sanitizeNoteHtml, spanOf } from './sanitize-html'

const converter = new TurndownService({
  headingStyle: 'atx',
  hr: '---',
  bulletListMarker: '-',
})
  // A withdrawn dose must not read as one that counts
  .addRule('struckOut', {
    filter: (node) => ['DEL', 'S', 'STRIKE'].includes(node.nodeName),
    replacement: (content) => (content.trim() ? `~~${content}~~` : content),
  })
  .addRule('tableCell', {
    filter: ['th', 'td'],
    replacement: (content, cell) => {
      const span = spanOf(cell as Element, 'colspan')
      const text = content
        .replace(/\s*[\r\n]\s*/g, ' ')
        .trim()
        .replaceAll('|', '\\|')
      return ` ${text} |${'  |'.repeat(span - 1)}`
    },
  })
  .addRule('tableRow', {
    filter: 'tr',
    replacement: (content, node) => {
      const row = node as Element
      const cells = cellsOf(row)
      // Without the separator it is no table. A second one would show as a row of dashes
      const isHeader = row.closest('table')?.querySelector('tr') === row
      const separator = cells.map((cell) => ' --- |'.repeat(spanOf(cell, 'colspan'))).join('')
      return isHeader ? `|${content}\n|${separator}\n` : `|${content}\n`
    },
  })
  .addRule('tableRowGroup', { filter: ['thead', 'tbody', 'tfoot'], replacement: (content) => content })
  .addRule('table', {
    filter: 'table',
    replacement: (content) => `\n\n${content.replace(/\n+(?=\|)/g, '\n')}\n\n`,
  })

// The converter leaves "<" alone, and the text of "Hb <lower limit>" would be read back as a tag
const escapeMarkdown = converter.escape.bind(converter)
converter.escape = (text) => escapeMarkdown(text).replace(/<(?=[a-z/!?])/gi, '\\<')

export const htmlToMarkdownUnsanitized = (html: string) => converter.turndown(parseInertHtml(html))

export const htmlToMarkdown = (html: string) => htmlToMarkdownUnsanitized(sanitizeNoteHtml(html))
