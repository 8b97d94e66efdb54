/*
 * Works out which block the pointer is at and where its drag handle goes, from live boxes in
 * viewport coordinates. findDragTarget picks a child of the root and, in a narrative section, goes
 * on to the nearest block inside it. The anchor of its result is what handlePosition measures.
 * Nothing is kept between calls, so a position is out of date once the page scrolls or its layout
 * changes.
 */
import { findScrollContainer, visibleBoundsOf } from '../popups'

const HOVER_GUTTER = 48
const CHILD_REACH = 10
const HANDLE_OFFSET = 34
const HANDLE_HEIGHT = 20

export interface DragTarget {
  /** A block directly under the document, or a heading inside a narrative section. */
  species: 'doc-child' | 'section-child'
  block: HTMLElement
  /** The element that the handle is positioned beside. */
  anchor: HTMLElement
}

const isHeading = (element: Element) => /^h[1-6]$/.test(element.localName)

/** The element whose children are a section's blocks. */
export const sectionContentOf = (element: Element) =>
  element.querySelector<HTMLElement>('.scribe-section > [data-node-view-content]')

export function findDragTarget(
  root: HTMLElement,
  under: Element,
  x: number,
  y: number,
): DragTarget | undefined {
  const block = topLevelBlockAt(root, under, x, y)
  if (!block) return undefined
  const section = block.querySelector<HTMLElement>('.scribe-section')
  if (!section) return isHeading(block) ? { species: 'doc-child', block, anchor: block } : undefined

  const content =
    section.dataset.kind === 'NARRATIVE' ? sectionContentOf(block)?.firstElementChild : undefined
  const child = content && nearestChild(content, y)
  // A paragraph within reach gives no target at all, rather than its section. The section itself
  // is the target where none of its blocks is near, such as at its title.
  if (child) return isHeading(child) ? { species: 'section-child', block: child, anchor: child } : undefined
  const header = section.querySelector<HTMLElement>('header')
  return {
    species: 'doc-child',
    block,
    anchor: header?.querySelector<HTMLElement>('[data-section-title]') ?? header ?? block,
  }
}

function topLevelBlockAt(root: HTMLElement, under: Element, x: number, y: number): HTMLElement | undefined {
  // On the root itself, or on something around it, no child contains the element under the
  // pointer, so the height alone decides.
  if (!under.contains(root))
    return ([...root.children] as HTMLElement[]).find((child) => child.contains(under))
  const { left, right } = root.getBoundingClientRect()
  return x < left - HOVER_GUTTER || x > right ? undefined : nearestChild(root, y)
}

function nearestChild(parent: Element, y: number): HTMLElement | undefined {
  let nearest: Element | undefined
  let least = CHILD_REACH
  for (const child of parent.children) {
    const { top, bottom } = child.getBoundingClientRect()
    // Zero inside the box, otherwise the gap to the nearer edge: for a box from 100 to 120, a y of
    // 95 gives 5. At 10 or more a child is out of reach, and of two that are equally near the
    // first wins.
    const distance = Math.max(0, top - y, y - bottom)
    if (distance < least) [nearest, least] = [child, distance]
  }
  return nearest as HTMLElement | undefined
}

/** Undefined while the anchor is scrolled out of view. */
export function handlePosition(anchor: HTMLElement): { top: number; left: number } | undefined {
  const box = anchor.getBoundingClientRect()
  // A box of height 30 at 100 gets its handle centred, at 105. Beside a taller one it stays near
  // the top.
  const top = box.height <= 40 ? box.top + (box.height - HANDLE_HEIGHT) / 2 : box.top + 4
  const visible = visibleBoundsOf(anchor)
  if (top < visible.top || top + HANDLE_HEIGHT > visible.bottom) return undefined
  return {
    top,
    left: Math.max(findScrollContainer(anchor).getBoundingClientRect().left + 6, box.left - HANDLE_OFFSET),
  }
}
