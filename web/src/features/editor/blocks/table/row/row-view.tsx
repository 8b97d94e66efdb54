/*
 * Renders one row of a table as an editor node view: a cell per visible column, the row's buttons,
 * and strips for the suggestions that wait on it. A row is given only its own node, so the table's
 * attributes reach it through a subscription, and the shared UI state can override the column
 * order for as long as a drag lasts. Edits go the other way: the cells call `edits`, which is
 * built on the row's place in the document, and a refused duplicate comes back as local state,
 * shown in the cell of its column.
 */
import { NodeViewWrapper } from '@tiptap/react'
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { pointerRest } from '@/core/input'
import { cn } from '@/core/ui'
import {
  RowRemovalStrip,
  SuggestedValuesStrip,
  useCellSuggestions,
  useRowRemovalSuggestion,
} from '@/features/askai/suggestions'
import {
  cellText,
  cellTextOf,
  EMPTY_LIST,
  interpretStoredColumns,
  isRowEmpty,
  listOrEmpty,
  orderedVisibleColumns,
  recordOrEmpty,
  type NodeAttrs,
  type TableColumn,
} from '@/features/note/blocks'
import { getDrugDetails, requestDrugDetails, subscribeDrugDetails } from '@/features/note/catalogue'
import { UNIT_SEPARATOR } from '@/features/note/dosing'
import { hasNotCodifiedMarker } from '../../../editing/document-queries'
import { formBlockProps } from '../../shared/form-block'
import { deleteViewNode } from '../../shared/view-node'
import { TableCell, type BuiltInCellProps } from '../cells/table-cell'
import { useTableUiState } from '../table-ui-store'
import type { TableViewProps } from '../table-view'
import { RowActions } from './row-actions'
import { createRowEdits, type DuplicateError } from './row-edits'
import { catalogueIdsOf, pendingSuggestedValues, pillsOf } from './row-patches'
import { useRowTable } from './use-row-table'

/** The name takes a line of its own, which moves "Add row" and the rows below. */
const subscribeGenericName = (update: () => void) =>
  subscribeDrugDetails(() => void pointerRest().then(update))

/**
 * The name is '' until the requested details arrive, and stays '' for an empty id, which requests
 * nothing.
 */
function useGenericName(medicationId: string): string {
  useEffect(() => {
    if (medicationId) requestDrugDetails(medicationId)
  }, [medicationId])
  // The snapshot is a string, which React compares by value, so news about another medicine does
  // not render this row.
  return useSyncExternalStore(subscribeGenericName, () =>
    medicationId ? cellText(getDrugDetails(medicationId)?.generic_name) : '',
  )
}

/** With its day, unbroken: it may be older than the current value. */
const incomingReading = ({ value, unit, date }: NodeAttrs) =>
  [value, unit, date && `(${cellText(date).replaceAll(' ', '\u00A0')})`]
    .map(cellText)
    .filter(Boolean)
    .join(' ')

