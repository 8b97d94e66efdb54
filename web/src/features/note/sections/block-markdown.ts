// The markdown that goes into a section's payload. The editor's own serialiser writes the stored markdown.

import type { JSONContent } from '@tiptap/core'
import { configByTableName } from '../blocks'
import { followUpDateRowMarkdown, followUpFieldLabel } from './kinds/follow-up'
import { ipAdmissionFieldLabel, ipProcedureLineMarkdown } from './kinds/ip-admission'
import { vitalTableMarkdown } from './kinds/vitals'
import { fieldsMarkdown } from './labelled-fields'
import { lineItemListMarkdown } from './line-items'
import { childrenOf } from './nodes'
import { textOf, trimmedText } from './payload'
import { configuredTableMarkdown, pipeTable } from './tables'

type Blocks = readonly JSONContent[] | undefined

/**
 * Blocks whose markdown is blank are dropped before the join, so an empty paragraph leaves no
 * extra gap. Missing content gives an empty string. Lists, quotes and cells come back here through
 * partsOf for their nested blocks.
 */
export function blocksToMarkdown(blocks: Blocks): string {
  return (blocks ?? [])
    .flatMap(partsOf)
    .filter((part) => part.trim())
    .join('\n\n')
    .trim()
}

/**
 * A list returns an array, one part per item, so blocksToMarkdown puts a blank line between items
 * just as it does between paragraphs.
 */
function partsOf(block: JSONContent): string | string[] {
  const { type, attrs = {}, content } = block
  const items = (markerOf: (item: JSONContent, index: number) => string) =>
    (content ?? []).flatMap((item, index) => {
      // An item without text is left out but still counts in index: if the second of three
      // numbered items is empty, the others stay 1 and 3.
      const text = blocksToMarkdown(item.content)
      if (!text) return []
      const marker = markerOf(item, index)
      // Without the indent, "Alcohol" below "Avoid" would be an item like "Avoid" itself
      const indent = ' '.repeat(marker.indexOf(' ') + 1)
      // Only what follows the first blank line is indented, by the marker's width up to its first
      // space: 2 for "- [x] ", 4 for "10. ". The lookahead leaves blank lines without trailing
      // spaces.
      return marker + text.replace(/\n\n.*/s, (below) => below.replace(/\n(?=.)/g, `\n${indent}`))
    })
  const field = (labelOf: (key: string) => string) =>
    fieldsMarkdown([[labelOf(textOf(attrs.keyName ?? 'notes')), inlineToMarkdown(content)]])

  switch (type ?? '') {
    case 'heading':
      return content?.length ? `${'#'.repeat(Number(attrs.level) || 1)} ${inlineToMarkdown(content)}` : ''
    case 'bulletList':
      return items(() => '- ')
    case 'orderedList':
      return items((_item, index) => `${Number(attrs.start ?? 1) + index}. `)
    case 'taskList':
      return items((item) => (item.attrs?.checked === true ? '- [x] ' : '- [ ] '))
    case 'blockquote':
      // The pattern matches at the start of blank lines too, so paragraphs separated by one stay
      // in the same quote.
      return content && blocksToMarkdown(content) ? blocksToMarkdown(content).replace(/^/gm, '> ') : ''
    case 'table':
      // Slots that a merged cell covers are null and become empty cells, which keeps later cells
      // in their columns.
      return pipeTable(tableGrid(block).map((row) => row.map((cell) => blocksToMarkdown(cell?.content))))
    case 'sectionBlock':
      return [trimmedText(attrs.displayName) && `### ${textOf(attrs.displayName)}`, blocksToMarkdown(content)]
    case 'kvItem':
      return (trimmedText(attrs.keyName) && `**${trimmedText(attrs.keyName)}**: `) + inlineToMarkdown(content)
    case 'vitalTable':
      return vitalTableMarkdown(block)
    case 'lineItemList':
      return lineItemListMarkdown(block)
    case 'followUpDateRow':
      return followUpDateRowMarkdown(block)
    case 'followUpField':
      return field(followUpFieldLabel)
    case 'ipProcedureLine':
      return ipProcedureLineMarkdown(block)
    case 'ipAdmissionField':
      return field(ipAdmissionFieldLabel)
    default: {
      const config = configByTableName(type)
      if (config) return configuredTableMarkdown(config, block)
      // Unknown nodes, paragraphs among them, are told apart by their children: one text or hard
      // break makes the content inline, otherwise it is read as nested blocks.
      return content?.some(isInline) ? inlineToMarkdown(content) : blocksToMarkdown(content)
    }
  }
}

const isInline = ({ type }: JSONContent) => type === 'text' || type === 'hardBreak'

/** An ordinary table's cells by row and column. The other slots that a merged cell spans are null. */
export function tableGrid(table: JSONContent | undefined): (JSONContent | null)[][] {
  const rows = childrenOf(table, 'tableRow')
  const grid = rows.map((): (JSONContent | null)[] => [])
  // A missing, zero or unreadable span counts as 1, and the cap of 1000 bounds the loops below.
  const spanOf = (span: unknown) => Math.min(1000, Number(span) || 1)
  rows.forEach((row, top) => {
    let left = 0
    for (const cell of row.content ?? []) {
      // Undefined means a free slot and null one taken by a span, so this must compare with
      // undefined. A cell below a rowspan moves right past it.
      while (grid[top]![left] !== undefined) left++
      // The slice ends at the last row, so a rowspan that is too large adds no rows.
      for (const slots of grid.slice(top, top + spanOf(cell.attrs?.rowspan))) {
        for (let column = left; column < left + spanOf(cell.attrs?.colspan); column++) slots[column] = null
      }
      // Written after the span was filled with nulls, since that loop also covers the cell's own
      // slot.
      grid[top]![left] = cell
    }
  })
  return grid
}

/**
 * Marks not listed here, such as underline, keep their text but get no delimiter.
 */
const delimiters = new Map([
  ['bold', '**'],
  ['italic', '_'],
  ['strike', '~~'],
  ['code', '`'],
])

export function inlineToMarkdown(nodes: Blocks): string {
  return (nodes ?? []).map((node) => (node.type === 'hardBreak' ? '\n' : markedText(node))).join('')
}

/** Spaces at the edges stay outside the marks, since "**fever **" is not bold. */
function markedText({ text = '', marks = [] }: JSONContent): string {
  // The first mark ends up innermost: bold then italic turns "No " into "_**No**_ ". Text of
  // spaces alone doesn't match and stays bare.
  return text.replace(/\S(.*\S)?/s, (words) =>
    marks.reduce((inner, { type, attrs }) => {
      const delimiter = delimiters.get(type) ?? ''
      return type === 'link' ? `[${inner}](${textOf(attrs?.href)})` : delimiter + inner + delimiter
    }, words),
  )
}

/**
 * Drops marks and turns a hard break into a space, so a heading used as a section title stays on
 * one line.
 */
export function inlineToPlainText(nodes: Blocks): string {
  return (nodes ?? []).map((node) => (node.type === 'hardBreak' ? ' ' : (node.text ?? ''))).join('')
}
