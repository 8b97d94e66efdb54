/*
 * Describes the table of ordered investigations, with a searchable name, two due columns and
 * remarks.
 */
import { searchLabInvestigations } from '../../catalogue'
import type { TableConfig } from './table-config'

/**
 * The titleKey and summaryKeys repeat column keys from the list below, so a renamed column must be
 * changed in both places. Having aiSuggestions at all is what includes this table in
 * configsWithAiSuggestions.
 */
export const labInvestigationTableConfig: TableConfig = {
  tableName: 'labInvestigationTable',
  rowName: 'labInvestigationRow',
  cssClass: 'lab-investigation-table',
  rowCssClass: 'lab-investigation-row',
  bodyClassName: 'lab-investigation-table-body',
  supportsAddColumn: true,
  supportsSuggestedValues: true,
  alwaysShowDelete: true,
  aiSuggestions: {
    cardFields: { titleKey: 'investigation', summaryKeys: ['test_on'] },
    rowNoun: 'investigations',
  },
  columns: [
    {
      key: 'investigation',
      label: 'Investigation',
      kind: 'autocomplete',
      searchFn: searchLabInvestigations,
      onSelect: { idAttr: 'investigationId', nalvoIdAttr: 'nalvoId' },
    },
    { key: 'test_on', label: 'Test On', kind: 'text', isDue: true },
    { key: 'repeat_on', label: 'Repeat On', kind: 'text', isDue: true, hiddenWhenEmpty: true },
    { key: 'remarks', label: 'Remarks', kind: 'text' },
  ],
}
