/*
 * Shows add and remove buttons around the table under the pointer. Mouse events on the container
 * measure the table and cell into the `hovered` state, and the buttons are positioned from that
 * state. Pressing one runs a single editor command chain through `actIn`, which measures the table
 * again a frame later. The boxes are snapshots in the container's coordinates, and the container
 * must be mounted before the effect runs.
 */
import type { Editor } from '@tiptap/core'
import { TableMap } from '@tiptap/pm/tables'
import { Plus, X } from 'lucide-react'
import { useEffect, useState, type CSSProperties, type ReactNode, type RefObject } from 'react'
import { pressHandlers } from '@/core/input'
import { cn } from '@/core/ui'

/**
 * Time for the pointer to cross the gap between the table and a button. Reaching either one
 * cancels the hiding.
 */
const HIDE_AFTER_MS = 150
/**
 * In pixels, like the two sizes below. For a table box with left 20 and width 300, the "Add
 * column" strip starts at 324 and is 18 wide.
 */
const GAP = 4
const STRIP = 18
const BUTTON = 16

interface Box {
  top: number
  left: number
  width: number
  height: number
}

interface Hovered {
  table: HTMLTableElement
  box: Box
  /**
   * Missing when the pointer is on the table but in no cell, and after a command. Only the two add
   * strips show then.
   */
  cell?: { element: HTMLTableCellElement; box: Box; isInFirstRow: boolean }
}

/** Relative to the container. */
function boxOf(element: Element, container: Element): Box {
  // Both rectangles are relative to the viewport, so their difference is the offset within the
  // container: 260 in a container at 100 gives 160.
  const { top, left, width, height } = element.getBoundingClientRect()
  const origin = container.getBoundingClientRect()
  return { top: top - origin.top, left: left - origin.left, width, height }
}

function measure(container: Element, table: HTMLTableElement, cell?: HTMLTableCellElement | null): Hovered {
  return {
    table,
    // The wrapper, since a wide table scrolls inside it
    box: boxOf(table.closest('.tableWrapper') ?? table, container),
    ...(cell && {
      cell: {
        element: cell,
        box: boxOf(cell, container),
        isInFirstRow: cell.parentElement === table.rows[0],
      },
    }),
  }
}

