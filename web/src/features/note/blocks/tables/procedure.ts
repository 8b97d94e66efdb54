/*
 * Describes the procedure table, with a searchable name, a choice of day and a free-text note.
 */
import { searchProcedureNames } from '../../catalogue'
import type { TableConfig } from './table-config'

/**
 * The row noun is set directly here because this config has no aiSuggestions, which is where the
 * medication and lab investigation tables give theirs.
 */
export const procedureTableConfig: TableConfig = {
  tableName: 'procedureTable',
  rowName: 'procedureRow',
  cssClass: 'procedure-table',
  rowCssClass: 'procedure-row',
  bodyClassName: 'procedure-table-body',
  rowNoun: 'procedures',
  supportsAddColumn: true,
  alwaysShowDelete: true,
  columns: [
    {
      key: 'procedure_name',
      label: 'Procedure',
      kind: 'autocomplete',
      searchFn: searchProcedureNames,
      onSelect: { idAttr: 'procedure_id' },
    },
    {
      key: 'timing',
      label: 'Timing',
      kind: 'dropdown',
      options: ['Today', 'Tomorrow', 'Day After Tomorrow'],
    },
    { key: 'note', label: 'Note', kind: 'text' },
  ],
}
