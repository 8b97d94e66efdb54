/*
 * Converts vitals to an editor table and back, and can also write the table as Markdown. The
 * columns are fixed by the table's configuration, so payload headers are ignored when building.
 * Both directions use the same row keys.
 */
import type { JSONContent } from '@tiptap/core'
import { vitalTableConfig } from '../../blocks'
import { childrenOf } from '../nodes'
import { readTablePayload } from '../payload'
import type { SectionPayload, TableHeader, TablePayload } from '../section'
import { cellValue, filledValues, pipeTable, rowsOf, tableNode } from '../tables'

export const VITAL_COLUMNS: readonly TableHeader[] = vitalTableConfig.columns.map(({ key, label }) => ({
  key,
  label,
  type: key === 'notes' ? 'markdown' : 'text',
}))

/**
 * vital_id has no column, but must be carried both ways or the row would lose its id.
 */
const rowKeys = [...VITAL_COLUMNS.map(({ key }) => key), 'vital_id']

export function buildVitalTable(sectionKey: string, payload: SectionPayload): JSONContent {
  const rows = readTablePayload(payload, 'vital_name').rows.map((row) =>
    Object.fromEntries(rowKeys.map((key) => [key, cellValue(row[key])])),
  )
  return tableNode(vitalTableConfig, { sectionKey }, rows)
}

export function vitalTableMarkdown(table: JSONContent): string {
  // These titles are written out by hand, so their number and order must follow VITAL_COLUMNS.
  return pipeTable([
    ['Vital', 'Value', 'Unit', 'Normal Range', 'Notes'],
    ...childrenOf(table, 'vitalRow').map(({ attrs }) =>
      VITAL_COLUMNS.map(({ key }): unknown => attrs?.[key]),
    ),
  ])
}

export function readVitalTable(table: JSONContent): TablePayload {
  // The header list is copied, so a caller that adds to it leaves VITAL_COLUMNS unchanged.
  return {
    headers: [...VITAL_COLUMNS],
    rows: rowsOf(vitalTableConfig, table).map((row) => filledValues(row, rowKeys)),
  }
}
