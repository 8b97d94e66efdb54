/*
 * Builds a table whose cells are all stored as text under customFields; without headers the rows'
 * own keys become the columns, so rows {a: 1} and {b: 2} give columns a and b.
 */
import type { JSONContent } from '@tiptap/core'
import { plainTableConfig } from '../../blocks'
import { readTablePayload } from '../payload'
import type { SectionPayload } from '../section'
import { customColumnsOf, headersOfRows, tableNode, textCells } from '../tables'

export function buildPlainTable(sectionKey: string, payload: SectionPayload): JSONContent {
  const { headers, rows } = readTablePayload(payload)
  const { columns, fieldKeys } = customColumnsOf(
    plainTableConfig,
    headers.length ? headers : headersOfRows(rows, []),
  )
  return tableNode(
    plainTableConfig,
    { sectionKey, columns },
    rows.map((row) => ({ customFields: textCells(row, fieldKeys) })),
  )
}
