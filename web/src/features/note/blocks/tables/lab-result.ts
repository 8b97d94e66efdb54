/*
 * Describes the lab result table, whose later columns declare which earlier ones they depend on.
 */
import { searchLabResults } from '../../catalogue'
import type { TableConfig } from './table-config'

/**
 * The test's onSelect and the unit column must name the same attribute, availableUnits, since one
 * names it for the units and the other for its options. A unit matters twice: the reference range
 * depends on it, and the status depends on value, unit and range.
 */
export const labResultTableConfig: TableConfig = {
  tableName: 'labResultTable',
  rowName: 'labResultRow',
  cssClass: 'lab-result-table',
  rowCssClass: 'lab-result-row',
  bodyClassName: 'lab-result-table-body',
  supportsAddColumn: true,
  supportsConflict: true,
  alwaysShowDelete: true,
  columns: [
    {
      key: 'test_name',
      label: 'Test Name',
      kind: 'autocomplete',
      searchFn: searchLabResults,
      onSelect: {
        idAttr: 'vitalId',
        nalvoIdAttr: 'nalvoId',
        unitsAttr: 'availableUnits',
        autoFillUnitColumnKey: 'unit',
      },
    },
    { key: 'value', label: 'Value', kind: 'value' },
    { key: 'unit', label: 'Unit', kind: 'dropdown', optionsFromAttr: 'availableUnits' },
    { key: 'reference_range', label: 'Reference Range', kind: 'text', dependsOn: ['unit'] },
    {
      key: 'out_of_range',
      label: 'Status',
      kind: 'dropdown',
      options: ['High', 'Normal', 'Low'],
      dependsOn: ['value', 'unit', 'reference_range'],
    },
  ],
}
