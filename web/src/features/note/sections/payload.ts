// Parses language-model output: any value may be missing or of the wrong type.

import { isRecord } from '@common/is-record.ts'
import { titleCaseKey } from '../blocks'
import { cellText, isScalar, listOrEmpty } from '../blocks/values'
import type { SectionPayload, TableHeader, TablePayload, TableRow } from './section'

export { cellText as textOf, isScalar, listOrEmpty }

export const trimmedText = (value: unknown) => cellText(value).trim()

export const isBlank = (value: unknown) => !trimmedText(value)

/** `nameKey` is the column that names a row: a row that is only a string goes there. */
export function readTablePayload(payload: SectionPayload, nameKey?: string): TablePayload {
  const headers = listOrEmpty(payload.headers).flatMap(readHeader)
  const keys = headers.map(({ key }) => key)
  const rows = listOrEmpty(payload.rows).flatMap((row): TableRow[] => {
    if (isRecord(row)) return [row]
    if (isBlank(row)) return []
    if (Array.isArray(row) && keys.length) return [rowOfCells(row, keys)]
    return [{ [nameKey ?? keys[0] ?? 'text']: cellText(row) }]
  })
  return { headers, rows }
}

function readHeader(header: unknown, index: number): TableHeader | [] {
  if (isScalar(header)) return readHeader({ key: header }, index)
  if (!isRecord(header)) return []
  const key = cellText(header.key) || cellText(header.label) || `col_${index}`
  const type = header.type === 'markdown' || header.type === 'pills' ? header.type : 'text'
  return { key, label: cellText(header.label ?? titleCaseKey(key)), type }
}

/** Surplus cells go into the last column. */
function rowOfCells(cells: unknown[], keys: string[]): TableRow {
  const last = keys.length - 1
  return Object.fromEntries(
    keys.map((key, index) => [key, cellText(index < last ? cells[index] : cells.slice(last))]),
  )
}
