// Helpers shared by the table kinds.

import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import {
  cellTextOf,
  configByTableName,
  interpretStoredColumns,
  isRowEmpty,
  recordOrEmpty,
  titleCaseKey,
  visibleColumnsOf,
  type CustomColumn,
  type TableConfig,
} from '../blocks'
import { isHiddenCodeKey } from '../blocks/hidden-code-fields'
import { childrenOf, unlessEmpty } from './nodes'
import { isBlank, isScalar, listOrEmpty, readTablePayload, textOf } from './payload'
import type { SectionPayload, TableHeader, TableRow } from './section'

/** A table needs at least one row, so an empty one is added if necessary. */
export function tableNode(
  { tableName, rowName }: Pick<TableConfig, 'tableName' | 'rowName'>,
  attrs: JSONContent['attrs'],
  rows: TableRow[],
): JSONContent {
  const content = rows.length ? rows.map((row) => ({ type: rowName, attrs: row })) : [{ type: rowName }]
  return { type: tableName, attrs, content }
}

/** A number stays a number. */
export function cellValue(value: unknown): string | number | boolean {
  return isScalar(value) ? value : textOf(value)
}

export function textCells(row: TableRow, keys: readonly string[]): Record<string, string> {
  return Object.fromEntries(keys.map((key) => [key, textOf(row[key])]))
}

export function filledCells(row: TableRow, keys: readonly string[]): Record<string, string> {
  return textCells(
    row,
    keys.filter((key) => !isBlank(row[key])),
  )
}

export function pickSuggestedValues(value: unknown): Record<string, string> {
  return isRecord(value) ? filledCells(value, Object.keys(value)) : {}
}

export function hasValues(rows: TableRow[], key: string): boolean {
  return rows.some((row) => !isBlank(row[key]))
}

export function idAttrsOf(config: TableConfig): string[] {
  return config.columns.flatMap(({ onSelect }) =>
    [onSelect?.idAttr ?? [], onSelect?.nalvoIdAttr ?? []].flat(),
  )
}

/**
 * The columns that the headers add, and the keys of the rows' `customFields`. A code header adds no column,
 * but the code is kept in `customFields` unless the row has an attribute for it.
 */
export function customColumnsOf(
  config: TableConfig,
  headers: TableHeader[],
): { columns: CustomColumn[]; fieldKeys: string[] } {
  const added = headers.filter(({ key }) => !config.columns.some((column) => column.key === key))
  const ownCodes = idAttrsOf(config).filter(isHiddenCodeKey)
  return {
    columns: added.filter(({ key }) => !isHiddenCodeKey(key)).map(({ key, label }) => ({ key, label })),
    fieldKeys: added.map(({ key }) => key).filter((key) => !ownCodes.includes(key)),
  }
}

/** The attributes of a table node's rows. */
export const rowsOf = (config: TableConfig, table: JSONContent | undefined): TableRow[] =>
  childrenOf(table, config.rowName).map((row) => row.attrs ?? {})

/** The values under these keys that are not blank, unchanged. */
export function filledValues(row: TableRow, keys: readonly (string | undefined)[]): TableRow {
  return Object.fromEntries(keys.flatMap((key) => (key && !isBlank(row[key]) ? [[key, row[key]]] : [])))
}

export const filledList = (key: string, value: unknown): TableRow => unlessEmpty(key, listOrEmpty(value))

export const matchTypeOf = (row: TableRow) =>
  row.match_type === 'none' ? {} : filledValues(row, ['match_type'])

/** In older notes, a deleted column has left its values in the rows. They are no longer part of the note. */
export function customFieldsOf(config: TableConfig, table: JSONContent | undefined, row: TableRow): TableRow {
  const { customColumns } = interpretStoredColumns(config, table?.attrs)
  return Object.fromEntries(
    Object.entries(recordOrEmpty(row.customFields)).filter(
      ([key]) => isHiddenCodeKey(key) || customColumns.some((column) => column.key === key),
    ),
  )
}

export const textHeader = ({ key, label }: CustomColumn): TableHeader => ({ key, label, type: 'text' })

type BuiltInColumn = CustomColumn & { alwaysHidden?: boolean }

/** For rows that came without headers: the built-in columns that they fill, or in a free table their own keys. */
export function headersOfRows(rows: TableRow[], builtIn: readonly BuiltInColumn[]): TableHeader[] {
  const columns = builtIn.length
    ? builtIn.filter(({ key, alwaysHidden }) => !alwaysHidden && hasValues(rows, key))
    : [...new Set(rows.flatMap(Object.keys))].map((key) => ({ key, label: titleCaseKey(key) }))
  return columns.map(textHeader)
}

export function tablePayloadMarkdown(payload: SectionPayload, builtIn: readonly BuiltInColumn[]): string {
  const { headers, rows } = readTablePayload(payload, builtIn[0]?.key)
  const shown = (headers.length ? headers : headersOfRows(rows, builtIn)).filter(
    ({ key, type }) =>
      type !== 'pills' && !isHiddenCodeKey(key) && !rows.some((row) => isStructured(row[key])),
  )
  return pipeTable([shown.map(({ label }) => label), ...rows.map((row) => shown.map(({ key }) => row[key]))])
}

/**
 * A table that was added to show suggestions, none of which the doctor has accepted. It is not yet part of
 * the note.
 */
export function holdsOnlySuggestions(table: JSONContent | undefined): boolean {
  const config = table?.attrs?.suggestionsOnly === true ? configByTableName(table.type) : undefined
  return !!config && rowsOf(config, table).every((row) => isRowEmpty(config, row))
}

/** A section with such a table alone. */
export const isOnlySuggested = ({ type, content = [] }: JSONContent) =>
  type === 'sectionBlock' && content.length === 1 && holdsOnlySuggestions(content[0])

/** The markdown of a clinical table's node: its visible columns, or nothing while it only carries suggestions. */
export function configuredTableMarkdown(config: TableConfig, table: JSONContent): string {
  if (holdsOnlySuggestions(table)) return ''
  const rows = rowsOf(config, table)
  const columns = visibleColumnsOf(config, table.attrs)
  return pipeTable([
    columns.map(({ column }) => column.label),
    ...rows.map((row) => columns.map((column) => cellTextOf(row, column))),
  ])
}

/**
 * The first row is the header. Short rows are padded, since parsers drop the cells beyond the header's width.
 */
export function pipeTable(rows: unknown[][]): string {
  const width = Math.max(0, ...rows.map((cells) => cells.length))
  if (!width) return ''
  const line = (cells: unknown[]) =>
    `| ${Array.from({ length: width }, (_, index) => escapeMarkdownCell(cells[index])).join(' | ')} |`
  return rows
    .toSpliced(
      1,
      0,
      Array.from({ length: width }, () => '---'),
    )
    .map(line)
    .join('\n')
}

function isStructured(value: unknown): boolean {
  return Array.isArray(value)
    ? value.some((item) => typeof item === 'object' && item !== null)
    : isRecord(value)
}

function escapeMarkdownCell(value: unknown): string {
  return textOf(value)
    .replaceAll('|', '\\|')
    .replace(/[\r\n]+/g, ' ')
    .trim()
}
