export {
  acceptSuggestionCells,
  acceptSuggestions,
  addSuggestions,
  appearanceOf,
  dismissSuggestionCells,
  dismissSuggestions,
  withoutStrength,
} from './engine'
export { askAiSuggestions, preloadSuggestionCards } from './extension'
export { scrollToFirstSuggestion } from './focus'
export { guardsOverlap, withGuardFingerprint } from './guards'
export { dropSuggestions, keepSuggestions } from './keep-suggestions'
export { applyNoteEdits, validatePatchOps } from './note-edits'
export { invalidPatch, NoteToolError } from './note-tool-error'
export { getPendingSuggestions } from './plugin'
export { suggestionBox } from './suggestion-box'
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
export type * from './types'
