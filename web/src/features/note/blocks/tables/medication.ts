/*
 * Describes the medication table and derives the type of its displayable column keys from that
 * description. Dosage, frequency and duration take their suggestions and normalising from the
 * dosing engines, while timing, route and quantity use the fixed lists here. Dosage differs from
 * the other two in that its engine is chosen again on each call, from the row's dosage form.
 */
import { searchMedicines } from '../../catalogue'
import {
  dosageEngineFor,
  dosageOptionSource,
  durationEngine,
  frequencyEngine,
  GENERAL_DOSAGE_DEFAULTS,
  rowDosageForm,
  type OptionEngine,
} from '../../dosing'
import type { TableConfig } from './table-config'

/**
 * This list and the routes are plain options: their columns declare no function to suggest or
 * normalise, unlike frequency and duration.
 */
const timings = [
  'Before meal',
  'After meal',
  'With meal',
  'Empty stomach',
  'Before breakfast',
  'After breakfast',
  'Before lunch',
  'After lunch',
  'Before dinner',
  'After dinner',
  'At bedtime',
  'Morning',
  'Evening',
]

const routes = [
  'Oral',
  'Topical',
  'IV',
  'IM',
  'Subcutaneous',
  'Inhalation',
  'Sublingual',
  'Rectal',
  'Nasal',
  'Ophthalmic',
  'Otic',
  'Transdermal',
]

/**
 * Kept as text so that bare counts and amounts with a container, such as "1 strip", can share one
 * list.
 */
const quantities = [
  '1',
  '2',
  '3',
  '4',
  '5',
  '6',
  '7',
  '8',
  '9',
  '10',
  '15',
  '20',
  '30',
  '1 strip',
  '2 strips',
  '1 bottle',
  '1 tube',
  '1 packet',
  '1 box',
]

/**
 * Adapts an engine that is the same for every row to the column's fields. The functions are handed
 * over detached from the engine, so they must work without relying on "this".
 */
const optionsOf = (engine: OptionEngine) => ({
  options: engine.defaultOptions,
  optionsFn: engine.suggest,
  normalizeValue: engine.normalize,
})

/**
 * The const assertion keeps each key and each alwaysHidden: true as a literal type, which
 * MedicationColumnKey needs in order to leave out suggestions and raw_name. Annotating this with
 * TableConfig instead would widen them and lose that. The satisfies clause still checks the shape.
 * The two hidden columns also set forceHidden, which keeps them out of orderedVisibleColumns
 * whatever the stored state says. The pills and the medicine's onSelect both name medication_id,
 * so they must change together.
 */
const config = {
  tableName: 'medicationTable',
  rowName: 'medicationRow',
  cssClass: 'medication-table',
  rowCssClass: 'medication-row',
  bodyClassName: 'medication-table-body',
  supportsAddColumn: true,
  supportsHideColumn: true,
  supportsSuggestedValues: true,
  memorySuggestions: true,
  aiSuggestions: {
    cardFields: { titleKey: 'drug_name', summaryKeys: ['strength', 'dosage', 'frequency', 'duration'] },
    rowNoun: 'medicines',
  },
  columns: [
    {
      key: 'drug_name',
      label: 'Medicine',
      kind: 'autocomplete',
      required: true,
      excludeFromSuggestedValues: true,
      searchFn: searchMedicines,
      onSelect: { idAttr: 'medication_id' },
      heardInSessionAttr: 'raw_name',
      showGenericName: true,
      defaultWidthPx: 200,
    },
    {
      key: 'suggestions',
      label: 'Suggestions',
      kind: 'pills',
      alwaysHidden: true,
      forceHidden: true,
      pills: {
        sourceAttr: 'suggestions',
        optionIdKey: 'medication_id',
        optionLabelKey: 'display_name',
        optionSubtitleKey: 'generic_name',
        targetColumnKey: 'drug_name',
        selectedIdAttr: 'medication_id',
        originalValueAttr: 'original_drug_name',
        matchTypeAttr: 'match_type',
      },
      defaultWidthPx: 240,
    },
    {
      key: 'raw_name',
      label: 'Raw Name',
      kind: 'text',
      alwaysHidden: true,
      forceHidden: true,
      defaultWidthPx: 140,
    },
    { key: 'strength', label: 'Strength', kind: 'text', defaultWidthPx: 120 },
    {
      key: 'dosage',
      label: 'Dosage',
      kind: 'dropdown',
      required: true,
      options: GENERAL_DOSAGE_DEFAULTS,
      // The key identifies the row's form, so two rows in one table can get different suggestions.
      optionsFn: (typed, key) => dosageEngineFor(rowDosageForm(key)).suggest(typed),
      // Selects the engine the same way as the suggestions do, so that a typed dosage is
      // normalised by the rules of the same form.
      normalizeValue: (text, key) => dosageEngineFor(rowDosageForm(key)).normalize(text),
      optionsKeyAttrs: ['medication_id', 'drug_name', 'original_drug_name'],
      optionsSource: dosageOptionSource,
      defaultWidthPx: 120,
    },
    {
      key: 'frequency',
      label: 'Frequency',
      kind: 'dropdown',
      required: true,
      ...optionsOf(frequencyEngine),
      defaultWidthPx: 120,
    },
    { key: 'timing', label: 'Timing', kind: 'dropdown', options: timings, defaultWidthPx: 120 },
    {
      key: 'duration',
      label: 'Duration',
      kind: 'dropdown',
      required: true,
      ...optionsOf(durationEngine),
      defaultWidthPx: 120,
    },
    { key: 'route', label: 'Route', kind: 'dropdown', options: routes, defaultWidthPx: 120 },
    {
      key: 'quantity',
      label: 'Quantity',
      kind: 'dropdown',
      dependsOn: ['dosage', 'frequency', 'duration'],
      options: quantities,
      defaultWidthPx: 120,
    },
    { key: 'notes', label: 'Instructions', kind: 'text', required: true, defaultWidthPx: 180 },
  ],
} as const satisfies TableConfig

/**
 * Other code sees the general type, while the literal one stays local for deriving the key type.
 */
export const medicationTableConfig: TableConfig = config

/** The columns that a prescription can show. */
export type MedicationColumnKey = Exclude<(typeof config)['columns'][number], { alwaysHidden: true }>['key']
