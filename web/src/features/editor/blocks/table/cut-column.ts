/** The part of a cell before its text, rounded up. */
const CELL_PADDING_PX = 12

/** The column whose start is scrolled away, with the width of its hidden and its visible part. */
function findCutColumn(scroller: HTMLElement) {
  const pinnedWidth =
    Number.parseFloat(scroller.parentElement?.style.getPropertyValue('--pinned-width') ?? '') || 0
  const actionsWidth = scroller.querySelector('[data-actions-gauge]')?.clientWidth ?? 0
  const room = scroller.clientWidth - pinnedWidth - actionsWidth
  const edge = scroller.getBoundingClientRect().left + pinnedWidth
  return (
    Array.from(scroller.querySelectorAll<HTMLElement>('[data-col-header-cell]'))
      .slice(pinnedWidth ? 1 : 0)
      .map((cell) => ({ key: cell.dataset.colKey, box: cell.getBoundingClientRect() }))
      // A column that is wider than the room for it can only be read in parts
      .filter(({ box }) => box.width <= room)
      .map(({ key, box }) => ({ key, hidden: edge - box.left, visible: box.right - edge }))
      .find(({ hidden, visible }) => hidden > CELL_PADDING_PX && visible > 0)
  )
}

/** Dims what is left of a column whose start is scrolled away: a dose of "112.5 mcg" would read "2.5 mcg". */
export function dimCutColumn(scroller: HTMLElement): void {
  const width = findCutColumn(scroller)?.visible ?? 0
  scroller.parentElement?.style.setProperty('--cut-column', `${width}px`)
}

/** Scrolls back to the start of a column that is used. The browser does so only for a field that Tab reaches. */
export function showColumnInUse({ currentTarget: scroller, target }: Event): void {
  if (!(scroller instanceof HTMLElement && target instanceof Element)) return
  if (!scroller.classList.contains('is-scrolled')) return
  const key = target.closest<HTMLElement>('[data-col-key]')?.dataset.colKey
  const cut = findCutColumn(scroller)
  if (cut && cut.key === key) scroller.scrollLeft -= cut.hidden
}
