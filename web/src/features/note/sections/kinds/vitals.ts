import type { JSONContent } from '@tiptap/core'
import { readTablePayload } from '../payload'
import type { SectionPayload, TableHeader } from '../section'
import { cellValue, tableNode } from '../tables'

export const VITAL_COLUMNS: readonly TableHeader[] = [
  { key: 'vital_name', label: 'Vital Sign', type: 'text' },
  { key: 'value', label: 'Value', type: 'text' },
  { key: 'unit', label: 'Unit', type: 'text' },
  { key: 'normal_range', label: 'Normal Range', type: 'text' },
  { key: 'notes', label: 'Notes', type: 'markdown' },
]

const rowKeys = [...VITAL_COLUMNS.map(({ key }) => key), 'vital_id']

export function buildVitalTable(sectionKey: string, payload: SectionPayload): JSONContent {
  const rows = readTablePayload(payload, 'vital_name').rows.map((row) =>
    Object.fromEntries(rowKeys.map((key) => [key, cellValue(row[key])])),
  )
  return tableNode({ tableName: 'vitalTable', rowName: 'vitalRow' }, { sectionKey }, rows)
}
