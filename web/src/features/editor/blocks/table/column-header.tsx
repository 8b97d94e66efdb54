/*
 * Renders the table's header row, where columns are renamed, deleted, resized and dragged into a
 * new order. `ColumnHeaderRow` builds the handlers for each column and writes their results to the
 * table node through `place`, while `ColumnHeaderCell` turns gestures into calls on those
 * handlers. The dragged and delete-hovered keys live in the UI store under `tableId`; the key
 * being resized is local state. While a drag or a resize runs, every header cell is locked against
 * renaming and deleting.
 */
import { useSortable } from '@dnd-kit/sortable'
import { CSS } from '@dnd-kit/utilities'
import { GripVertical, X } from 'lucide-react'
import { memo, useMemo, useState, type PointerEvent } from 'react'
import type { OrderedColumn } from '@/features/note/blocks'
import { AttributeTextarea } from '../../node-views/attribute-field'
import { mergeAttrs, typeIntoNode } from '../shared/view-node'
import { columnAttributes, renameCustomColumn } from './column-operations'
import { ColumnReorder } from './column-reorder'
import { deleteColumn, writeTableAttrs, type TablePlace } from './table-actions'
import type { TableLayout } from './table-layout'
import { setTableUiState, useTableUiState } from './table-ui-store'

interface ColumnHeaderRowProps {
  place: TablePlace
  tableId: string
  columns: readonly OrderedColumn[]
  editable: boolean
  layout: TableLayout
}

/**
 * A custom column can always be deleted while the table is editable. A built-in one needs a config
 * that supports hiding, must not be required, and must not be the last column: with a single key
 * left it gets no delete button.
 */
export const ColumnHeaderRow = memo(function ColumnHeaderRow(props: ColumnHeaderRowProps) {
  const { place, tableId, columns, editable, layout } = props
  const { config } = place
  // The same array as long as `columns` is the same, so a render caused by a hover or a resize
  // does not hand `ColumnReorder` a new list.
  const keys = useMemo(() => columns.map(({ key }) => key), [columns])
  const { dragActiveKey, deleteHoverKey } = useTableUiState(tableId)
  const [resizingKey, setResizingKey] = useState<string | null>(null)

  const handlersOf = ({ key, origin }: OrderedColumn): HeaderCellHandlers => ({
    // Builds the patch from the attributes of the node being written, not from those of the last
    // render, so a column change made in between is kept.
    onRename: (label) =>
      typeIntoNode(place, (tr, table) =>
        mergeAttrs(tr, table, renameCustomColumn(config, table.node.attrs, key, label)),
      ),
    onDeleteHover: (hovered) => setTableUiState(tableId, { deleteHoverKey: hovered ? key : null }),
    onDelete() {
      // The button disappears along with its column, so the pointer leave that normally clears the
      // tint may not come.
      setTableUiState(tableId, { deleteHoverKey: null })
      deleteColumn(place, { origin, key })
    },
    onResizeStart(event) {
      // Only the primary button resizes. The press is then kept from starting a text selection and
      // from reaching handlers further up.
      if (event.button !== 0) return
      event.preventDefault()
      event.stopPropagation()
      setResizingKey(key)
      // `layout` runs the resize and calls back when it is over. The lock is released in either
      // case, but without widths nothing is written to the document.
      layout.startResize(key, event.clientX, (columnWidths) => {
        setResizingKey(null)
        if (columnWidths) writeTableAttrs(place, () => ({ columnWidths }))
      })
    },
  })

  return (
    <ColumnReorder
      tableId={tableId}
      keys={keys}
      layout={layout}
      onReorder={(columnOrder) =>
        writeTableAttrs(place, (attrs) => ({ ...columnAttributes(config, attrs), columnOrder }))
      }
    >
      <div className="scribe-table-header">
        {columns.map((entry) => (
          <ColumnHeaderCell
            key={entry.key}
            entry={entry}
            editable={editable}
            canDelete={
              entry.origin === 'custom' ||
              (!!config.supportsHideColumn && keys.length > 1 && !entry.column.required)
            }
            locked={resizingKey !== null || dragActiveKey !== null}
            isResizeActive={resizingKey === entry.key}
            isDeleteHovered={deleteHoverKey === entry.key}
            handlers={handlersOf(entry)}
          />
        ))}
        <div className="scribe-table-actions">
          <div data-actions-gauge className="absolute inset-x-0 top-0" />
        </div>
      </div>
    </ColumnReorder>
  )
})

interface HeaderCellHandlers {
  onRename: (label: string) => void
  onDeleteHover: (hovered: boolean) => void
  onDelete: () => void
  onResizeStart: (event: PointerEvent) => void
}

interface ColumnHeaderCellProps {
  entry: OrderedColumn
  editable: boolean
  canDelete: boolean
  /** A resize or a drag is in progress. */
  locked: boolean
  isResizeActive: boolean
  isDeleteHovered: boolean
  /**
   * Made anew on each render of the row, so wrapping the cell in `memo` alone would save nothing.
   */
  handlers: HeaderCellHandlers
}

function ColumnHeaderCell({ entry, editable, locked, handlers, ...state }: ColumnHeaderCellProps) {
  // The id must equal the column's entry in `keys`, which is how the sortable context finds its
  // position. A read-only table disables sorting.
  const { setNodeRef, listeners, transform, transition, isDragging, isSorting } = useSortable({
    id: entry.key,
    disabled: !editable,
  })
  // Only the grip gets the drag listeners, so pressing the name, the delete button or the resize
  // handle starts no drag. The delete tint wins over the drag tint. A pointer leave is reported
  // even while locked, whereas an enter is not, so a tint cannot get stuck when a lock begins
  // during a hover.
  return (
    <div
      ref={setNodeRef}
      data-col-header-cell=""
      data-col-key={entry.key}
      data-tint={state.isDeleteHovered ? 'delete' : isDragging ? 'drag' : undefined}
      className="scribe-table-header-cell"
      style={isSorting ? { transform: CSS.Translate.toString(transform), transition } : undefined}
    >
      {editable && (
        <span data-col-reorder-handle="" title="Drag to reorder" {...listeners}>
          <GripVertical className="size-3" />
        </span>
      )}
      {entry.origin === 'builtin' ? (
        <span className="min-w-0 flex-1 truncate uppercase">{entry.column.label}</span>
      ) : (
        <AttributeTextarea
          aria-label="Column name"
          placeholder={editable ? 'Column name' : undefined}
          className="min-w-0 flex-1 text-xs outline-none"
          disabled={!editable || locked}
          value={entry.column.label}
          onValueChange={handlers.onRename}
        />
      )}
      {editable && state.canDelete && (
        <button
          type="button"
          title="Delete column"
          className="block-remove"
          disabled={locked}
          onPointerEnter={() => !locked && handlers.onDeleteHover(true)}
          onPointerLeave={() => handlers.onDeleteHover(false)}
          onClick={handlers.onDelete}
        >
          <X />
        </button>
      )}
      {editable && (
        <span
          data-col-resize-handle=""
          data-active={state.isResizeActive || undefined}
          onPointerDown={handlers.onResizeStart}
        />
      )}
    </div>
  )
}
