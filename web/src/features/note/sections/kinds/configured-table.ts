import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import type { TableConfig } from '../../blocks'
import { unlessEmpty } from '../nodes'
import { listOrEmpty, readTablePayload } from '../payload'
import type { SectionPayload, TableRow } from '../section'
import {
  cellValue,
  customColumnsOf,
  filledCells,
  hasValues,
  idAttrsOf,
  pickSuggestedValues,
  tableNode,
} from '../tables'

/** The table of a kind that its configuration describes fully: lab results, investigations, procedures, findings. */
export function buildConfiguredTable(
  config: TableConfig,
  sectionKey: string,
  payload: SectionPayload,
): JSONContent {
  const { headers, rows } = readTablePayload(payload, config.columns[0]?.key)
  const { columns, fieldKeys } = customColumnsOf(config, config.supportsAddColumn ? headers : [])
  const keys = config.columns.map(({ key }) => key)
  const idAttrs = idAttrsOf(config)
  const hiddenColumns = config.columns
    .filter(({ key, hiddenWhenEmpty }) => hiddenWhenEmpty && !hasValues(rows, key))
    .map(({ key }) => key)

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