/** Buttons that add and remove the rows and columns of the ordinary table under the pointer. */
export function TableHoverControls({
  editor,
  containerRef,
}: {
  editor: Editor
  containerRef: RefObject<HTMLElement | null>
}) {
  const [hovered, setHovered] = useState<Hovered>()

  // Both mouse events bubble, so one pair of listeners serves all the tables in the container.
  // Going from one cell to the next fires `mouseout`, which starts the timer, and then
  // `mouseover`, which clears it.
  useEffect(() => {
    const container = containerRef.current!
    let timer: ReturnType<typeof setTimeout> | undefined
    const onOver = ({ target }: Event) => {
      if (!(target instanceof Element)) return
      // Below a suggested table, "Add row" would cover "Accept"
      const table = target.closest('.ask-ai-card') ? null : target.closest('table')
      // A button only keeps the current state alive, while a table also replaces it.
      if (table || target.closest('[data-table-control]')) clearTimeout(timer)
      if (table) setHovered(measure(container, table, target.closest<HTMLTableCellElement>('th, td')))
    }
    const onOut = () => {
      clearTimeout(timer)
      timer = setTimeout(() => setHovered(undefined), HIDE_AFTER_MS)
    }
    // They would cover the rows that Tab adds
    const onKeyDown = () => setHovered(undefined)
    container.addEventListener('mouseover', onOver)
    container.addEventListener('mouseout', onOut)
    container.addEventListener('keydown', onKeyDown)
    return () => {
      clearTimeout(timer)
      container.removeEventListener('mouseover', onOver)
      container.removeEventListener('mouseout', onOut)
      container.removeEventListener('keydown', onKeyDown)
    }
  }, [containerRef])

  if (!hovered) return null
  const { table, box, cell } = hovered

  const actIn = (
    target: Element | null | undefined,
    command: 'addColumnAfter' | 'addRowAfter' | 'deleteColumn' | 'deleteRow',
  ) => {
    // The cell was measured earlier and may have been redrawn or removed since. Its position could
    // then not be looked up.
    if (!target?.isConnected) return
    // The position is directly inside the cell, so `node(-1)` is the row and `node(-2)` the table.
    // One further is inside the cell's first block, where the selection goes, since the table
    // commands act on the selected cell.
    const position = editor.view.posAtDOM(target, 0)
    const isLastColumn =
      TableMap.get(editor.state.doc.resolve(position).node(-2)).width <=
      (target as HTMLTableCellElement).colSpan
    const chain = editor
      .chain()
      .focus()
      .setTextSelection(position + 1)
    // `deleteColumn` does nothing when it would remove all the columns, so a cell as wide as the
    // table deletes the table instead. With a width of 3 and a `colSpan` of 1, only the column
    // goes.
    chain[command === 'deleteColumn' && isLastColumn ? 'deleteTable' : command]()
    // The add buttons start from the last cell of a row, so the next cell is a new one and the
    // cursor lands in it.
    if (command === 'addColumnAfter' || command === 'addRowAfter') chain.goToNextCell()
    chain.run()
    // Waits a frame, so that the new layout is measured. Without a cell, the remove button stays
    // away until the pointer moves over a cell again.
    requestAnimationFrame(() => {
      const container = containerRef.current
      setHovered(container && table.isConnected ? measure(container, table) : undefined)
    })
  }
  const strip = 'rounded-sm bg-sunken hover:bg-hover'
  const dot = 'rounded-full border bg-raised shadow-control hover:border-danger hover:text-danger'
  // Centres a dot on a point: x = 100 gives a left of 92 and a right edge at 108.
  const dotAt = (x: number, y: number) => ({
    left: x - BUTTON / 2,
    top: y - BUTTON / 2,
    width: BUTTON,
    height: BUTTON,
  })

  return (
    <>
      <Control
        data-repeats
        label="Add column"
        className={strip}
        style={{ ...box, left: box.left + box.width + GAP, width: STRIP }}
        act={() => actIn(table.rows[0]?.lastElementChild, 'addColumnAfter')}
      >
        <Plus />
      </Control>
      <Control
        data-repeats
        label="Add row"
        className={strip}
        style={{ ...box, top: box.top + box.height + GAP, height: STRIP }}
        act={() =>
          actIn([...table.rows].findLast((row) => row.cells.length)?.lastElementChild, 'addRowAfter')
        }
      >
        <Plus />
      </Control>
      {cell?.isInFirstRow && (
        <Control
          label="Delete column"
          className={dot}
          style={dotAt(cell.box.left + cell.box.width, cell.box.top)}
          act={() => actIn(cell.element, 'deleteColumn')}
        >
          <X />
        </Control>
      )}
      {cell && !cell.isInFirstRow && (
        <Control
          label="Remove row"
          className={dot}
          // Outside the table, or a click just before the row's first letter would remove the row
          style={dotAt(box.left - BUTTON / 2, cell.box.top + cell.box.height / 2)}
          act={() => actIn(cell.element, 'deleteRow')}
        >
          <X />
        </Control>
      )}
    </>
  )
}

interface ControlProps {
  label: string
  className: string
  style: CSSProperties
  act: () => void
  children: ReactNode
}

/**
 * `data-table-control` is what `onOver` looks for to keep the buttons open. The remaining props,
 * including `data-repeats`, go straight to the button; JSX accepts hyphenated attributes that the
 * props type doesn't declare.
 */
function Control({ label, className, act, ...props }: ControlProps) {
  return (
    <button
      type="button"
      data-table-control
      aria-label={label}
      title={label}
      tabIndex={-1}
      className={cn('absolute z-10 grid place-items-center text-ink-soft [&_svg]:size-3', className)}
      {...pressHandlers(act)}
      {...props}
    />
  )
}
