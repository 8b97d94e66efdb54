/*
 * Makes the columns of a table draggable sideways and reports the new key order once, at the drop.
 * While a drag runs, the provisional order and the dragged key are in the table UI store under
 * `tableId`, and cloned cells of the column follow the pointer in an overlay on the document body.
 * Drop and cancel share one reset, which empties the snapshot and both store fields.
 */
import {
  closestCenter,
  DndContext,
  DragOverlay,
  PointerSensor,
  useSensor,
  useSensors,
  type DragEndEvent,
  type Modifier,
} from '@dnd-kit/core'
import { arrayMove, horizontalListSortingStrategy, SortableContext } from '@dnd-kit/sortable'
import { useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { cellsOfColumn, type TableLayout } from './table-layout'
import { setTableUiState } from './table-ui-store'

const horizontalOnly: Modifier[] = [({ transform }) => ({ ...transform, y: 0 })]
/**
 * A press becomes a drag only after 4 pixels of movement, so a plain click in a header cell is
 * still a click.
 */
const sensorOptions = { activationConstraint: { distance: 4 } }

/** A static copy of the column, to follow the pointer. */
function snapshotOf(header: HTMLElement | undefined, key: string): HTMLElement[] {
  const scroller = header?.closest('.scribe-table-scroller')
  if (!header || !scroller) return []
  return [header, ...cellsOfColumn(scroller, '[data-col-cell]', key)].map((cell) => {
    const clone = cell.cloneNode(true) as HTMLElement
    // Outside the table nothing stretches the clone to its row, so it gets its height here. The
    // copied inline transform is cleared because it would shift the cell inside the overlay.
    clone.style.height = `${cell.offsetHeight + 1}px`
    clone.style.transform = 'none'
    return clone
  })
}

interface ColumnReorderProps {
  tableId: string
  keys: string[]
  layout: TableLayout
  onReorder: (keys: string[]) => void
  children: ReactNode
}

/** Lets the header cells inside be dragged. The rows preview the order; the document changes only at the drop. */
export function ColumnReorder({ tableId, keys, layout, onReorder, children }: ColumnReorderProps) {
  const sensors = useSensors(useSensor(PointerSensor, sensorOptions))
  const [snapshot, setSnapshot] = useState<HTMLElement[]>([])

  function movedKeys({ active, over }: DragEndEvent): string[] | undefined {
    // With the keys a, b, c, dragging a onto c gives b, c, a. No target, an unknown key or the
    // column's own place gives undefined, meaning no change.
    const from = keys.indexOf(String(active.id))
    const to = over ? keys.indexOf(String(over.id)) : -1
    return from < 0 || to < 0 || from === to ? undefined : arrayMove(keys, from, to)
  }

  function stopDrag() {
    setSnapshot([])
    setTableUiState(tableId, { dragOrder: null, dragActiveKey: null })
  }

  return (
    <DndContext
      sensors={sensors}
      collisionDetection={closestCenter}
      modifiers={horizontalOnly}
      // Print finds the header row as the element right before the body
      accessibility={{ container: document.body, restoreFocus: false }}
      autoScroll={{ canScroll: (element) => element.matches('.scribe-table-scroller') }}
      onDragStart={({ active }) => {
        const key = String(active.id)
        setSnapshot(snapshotOf(layout.headerCell(key), key))
        setTableUiState(tableId, { dragOrder: keys, dragActiveKey: key })
      }}
      onDragOver={(event) => setTableUiState(tableId, { dragOrder: movedKeys(event) ?? keys })}
      onDragCancel={stopDrag}
      onDragEnd={(event) => {
        // The reset can come first because the new order is computed from the event and `keys`,
        // not from the store.
        stopDrag()
        const order = movedKeys(event)
        if (order) onReorder(order)
      }}
    >
      <SortableContext items={keys} strategy={horizontalListSortingStrategy}>
        {children}
      </SortableContext>
      {snapshot.length > 0 &&
        createPortal(
          <DragOverlay dropAnimation={null} className="cursor-grabbing">
            <div
              inert
              className="scribe-table-drag-overlay"
              ref={(box) => box?.replaceChildren(...snapshot)}
            />
          </DragOverlay>,
          document.body,
        )}
    </DndContext>
  )
}
