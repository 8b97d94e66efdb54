export { SuggestionHeader } from './suggestion-header'
export {
  useCellSuggestions,
  useRowAdditionSuggestions,
  useRowRemovalSuggestion,
  useRowRemovalSuggestions,
  type CellSuggestionHandlers,
} from './table-hooks'
export {
  BulkSuggestionBar,
  RowAdditionSuggestionStrip,
  RowRemovalStrip,
  SuggestedValuesStrip,
} from './table-strips'
