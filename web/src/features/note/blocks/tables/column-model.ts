/*
 * Works out which columns a table shows and in what order, from its config and the attributes
 * stored with it. Stored attributes are first normalised into a ColumnState, then merged with the
 * built-in columns. Cell text is read according to each column's origin.
 */
import { isRecord } from '@common/is-record.ts'
import { cellText, isScalar, listOrEmpty, recordOrEmpty } from '../values'
import type { CustomColumn, TableColumn, TableConfig } from './table-config'

export type NodeAttrs = Readonly<Record<string, unknown>>

export interface ColumnState {
  customColumns: CustomColumn[]
  hiddenColumns: string[]
  columnOrder: string[]
}

export type OrderedColumn =
  | { origin: 'builtin'; key: string; column: TableColumn }
  | { origin: 'custom'; key: string; column: CustomColumn }

export function newCustomColumnKey(): string {
  // The random suffix separates keys made within the same millisecond.
  return `custom_${Date.now()}_${Math.random().toString(36).slice(2, 6)}`
}

export function normaliseCustomColumns(value: unknown): CustomColumn[] {
  return listOrEmpty(value).flatMap((entry) => {
    // A bare scalar serves as both key and label. Entries that are neither scalars nor records are
    // dropped.
    if (isScalar(entry)) return { key: String(entry), label: String(entry) }
    return isRecord(entry) ? { ...entry, key: cellText(entry.key), label: cellText(entry.label) } : []
  })
}

/** A table's column state. An older table lists every visible column in `columns`, built-in ones included. */
export function interpretStoredColumns(config: TableConfig, attrs: NodeAttrs = {}): ColumnState {
  if (!config.supportsAddColumn) return { customColumns: [], hiddenColumns: [], columnOrder: [] }
  const stored = normaliseCustomColumns(attrs.columns)
  const builtInKeys = config.columns.map(({ key }) => key)
  const customColumns = stored.filter(({ key }) => !builtInKeys.includes(key))
  // Equal lengths mean that no stored entry names a built-in column, so the list holds custom
  // columns only and the other two attributes apply.
  if (customColumns.length === stored.length) {
    return {
      customColumns,
      hiddenColumns: listOrEmpty(attrs.hiddenColumns).map(cellText),
      columnOrder: listOrEmpty(attrs.columnOrder).map(cellText),
    }
  }
  // With built-in a, b and c, a stored list of c, x, a gives x as custom, b as hidden and c, x, a
  // as the order.
  const columnOrder = stored.map(({ key }) => key)
  return {
    customColumns,
    hiddenColumns: builtInKeys.filter((key) => !columnOrder.includes(key)),
    columnOrder,
  }
}

export function orderedVisibleColumns(config: TableConfig, state: ColumnState): OrderedColumn[] {
  const natural = [
    ...config.columns
      .filter(({ key, forceHidden }) => !forceHidden && !state.hiddenColumns.includes(key))
      .map((column): OrderedColumn => ({ origin: 'builtin', key: column.key, column })),
    ...state.customColumns.map((column): OrderedColumn => ({ origin: 'custom', key: column.key, column })),
  ]
  // Keys in the order that match no visible column are skipped.
  const ordered = state.columnOrder.flatMap((key) => natural.find((entry) => entry.key === key) ?? [])
  // Both lists hold the same objects, so the set removes repeats. With columns a, b, c and an
  // order of just c, the result is c, a, b: unlisted columns follow in their natural order.
  return [...new Set([...ordered, ...natural])]
}

/** The columns that a table with these attributes shows, in order. */
export function visibleColumnsOf(config: TableConfig, attrs?: NodeAttrs): OrderedColumn[] {
  return orderedVisibleColumns(config, interpretStoredColumns(config, attrs))
}

/**
 * Custom cells sit under customFields, so their keys can't collide with the row's own attributes.
 */
export function cellTextOf(row: NodeAttrs, { origin, key }: Pick<OrderedColumn, 'origin' | 'key'>): string {
  return cellText(origin === 'builtin' ? row[key] : recordOrEmpty(row.customFields)[key])
}
