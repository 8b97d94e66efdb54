/*
 * Shows a copy of the dragged blocks under the pointer, and takes it away when the drag ends. The
 * constructor measures the originals, clones them into a fixed element on the body and places it,
 * after which follow moves it by the offset kept in grab. Either fadeOut or settleOn ends its
 * life, since both remove the element after a delay.
 */
import { sectionContentOf } from './drag-target'

const MAX_HEIGHT = 288
const PADDING_X = 8
const PADDING_Y = 6

interface Point {
  x: number
  y: number
}

/** The floating copy of the dragged blocks. It moves by transforms only. */
export class Ghost {
  private readonly element = document.createElement('div')
  private readonly grab: Point

  constructor(root: HTMLElement, blocks: HTMLElement[], pointer: Point) {
    const boxes = blocks.map((block) => block.getBoundingClientRect())
    const left = Math.min(...boxes.map((box) => box.left))
    const width = Math.max(...boxes.map((box) => box.right)) - left
    const { top } = boxes[0]!
    // Where the pointer is within the copy, padding included. The limit keeps it inside a copy
    // that is cut off at 288: when grabbed 400 below the top, the offset is 264 instead of 406.
    this.grab = { x: pointer.x - left + PADDING_X, y: Math.min(pointer.y - top + PADDING_Y, 264) }

    const { frame, scrollable } = copyBlocks(root, blocks)
    const { element } = this
    element.className =
      'block-dnd-ghost pointer-events-none fixed top-0 left-0 z-70 overflow-x-hidden overflow-y-auto overscroll-contain rounded-lg border bg-surface shadow-overlay will-change-transform'
    element.setAttribute('aria-hidden', 'true')
    Object.assign(element.style, {
      width: `${width + 2 * PADDING_X}px`,
      maxHeight: `${MAX_HEIGHT}px`,
      padding: `${PADDING_Y}px ${PADDING_X}px`,
    })
    element.append(frame)
    document.body.append(element)
    // This needs the element to be on the page, as it measures the boxes of the copy.
    if (boxes.at(-1)!.bottom - top + 2 * PADDING_Y > MAX_HEIGHT) this.makeScrollable(frame, scrollable)
    // Unless the grab was capped, the copy starts exactly over the originals, shifted by its
    // padding.
    this.follow(pointer)
  }

  get bottom(): number {
    return this.element.getBoundingClientRect().bottom
  }

  follow({ x, y }: Point): void {
    this.element.style.transform = `translate(${x - this.grab.x}px, ${y - this.grab.y}px)`
  }

  fadeOut(): void {
    this.leave('opacity 120ms ease', 130)
  }

  /** Glides onto the dropped block while it fades. */
  settleOn(block: Node | null): void {
    // Without an element to glide to, such as for null or a text node, the copy fades where it is.
    if (!(block instanceof Element)) return this.leave('opacity 150ms ease', 180)
    const { left, top } = block.getBoundingClientRect()
    this.leave('transform 170ms cubic-bezier(0.2, 0, 0, 1), opacity 170ms ease', 180)
    this.element.style.transform = `translate(${left - PADDING_X}px, ${top - PADDING_Y}px)`
  }

  private leave(transition: string, afterMs: number): void {
    Object.assign(this.element.style, { transition, opacity: '0', pointerEvents: 'none' })
    // The delays that are passed in are longer than their transitions, so the fade ends before the
    // element goes.
    setTimeout(() => this.element.remove(), afterMs)
  }

  /** The title stays in view, and the content under it scrolls. */
  private makeScrollable(frame: HTMLElement, part: HTMLElement | null): void {
    const { element } = this
    element.style.pointerEvents = 'auto'
    if (!part) return
    const box = part.getBoundingClientRect()
    // The height that the scrolling part can't have: what is above it, what is below it and the
    // bottom padding. With 46 above and nothing below that is 52, which leaves 236 of the 288.
    const around =
      box.top -
      element.getBoundingClientRect().top +
      frame.getBoundingClientRect().bottom -
      box.bottom +
      PADDING_Y
    part.classList.add('block-dnd-ghost')
    Object.assign(part.style, {
      maxHeight: `${Math.max(120, Math.floor(MAX_HEIGHT - around))}px`,
      overflowY: 'auto',
      paddingBottom: '12px',
    })
    // Otherwise the outer element could scroll as well, and take the title out of view.
    element.style.overflowY = 'hidden'
  }
}

function copyBlocks(root: HTMLElement, blocks: HTMLElement[]) {
  // Clones keep what was typed into their fields
  const [first, ...others] = blocks.map((block) => block.cloneNode(true) as HTMLElement)
  const frame = document.createElement('div')
  // With the classes of the root, style rules that depend on them also match the clones.
  frame.className = root.className
  Object.assign(frame.style, { minHeight: '0', padding: '0' })
  first!.style.marginTop = '0'
  ;(others.at(-1) ?? first!).style.marginBottom = '0'
  frame.append(first!)
  // A lone section scrolls in its own content. A lone heading has none, so this is null and the
  // whole copy scrolls. Several blocks scroll below the first, which is why they get a wrapper.
  if (!others.length) return { frame, scrollable: sectionContentOf(first!) }
  const rest = frame.appendChild(document.createElement('div'))
  rest.append(...others)
  return { frame, scrollable: rest }
}
