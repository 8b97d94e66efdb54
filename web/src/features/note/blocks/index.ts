export {
  clinicalSyntax,
  escapeSign,
  numberEscaper,
  remarkClinicalSyntax,
  WORD_CHAR_PATTERN,
} from './clinical-markdown'
export {
  followUpOptionsFor,
  followUpRemark,
  isoForChangedInterval,
  isoFromInterval,
  type FollowUpOption,
} from './follow-up/date-options'
export {
  addDays,
  formatShortDate,
  formatTime12h,
  hasTimePart,
  parseIsoDate,
  toIsoDate,
  withTimeOf,
} from './follow-up/dates'
export {
  combineDateAndTime,
  isoFromGeneratedDate,
  isoFromTypedDate,
  parseTypedDate,
} from './follow-up/typed-dates'
export {
  categoryOf,
  diagnosisSubLabels,
  isCodifiedCategory,
  lineItemCategoryKeys,
  type LineItemCategory,
} from './line-items/categories'
export {
  medicalHistoryCategoryOf,
  medicalHistoryScope,
  scopeOf,
  scopeOfCategories,
  scopeOfTitle,
} from './line-items/scopes'
export {
  detailLabel,
  detailOf,
  findSubLabel,
  isAnswer,
  mergeSubLabels,
  shownDetail,
  subLabelLabel,
  subLabelSlug,
  type SubLabel,
} from './line-items/sub-labels'
export { examinationFindingsTableConfig } from './tables/examination-findings'
export { labInvestigationTableConfig } from './tables/lab-investigation'
export { labResultTableConfig } from './tables/lab-result'
export { medicationTableConfig, type MedicationColumnKey } from './tables/medication'
export { plainTableConfig } from './tables/plain'
export { procedureTableConfig } from './tables/procedure'
export { REFERRAL_BUILTIN_KEYS, referralTableConfig } from './tables/referral'
export type {
  CustomColumn,
  PickerContext,
  PickerOption,
  PickerResult,
  PickerSpec,
  PillsSpec,
  TableColumn,
  TableConfig,
} from './tables/table-config'
export { isSetApart, surroundWithBlanks } from './set-apart'
export { titleCaseKey } from './title-case-key'
export { isHiddenCodeKey, pickHiddenCodeFields, readHiddenFields } from './hidden-code-fields'
export { emptyLineItemCoding, normaliseLineItemCoding, type LineItemCoding } from './line-items/coding'
export {
  cellTextOf,
  interpretStoredColumns,
  newCustomColumnKey,
  normaliseCustomColumns,
  orderedVisibleColumns,
  visibleColumnsOf,
  type ColumnState,
  type NodeAttrs,
  type OrderedColumn,
} from './tables/column-model'
export {
  configByRowName,
  configByTableName,
  configsWithAiSuggestions,
  tableConfigRegistry,
} from './tables/registry'
export {
  comparableMedicine,
  dedupeMedications,
  hasNoText,
  isRowEmpty,
  isSameText,
  resolveConflict,
  rowNounOf,
  withoutListedMedications,
  staleHiddenCells,
  typedUnitPatch,
  withoutMeasuredDay,
  withoutOtherStrength,
  suggestedValuesOf,
} from './tables/rows'
export {
  MEASURED_ON,
  splitTypedUnit,
  unitOfReading,
  vitalCatalogue,
  vitalTableConfig,
  type CatalogueVital,
} from './tables/vitals'
export { userEdit } from './user-edit'
export {
  cellText,
  EMPTY_LIST,
  EMPTY_RECORD,
  listOrEmpty,
  markExponents,
  recordOrEmpty,
  SIGNED_VALUE,
} from './values'
