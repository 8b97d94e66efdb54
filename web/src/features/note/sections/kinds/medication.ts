/*
 * Converts a medication table both ways: a section payload becomes an editor table, and that table
 * is read back into a payload. When building, the headers (or, without them, the filled columns)
 * settle what is shown and in which order, and suggested values can bring back a column. When
 * reading, the columns come from the table's stored attributes. The two directions are tied by
 * original_drug_name, which the builder copies from drug_name and the reader needs to recognise a
 * row that the doctor has emptied.
 */
import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { interpretStoredColumns, medicationTableConfig as config, type TableColumn } from '../../blocks'
import { isHiddenCodeKey } from '../../blocks/hidden-code-fields'
import { unlessEmpty } from '../nodes'
import { isBlank, listOrEmpty, readTablePayload, textOf } from '../payload'
import type { SectionPayload, TablePayload, TableRow } from '../section'
import {
  customColumnsOf,
  customFieldsOf,
  filledValues,
  hasValues,
  matchTypeOf,
  rowsOf,
  textHeader,
  pickSuggestedValues,
  tableNode,
  textCells,
} from '../tables'

export function buildMedicationTable(sectionKey: string, payload: SectionPayload): JSONContent {
  const { headers, rows } = readTablePayload(payload, 'drug_name')
  const { columns, fieldKeys } = customColumnsOf(config, headers)
  const shownKeys = (headers.length ? headers : defaultColumns(rows))
    .map(({ key }) => key)
    .filter((key) => !isHiddenCodeKey(key))
  // A suggested value unhides its column even if no header names it; otherwise the suggestion
  // would sit where nobody sees it.
  const suggestedKeys = rows.flatMap((row) => Object.keys(pickSuggestedValues(row.ai_suggestion)))

  // Headers have no say over a pills column: it shows as soon as one row has a non-empty list.
  const isHidden = ({ key, kind, alwaysHidden }: TableColumn) => {
    if (kind === 'pills') return !rows.some((row) => listOrEmpty(row[key]).length)
    return alwaysHidden || !(shownKeys.includes(key) || suggestedKeys.includes(key))
  }
  const attrs = {
    sectionKey,
    columns,
    hiddenColumns: config.columns.filter(isHidden).map(({ key }) => key),
    columnOrder: withPillsAfterTargets(shownKeys),
    aiSuggestions: listOrEmpty(payload.ai_suggestions).filter(isRecord),
  }
  return tableNode(
    config,
    attrs,
    rows.map((row) => rowAttrs(row, fieldKeys)),
  )
}

function defaultColumns(rows: TableRow[]): TableColumn[] {
  return config.columns.filter(
    ({ key, alwaysHidden, required }) => !alwaysHidden && (required || hasValues(rows, key)),
  )
}

/**
 * Puts each pills column directly behind its target, adding it if absent. The index is looked up
 * after the old position is removed, so [suggestions, dosage, drug_name] with target drug_name
 * becomes [dosage, drug_name, suggestions].
 */
function withPillsAfterTargets(keys: string[]): string[] {
  return config.columns.reduce((order, { key, pills }) => {
    if (!pills || !order.includes(pills.targetColumnKey)) return order
    const others = order.filter((other) => other !== key)
    return others.toSpliced(others.indexOf(pills.targetColumnKey) + 1, 0, key)
  }, keys)
}

function rowAttrs(row: TableRow, fieldKeys: string[]): TableRow {
  const cells = config.columns
    .filter(({ key }) => row[key] !== undefined && row[key] !== null)
    .map(({ key, kind }): [string, unknown] => [
      key,
      kind === 'pills' ? listOrEmpty(row[key]).filter(isRecord) : textOf(row[key]),
    ])
  return {
    ...Object.fromEntries(cells),
    customFields: textCells(row, fieldKeys),
    ...unlessEmpty('suggested_values', pickSuggestedValues(row.ai_suggestion)),
    medication_id: textOf(row.medication_id),
    match_type: textOf(row.match_type ?? 'none'),
    original_drug_name: textOf(row.drug_name),
  }
}

/**
 * Text under these keys does not count as content when a row is checked for being emptied.
 */
const NEVER_SHOWN = ['raw_name', 'medication_id', 'original_drug_name', 'match_type']

/** The doctor has emptied the row's cells. Its medicine would be published by the name as heard. */
const isEmptied = (row: TableRow) =>
  Boolean(row.original_drug_name) &&
  Object.entries(row).every(([key, value]) => NEVER_SHOWN.includes(key) || isBlank(value))

/** Always writes the transcribed name, and never the catalogue's candidates. */
export function readMedicationTable(table: JSONContent): TablePayload {
  const { customColumns, hiddenColumns, columnOrder } = interpretStoredColumns(config, table.attrs)
  const builtIn = config.columns.filter(({ kind }) => kind !== 'pills')
  // raw_name keeps its header even while its column is hidden.
  const columns = [
    ...builtIn.filter(({ key }) => key === 'raw_name' || !hiddenColumns.includes(key)),
    ...customColumns,
  ]
  // Stored keys that no longer match a column are dropped here. The Set below then appends the
  // columns the order misses, without repeats, because both lists hold the same objects.
  const ordered = columnOrder.flatMap((key) => columns.find((column) => column.key === key) ?? [])
  return {
    headers: [...new Set([...ordered, ...columns])].map(textHeader),
    rows: rowsOf(config, table)
      .map((row) => ({
        ...filledValues(
          row,
          builtIn.map(({ key }) => key),
        ),
        ...customFieldsOf(config, table, row),
        ...filledValues(row, ['medication_id', 'original_drug_name']),
        ...matchTypeOf(row),
      }))
      .filter((row) => !isEmptied(row)),
    ai_suggestions: listOrEmpty(table.attrs?.aiSuggestions).filter(isRecord),
  }
}
