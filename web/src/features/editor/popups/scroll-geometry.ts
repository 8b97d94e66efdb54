export const pageScroller = () => document.scrollingElement ?? document.documentElement

export function findScrollContainer(element: Element): Element {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (['auto', 'scroll', 'overlay'].includes(getComputedStyle(parent).overflowY)) return parent
  }
  return pageScroller()
}

/** The band of the viewport in which an element can be seen: inside its scroll containers, below their toolbars. */
export function visibleBoundsOf(element: Element): { top: number; bottom: number } {
  let top = 0
  let bottom = window.innerHeight
  for (let box = findScrollContainer(element); box !== pageScroller(); box = findScrollContainer(box)) {
    const rect = box.getBoundingClientRect()
    // The notes of other tabs have toolbars too, in scroll containers of their own
    const header = [...box.querySelectorAll('[data-sticky-header]')].find(
      (header) => findScrollContainer(header) === box,
    )
    const headerBottom = header && !header.contains(element) ? header.getBoundingClientRect().bottom : 0
    top = Math.max(top, rect.top, headerBottom)
    bottom = Math.min(bottom, rect.bottom)
  }
  return { top, bottom }
}
