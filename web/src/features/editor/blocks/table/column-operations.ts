// Each operation returns a patch of the table's attributes. It always holds the whole interpreted column state, so
// that a table stored in the older form keeps its hidden columns and its order.

import type { Node } from '@tiptap/pm/model'
import {
  cellText,
  interpretStoredColumns,
  newCustomColumnKey,
  type NodeAttrs,
  type TableColumn,
  type TableConfig,
} from '@/features/note/blocks'
import { getMeasuredWidths, NEW_COLUMN_WIDTH_PX, sanitizeColumnWidths } from './column-widths'

export function columnAttributes(config: TableConfig, attrs: NodeAttrs) {
  const { customColumns, hiddenColumns, columnOrder } = interpretStoredColumns(config, attrs)
  return { columns: customColumns, hiddenColumns, columnOrder }
}

/** Starts from the widths on screen, so that the other columns stay as they are. */
function seedColumnWidths(attrs: NodeAttrs, key: string) {
  const measured = getMeasuredWidths(cellText(attrs.sectionKey))
  const base = Object.keys(measured).length ? measured : sanitizeColumnWidths(attrs.columnWidths)
  return { ...base, [key]: NEW_COLUMN_WIDTH_PX }
}

export function addCustomColumn(config: TableConfig, attrs: NodeAttrs): NodeAttrs {
  const state = columnAttributes(config, attrs)
  const key = newCustomColumnKey()
  return {
    ...state,
    columns: [...state.columns, { key, label: '' }],
    columnWidths: seedColumnWidths(attrs, key),
  }
}

export function deleteCustomColumn(config: TableConfig, attrs: NodeAttrs, key: string): NodeAttrs {
  const state = columnAttributes(config, attrs)
  const { [key]: _deleted, ...columnWidths } = sanitizeColumnWidths(attrs.columnWidths)
  return {
    ...state,
    columns: state.columns.filter((column) => column.key !== key),
    columnOrder: state.columnOrder.filter((other) => other !== key),
    columnWidths,
  }
}

export function renameCustomColumn(
  config: TableConfig,
  attrs: NodeAttrs,
  key: string,
  label: string,
): NodeAttrs {
  const state = columnAttributes(config, attrs)
  return {
    ...state,
    columns: state.columns.map((column) => (column.key === key ? { ...column, label } : column)),
  }
}

export function hideColumn(config: TableConfig, attrs: NodeAttrs, key: string): NodeAttrs {
  const state = columnAttributes(config, attrs)
  const required = config.columns.some((column) => column.key === key && column.required)
  return required ? state : { ...state, hiddenColumns: [...new Set([...state.hiddenColumns, key])] }
}

export function showColumn(config: TableConfig, attrs: NodeAttrs, key: string): NodeAttrs {
  const { columns, hiddenColumns, columnOrder } = columnAttributes(config, attrs)
  return {
    columns,
    hiddenColumns: hiddenColumns.filter((other) => other !== key),
    columnOrder: columnOrder.length ? [...new Set([...columnOrder, key])] : columnOrder,
    columnWidths: seedColumnWidths(attrs, key),
  }
}

/** Otherwise the values of these rows would be published, but neither shown nor printed. */
export function showFilledColumns(config: TableConfig, attrs: NodeAttrs, rows: readonly Node[]): NodeAttrs {
  const state = columnAttributes(config, attrs)
  const isFilled = ({ key, alwaysHidden }: TableColumn) =>
    !alwaysHidden && rows.some((row) => cellText(row.attrs[key]).trim())
  const filled = config.columns.filter(isFilled).map(({ key }) => key)
  return { ...state, hiddenColumns: state.hiddenColumns.filter((key) => !filled.includes(key)) }
}
