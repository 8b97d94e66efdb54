/** The part of a cell before its text, rounded up. */
const CELL_PADDING_PX = 12

/**
 * The column whose start is scrolled away, with the width of its hidden and its visible part. `available` is the room for all
 * columns, `pinnedWidth` that of the first one if it stays in place.
 */
export function findCutColumn(scroller: HTMLElement, available: number, pinnedWidth: number) {
  const edge = scroller.getBoundingClientRect().left + pinnedWidth
  return (
    Array.from(scroller.querySelectorAll<HTMLElement>('[data-col-header-cell]'))
      .slice(pinnedWidth ? 1 : 0)
      .map((cell) => ({ key: cell.dataset.colKey, box: cell.getBoundingClientRect() }))
      // A column that is wider than the room for it can only be read in parts
      .filter(({ box }) => box.width <= available - pinnedWidth)
      .map(({ key, box }) => ({ key, hidden: edge - box.left, visible: box.right - edge }))
      .find(({ hidden, visible }) => hidden > CELL_PADDING_PX && visible > 0)
  )
}
