/*
 * Creates the handlers of a row's cells and turns each event into a patch that is merged into the
 * row's node. The handlers find the row through `place` at the time of the call, so they can
 * outlive many versions of it. They share two pieces of state: the running memory request and the
 * typing session, which lets each letter start from the row as it was before the first one.
 * Leaving a value cell ends the session, and `abortRequests` stops the request.
 */
import type { CellSuggestionHandlers } from '@/features/askai/suggestions'
import {
  isSameText,
  resolveConflict,
  staleHiddenCells,
  typedUnitPatch,
  type NodeAttrs,
  type PickerContext,
  type PickerOption,
  type TableColumn,
  cellText,
} from '@/features/note/blocks'
import type { SearchResult } from '@/features/note/catalogue'
import { changeNode, findViewNode, mergeAttrs, typeIntoNode } from '../../shared/view-node'
import type { TablePlace } from '../table-actions'
import { requestMemorySuggestions } from './memory-suggestions'
import {
  autocompleteTextPatch,
  catalogueIdsOf,
  customFieldsPatch,
  pickerOptionPatch,
  pillDeselectPatch,
  pillPatch,
  pillsOf,
  searchResultPatch,
  suggestedValuesPatch,
  textPatch,
} from './row-patches'
import { findRowTable } from './use-row-table'

export interface DuplicateError {
  colKey: string
  message: string
}

export type RowEdits = ReturnType<typeof createRowEdits>

/** The handlers of one row's cells. They are made once, so that memoised cells see no change. */
export function createRowEdits(place: TablePlace, setDuplicate: (error: DuplicateError | null) => void) {
  const { config } = place
  let memoryRequest: AbortController | undefined
  /** The cell that is being typed in, with the row before the first letter and after the last. */
  let typing: { column: TableColumn; before: NodeAttrs; after?: NodeAttrs | undefined } | undefined

  /** What is typed changes the row as it was before. So a letter that is typed and deleted again changes nothing. */
  const beforeTyping = (column: TableColumn) => (row: NodeAttrs) =>
    typing?.column === column && typing.after === row ? typing.before : row

  // Builds a writer on one of the two dispatchers. `patchOf` gets the base row, which can be older
  // than the current one, and an undefined patch writes nothing.
  const writer =
    (dispatch: typeof changeNode) =>
    (patchOf: (row: NodeAttrs) => NodeAttrs | undefined, baseOf = (row: NodeAttrs) => row) =>
      void dispatch(place, (tr, found) => {
        const row = baseOf(found.node.attrs)
        const patch = patchOf(row)
        if (!patch) return
        const table = findRowTable(place)
        // Later entries win. The base row comes first to bring back what earlier letters cleared,
        // then the stale hidden cells, and the patch has the last word.
        mergeAttrs(tr, found, {
          ...row,
          ...staleHiddenCells(config, table?.node.attrs, row, patch),
          ...patch,
        })
        // Otherwise the table would vanish while the doctor is emptying the row
        if (table?.node.attrs.suggestionsOnly) tr.setNodeAttribute(table.pos, 'suggestionsOnly', false)
      })
  const type = writer(typeIntoNode)
  const choose = writer(changeNode)

  // Say a cell reads "Iron" and its row holds an id. Typing "Iron+" clears the id through
  // `patchOf`. Deleting the "+" makes the text equal to that of `before`, so only the text is
  // patched and the id returns with the base row.
  function typeText(column: TableColumn, text: string, patchOf: typeof textPatch) {
    type((before) => {
      typing = { column, before }
      return isSameText(before[column.key], text)
        ? { [column.key]: text }
        : patchOf(config, column, before, text)
    }, beforeTyping(column))
    // `beforeTyping` compares by identity, so this must be the very attributes object that the
    // write produced. If anything else changes the row in between, the objects differ and the next
    // letter starts from the current row.
    if (typing) typing.after = findViewNode(place)?.node.attrs
  }

  const tableRows = () => findRowTable(place)?.node.children ?? []

  function askMemory(id: string) {
    if (!config.memorySuggestions) return
    // Only the latest choice matters, so an earlier request is aborted before the next one starts.
    memoryRequest?.abort()
    memoryRequest = new AbortController()
    void requestMemorySuggestions(place, id, memoryRequest.signal)
  }

  function onAutocompleteChange(column: TableColumn, text: string) {
    setDuplicate(null)
    typeText(column, text, autocompleteTextPatch)
  }

  // Without `keys`, the action covers every pending value of the row.
  const settle = (action: 'accept' | 'dismiss', keys?: string[]) =>
    choose((row) => suggestedValuesPatch(config, row, action, keys))
  const suggestedValues: CellSuggestionHandlers = {
    onAccept: (key) => settle('accept', [key]),
    onDismiss: (key) => settle('dismiss', [key]),
    onAcceptAll: () => settle('accept'),
    onDismissAll: () => settle('dismiss'),
    onAcceptKeys: (keys) => settle('accept', keys),
    onDismissKeys: (keys) => settle('dismiss', keys),
  }

  return {
    suggestedValues,
    onChange: (column: TableColumn, text: string) => typeText(column, text, textPatch),
    onValueBlur(column: TableColumn) {
      // A published note must not change when the caret only passes through a value
      if (typing?.column === column) type((row) => typedUnitPatch(config, column, row))
      // The next letter then takes the row as it is at that moment as its base.
      typing = undefined
    },
    onCustomFieldChange: (key: string, text: string) =>
      type((row) => customFieldsPatch(row, { [key]: text })),
    onAutocompleteChange,
    onAutocompleteSelect(column: TableColumn, result: SearchResult) {
      const own = findViewNode(place)?.node
      // The row's own node is skipped, so choosing the same result again in this row is no
      // duplicate.
      if (tableRows().some((row) => row !== own && catalogueIdsOf(column, row.attrs).includes(result.id))) {
        // The name stays as plain text without its catalogue id. The message must be set
        // afterwards, because `onAutocompleteChange` clears it.
        onAutocompleteChange(column, result.name)
        return setDuplicate({ colKey: column.key, message: `${result.name} is already added to this table` })
      }
      setDuplicate(null)
      // The base is the row before the search text was typed. So the patch still sees the unit and
      // other values that typing may have cleared.
      choose((row) => searchResultPatch(config, column, row, result), beforeTyping(column))
      if (column.onSelect) askMemory(result.id)
    },
    onPillSelect(column: TableColumn, option: NodeAttrs) {
      const pills = pillsOf(config, column)
      // The pills may belong to another column that targets this one, so the column's own `pills`
      // isn't enough.
      if (!pills) return
      setDuplicate(null)
      choose((row) => pillPatch(config, pills, row, option))
      askMemory(cellText(option[pills.optionIdKey]))
    },
    onPillDeselect: ({ pills }: TableColumn) => choose((row) => pills && pillDeselectPatch(pills, row)),
    onPickerSelect: (column: TableColumn, option: PickerOption) =>
      choose((row) => pickerOptionPatch(config, column, row, option)),
    // Reads the rows at the time of the call, so a picker gets the table's current state.
    getPickerContext: (): PickerContext => ({ rows: tableRows().map((row) => row.attrs) }),
    // Does nothing if no conflict is pending any more.
    onOverride: () => choose((row) => (row.pendingConflict ? resolveConflict(row, 'replace') : undefined)),
    onCancelConflict: () => choose((row) => resolveConflict(row, 'keep')),
    abortRequests: () => memoryRequest?.abort(),
  }
}