export function ClinicalRowView({ node, editor, getPos, config }: TableViewProps) {
  const row = node.attrs
  // A new `place` makes new `edits` below, and that aborts the requests of the old ones, so it is
  // renewed only when one of its parts changes.
  const place = useMemo(() => ({ editor, getPos, config }), [editor, getPos, config])
  const { tableAttrs, editable } = useRowTable(place)
  // The table view derives its id from the same attribute. The two must agree, or the row would
  // not follow the table's drags and hovers.
  const { dragOrder, dragActiveKey, deleteHoverKey } = useTableUiState(cellText(tableAttrs.sectionKey))
  const columns = useMemo(() => {
    const state = interpretStoredColumns(config, tableAttrs)
    // With the columns a, b, c and a drag order of b, a, c, the cells move at once, while the
    // document keeps the stored order.
    return orderedVisibleColumns(config, dragOrder ? { ...state, columnOrder: [...dragOrder] } : state)
  }, [config, tableAttrs, dragOrder])

  const [duplicate, setDuplicate] = useState<DuplicateError | null>(null)
  const edits = useMemo(() => createRowEdits(place, setDuplicate), [place])
  // `abortRequests` is returned as the cleanup, not called here: it runs when the row unmounts or
  // `edits` is replaced. React calls it without a receiver, so it must not use `this`.
  useEffect(() => edits.abortRequests, [edits])

  const showsGenericName = config.columns.some((column) => column.showGenericName)
  // A hook has to run on every render, so a table that shows no generic names passes an empty id
  // instead of skipping the call.
  const genericName = useGenericName(showsGenericName ? cellText(row.medication_id) : '')
  const removal = useRowRemovalSuggestion(editor, getPos)
  const keys = columns.map(({ key }) => key)
  // "Accept all" takes only what can be seen
  const pendingValues = Object.entries(pendingSuggestedValues(config, row)).filter(([key]) =>
    keys.includes(key),
  )
  const suggested = useCellSuggestions({
    editor,
    getPos,
    generationPending: Object.fromEntries(pendingValues),
    generationHandlers: edits.suggestedValues,
  })
  // A pending removal also holds back the strip of suggested values below.
  const removalPending = editable && removal.pending

  function builtInProps(column: TableColumn): BuiltInCellProps {
    const pills = pillsOf(config, column)
    // The chain yields the conflict itself, or whatever falsy operand came first, so it may only
    // be tested for truth before it is read as a record.
    const conflict: unknown =
      editable && config.supportsConflict && column.kind === 'value' && row.pendingConflict
    const attr = (name: string | undefined): unknown => (name ? row[name] : undefined)
    // Text without a catalogue id counts as uncoded, a cell with nothing but spaces does not.
    const uncoded =
      !!column.onSelect && !!cellText(row[column.key]).trim() && !catalogueIdsOf(column, row).length
    // Anything but an array gives the shared EMPTY_LIST, so a cell without options gets the same
    // reference on every render.
    const listAt = (name: string | undefined) =>
      Array.isArray(attr(name)) ? listOrEmpty(attr(name)) : EMPTY_LIST
    return {
      column,
      rowOptions: listAt(column.optionsFromAttr),
      optionsKey: (column.optionsKeyAttrs ?? []).map((name) => cellText(row[name])).join(UNIT_SEPARATOR),
      pills,
      pillOptions: listAt(pills?.sourceAttr),
      selectedPillId: cellText(attr(pills?.selectedIdAttr)),
      conflictValue: conflict ? incomingReading(recordOrEmpty(conflict)) : undefined,
      errorMessage: duplicate?.colKey === column.key ? duplicate.message : undefined,
      heardInSessionText: cellText(attr(column.heardInSessionAttr)),
      subtitle: column.showGenericName ? genericName : '',
      notCodified: uncoded && hasNotCodifiedMarker(editor),
    }
  }

  // An empty row of a read-only note is hidden but stays in the document. The strip of values
  // needs a pending value in a visible column.
  return (
    <NodeViewWrapper
      className={cn('scribe-table-row', config.rowCssClass, removalPending && 'ask-ai-removal-row')}
      hidden={!editable && isRowEmpty(config, row)}
      {...formBlockProps(editor)}
    >
      {columns.map((entry) => (
        <TableCell
          key={entry.key}
          columnKey={entry.key}
          label={entry.column.label}
          value={cellTextOf(row, entry)}
          disabled={!editable}
          tint={entry.key === deleteHoverKey ? 'delete' : entry.key === dragActiveKey ? 'drag' : undefined}
          edits={edits}
          {...(entry.origin === 'builtin' && builtInProps(entry.column))}
        />
      ))}
      <RowActions
        editable={editable}
        alwaysShowDelete={!!config.alwaysShowDelete}
        trend={config.supportsConflict ? listOrEmpty(row.trend) : EMPTY_LIST}
        onDelete={() => deleteViewNode(place)}
      />
      {removalPending && <RowRemovalStrip {...removal.handlers} />}
      {editable && !removalPending && keys.some((key) => Object.hasOwn(suggested.pending, key)) && (
        <SuggestedValuesStrip columns={columns} pending={suggested.pending} {...suggested.handlers} />
      )}
    </NodeViewWrapper>
  )
}
