/*
 * Describes a table with no built-in columns, so whatever it shows are custom columns.
 */
import type { TableConfig } from './table-config'

export const plainTableConfig: TableConfig = {
  tableName: 'plainTable',
  rowName: 'plainTableRow',
  cssClass: 'plain-table',
  rowCssClass: 'plain-table-row',
  bodyClassName: 'plain-table-body',
  supportsAddColumn: true,
  alwaysShowDelete: true,
  columns: [],
}
