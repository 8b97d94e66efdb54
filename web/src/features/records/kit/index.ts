/**
 * What the records screens are built from. `binding/` ties them to the client and to one patient's store, `model/`
 * holds view models and formats, `smart/` reads reports and trends, `controls/` and `pieces/` are small components,
 * and `panels/` and `viewer/` large ones that are loaded on first use.
 */
export {
  currentRecordsClient,
  getRecordsClient,
  onRecordsChanged,
  type RecordsKitConfig,
} from './binding/kit-client'
export { SdkProvider, type SdkProviderProps } from './binding/provider'
export * from './binding/sdk-context'
export {
  POPOVER_FILTER_DEFAULTS,
  RECORD_FILTER_DEFAULTS,
  type LoadStatus,
  type PopoverFilters,
} from './binding/store-slices'
export { clearVitalTrends, readVitalTrend, writeVitalTrend } from './binding/trend-cache'
export { useCases } from './binding/use-cases'
export * from './binding/view-store'

export * from './model/dates'
export * from './model/files'
export * from './model/tables'
export * from './model/view-models'

export { isInsecureLink } from '../client'
export * from './smart/actions'
export * from './smart/readings'
export { parseSmartReport } from './smart/smart-report'
export { isOutOfRange } from './smart/status'
export type * from './smart/types'
export * from './smart/use-copy-to-note'
export { retryFailedLoads, useRetry } from './smart/use-load'
export * from './smart/use-record-detail'
export * from './smart/use-vitals'

export * from './controls/case-picker'
export * from './controls/date-field'
export { FieldButton, FloatingList, OptionList, useFloatingList } from './controls/floating-list'
export * from './controls/icon-button'
export * from './controls/overflow-menu'
export * from './controls/search-input'
export * from './controls/selects'
export * from './controls/skeleton'
export { Tooltip, TruncatedText } from './controls/tooltip'
export * from './controls/typography'

export * from './pieces/art'
export * from './pieces/back-button'
export * from './pieces/badges'
export * from './pieces/list-items'
export * from './pieces/states'
export { ReadingValue, SelectionFooter, TickLabel, toggled } from './pieces/vital-selection'

export * from './on-demand'
export type { RecordUploadRequest } from './panels/upload-modal'
export { cleanRecordHtml } from './viewer/record-files'
export * from './viewer/record-preview'
