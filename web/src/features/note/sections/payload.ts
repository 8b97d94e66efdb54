// Reading what a language model wrote: any value may be missing, or of another type than was asked for.

import { isRecord } from '@common/is-record.ts'
import { titleCaseKey } from '../blocks'
import { isHiddenCodeKey } from './hidden-code-fields'
import type { SectionPayload, TableHeader, TablePayload, TableRow } from './section'

export function isScalar(value: unknown): value is string | number | boolean {
  return typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean'
}

export function listOrEmpty(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

/** A list or an object where a text was expected is spelled out, so that the doctor still gets to read it. */
export function textOf(value: unknown): string {
  if (isScalar(value)) return String(value)
  if (!isRecord(value)) return listOrEmpty(value).map(textOf).filter(Boolean).join(', ')
  return Object.entries(value)
    .flatMap(([key, part]) => {
      const text = isHiddenCodeKey(key) ? '' : textOf(part)
      return text ? `${key}: ${text}` : []
    })
    .join('; ')
}

export const trimmedText = (value: unknown) => textOf(value).trim()

export const isBlank = (value: unknown) => !trimmedText(value)

/** `nameKey` is the column that names a row: a row that is only a text goes there. */
export function readTablePayload(payload: SectionPayload, nameKey?: string): TablePayload {
  const headers = listOrEmpty(payload.headers).flatMap(readHeader)
  const keys = headers.map(({ key }) => key)
  const rows = listOrEmpty(payload.rows).flatMap((row): TableRow[] => {
    if (isRecord(row)) return [row]
    if (isBlank(row)) return []
    if (Array.isArray(row) && keys.length) return [rowOfCells(row, keys)]
    return [{ [nameKey ?? keys[0] ?? 'text']: textOf(row) }]
  })
  return { headers, rows }
}

function readHeader(header: unknown, index: number): TableHeader | [] {
  if (isScalar(header)) return readHeader({ key: header }, index)
  if (!isRecord(header)) return []
  const key = textOf(header.key) || textOf(header.label) || `col_${index}`
  const type = header.type === 'markdown' || header.type === 'pills' ? header.type : 'text'
  return { key, label: textOf(header.label ?? titleCaseKey(key)), type }
}

/** The last column takes the cells that have none. */
function rowOfCells(cells: unknown[], keys: string[]): TableRow {
  const last = keys.length - 1
  return Object.fromEntries(
    keys.map((key, index) => [key, textOf(index < last ? cells[index] : cells.slice(last))]),
  )
}
