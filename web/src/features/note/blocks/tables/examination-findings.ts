/*
 * Describes the examination findings table, where a finding is looked up by search and its status
 * and detail are plain text.
 */
import { searchFindings } from '../../catalogue'
import type { TableConfig } from './table-config'

/**
 * Without supportsAddColumn, interpretStoredColumns would ignore stored columns, hidden columns
 * and order.
 */
export const examinationFindingsTableConfig: TableConfig = {
  tableName: 'examinationFindingsTable',
  rowName: 'examinationFindingsRow',
  cssClass: 'examination-findings-table',
  rowCssClass: 'examination-findings-row',
  bodyClassName: 'examination-findings-table-body',
  supportsAddColumn: true,
  alwaysShowDelete: true,
  columns: [
    {
      key: 'finding',
      label: 'Finding',
      kind: 'autocomplete',
      searchFn: searchFindings,
      onSelect: { idAttr: 'finding_id' },
    },
    { key: 'status', label: 'Status', kind: 'text' },
    { key: 'detail', label: 'Detail', kind: 'text' },
  ],
}
