/*
 * Converts section payloads to editor tables and back, with the columns, ids and pills taken from
 * a TableConfig. Building stores a row's values as node attributes and groups those of custom
 * columns under customFields. Reading flattens both into one row again. The table's own attributes
 * carry the custom and hidden columns and the suggestions between the two.
 */
import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { visibleColumnsOf, type TableConfig } from '../../blocks'
import { unlessEmpty } from '../nodes'
import { listOrEmpty, readTablePayload } from '../payload'
import type { SectionPayload, TablePayload, TableRow } from '../section'
import {
  cellValue,
  customColumnsOf,
  customFieldsOf,
  filledCells,
  filledList,
  filledValues,
  rowsOf,
  textHeader,
  hasValues,
  idAttrsOf,
  pickSuggestedValues,
  tableNode,
} from '../tables'

/**
 * Builds a table that its configuration describes fully: lab results, investigations, procedures, findings.
 */
export function buildConfiguredTable(
  config: TableConfig,
  sectionKey: string,
  payload: SectionPayload,
): JSONContent {
  const { headers, rows } = readTablePayload(payload, config.columns[0]?.key)
  // Without support for added columns the payload's headers are ignored, so no custom columns
  // arise.
  const { columns, fieldKeys } = customColumnsOf(config, config.supportsAddColumn ? headers : [])
  const keys = config.columns.map(({ key }) => key)
  const idAttrs = idAttrsOf(config)
  // Decided once, from the rows at build time: a column marked hiddenWhenEmpty is hidden if no row
  // has a value for it.
  const hiddenColumns = config.columns
    .filter(({ key, hiddenWhenEmpty }) => hiddenWhenEmpty && !hasValues(rows, key))
    .map(({ key }) => key)

  // Configured columns get an attribute even when empty, ids only when they have a value.
  const rowAttrs = (row: TableRow) => ({
    ...Object.fromEntries(
      [...keys, ...idAttrs.filter((key) => row[key])].map((key) => [key, cellValue(row[key])]),
    ),
    ...(fieldKeys.length > 0 && { customFields: filledCells(row, fieldKeys) }),
    ...(config.supportsSuggestedValues &&
      unlessEmpty('suggested_values', pickSuggestedValues(row.ai_suggestion))),
  })
  const attrs = {
    sectionKey,
    ...unlessEmpty('columns', columns),
    ...unlessEmpty('hiddenColumns', hiddenColumns),
    ...(config.aiSuggestions && { aiSuggestions: listOrEmpty(payload.ai_suggestions).filter(isRecord) }),
  }
  return tableNode(config, attrs, rows.map(rowAttrs))
}

export function readConfiguredTable(config: TableConfig, table: JSONContent): TablePayload {
  // Gives one object per column. A pills column writes its list under the column's key, with the
  // selection's details beside it.
  const cellsOf = (row: TableRow) =>
    config.columns.map(({ key, pills, onSelect }) => ({
      ...(pills
        ? {
            ...filledList(key, row[pills.sourceAttr]),
            ...filledValues(row, [pills.selectedIdAttr, pills.originalValueAttr, pills.matchTypeAttr]),
          }
        : filledValues(row, [key, onSelect?.idAttr, onSelect?.nalvoIdAttr])),
      ...(onSelect?.unitsAttr && filledList(onSelect.unitsAttr, row[onSelect.unitsAttr])),
    }))
  // Headers cover visible columns only, but rows are read from all configured ones. Custom fields
  // are merged last, so they win over an equal key.
  return {
    headers: visibleColumnsOf(config, table.attrs).map(({ column }) => textHeader(column)),
    rows: rowsOf(config, table).map(
      (row) => Object.assign({}, ...cellsOf(row), customFieldsOf(config, table, row)) as TableRow,
    ),
    ...(config.aiSuggestions && { ai_suggestions: listOrEmpty(table.attrs?.aiSuggestions).filter(isRecord) }),
  }
}
