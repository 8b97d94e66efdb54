// Converts blocks back to payloads, for the kinds whose block is ordinary rich text.

import type { JSONContent } from '@tiptap/core'
import { blocksToMarkdown, inlineToMarkdown, tableGrid } from '../block-markdown'
import { childrenOf } from '../nodes'
import { textOf } from '../payload'
import type { TableHeader, TablePayload } from '../section'

export function bulletListToPayload(list: JSONContent | undefined) {
  return {
    items: childrenOf(list, 'listItem')
      .map(({ content }) => blocksToMarkdown(content))
      .filter(Boolean),
  }
}

export function readKvList(list: JSONContent | undefined) {
  const items = childrenOf(list, 'kvItem').map(({ attrs, content }) => ({
    key: textOf(attrs?.keyName),
    value: inlineToMarkdown(content),
  }))
  return { items: items.filter(({ key, value }) => key || value) }
}

/** A first row without header cells is a row like the others, under unlabelled columns. */
export function tableToPayload(table: JSONContent | undefined): TablePayload {
  const grid = tableGrid(table)
  const headerRow = grid[0]?.some((cell) => cell?.type === 'tableHeader') ? grid.shift() : undefined
  const width = Math.max(headerRow?.length ?? 0, ...grid.map((row) => row.length))
  const headers: TableHeader[] = []
  for (let index = 0; index < width; index++) {
    const cell = headerRow?.[index]
    const key = textOf(cell?.attrs?.colKey)
    headers.push({
      // A copied column has the same key as its original
      key: key && !headers.some((header) => header.key === key) ? key : `col_${index}`,
      label: blocksToMarkdown(cell?.content),
      type: textOf(cell?.attrs?.cellType ?? 'markdown') as TableHeader['type'],
    })
  }
  const rows = grid.map((cells) =>
    Object.fromEntries(
      headers
        .map(({ key }, index) => [key, blocksToMarkdown(cells[index]?.content)] as const)
        .filter(([, text]) => text),
    ),
  )
  return { headers, rows }
}
