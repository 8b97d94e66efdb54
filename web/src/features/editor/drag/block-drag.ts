/*
 * Carries one block drag from start to finish. The start takes a snapshot of the document, the
 * dragged range and the possible slots, then shows the ghost and dims the blocks. The pointer's
 * moves are only recorded and passed to the ghost, while a frame loop scrolls near the edges and
 * cancels once the snapshot no longer holds. Drop and cancel both go through `end`, after which
 * `isOver` makes further calls harmless.
 */
import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { findScrollContainer } from '../popups'
import { pageScroller } from '../popups/scroll-geometry'
import { draggedRange, dropSlots, moveBlocks, type BlockRange } from './block-move'
import type { DragTarget } from './drag-target'
import { Ghost } from './ghost'

const SCROLL_BAND = 120
/**
 * The speed grows with the square of the depth: 60 of 120 pixels gives 24 × 0.25 = 6 per frame,
 * and from 120 on it stays at 24. Rounding up gives at least 1 at a small depth.
 */
const MAX_SCROLL_STEP = 24

interface Point {
  x: number
  y: number
}

/** Pixels per frame at a depth into the band. */
const autoScrollSpeed = (depth: number) => Math.ceil(MAX_SCROLL_STEP * Math.min(1, depth / SCROLL_BAND) ** 2)

/** One drag, from the first pointer movement after the press until the drop or the cancel. */
export class BlockDrag {
  private readonly editor: Editor
  private readonly doc: Node
  private readonly range: BlockRange
  /**
   * The elements that border each slot, where there are any; the nearest slot is measured from
   * them.
   */
  private readonly slots: { position: number; above?: Element; below?: Element }[]
  private readonly scroller: Element
  private readonly ghost: Ghost
  private readonly dimming: Animation[]
  private readonly pageStyle = document.createElement('style')
  private pointer: Point
  private frame = 0
  private isOver = false

  /** Undefined when the target's element no longer maps to a node. */
  static start(editor: Editor, target: DragTarget, pointer: Point): BlockDrag | undefined {
    const { block } = target
    const parent = block.parentNode
    if (!block.isConnected || !parent) return undefined
    // The position just before the block, from its index among its parent's child nodes. Looking
    // the element up again from there confirms that the position really is this block's.
    const from = editor.view.posAtDOM(parent, [...parent.childNodes].indexOf(block))
    return editor.view.nodeDOM(from) === block ? new BlockDrag(editor, target, from, pointer) : undefined
  }

  private constructor(editor: Editor, { species }: DragTarget, from: number, pointer: Point) {
    const { view } = editor
    const elementAt = (position?: number) =>
      position === undefined ? undefined : (view.nodeDOM(position) as HTMLElement)
    const range = draggedRange(view.state.doc, from)
    // A start without an element is left out.
    const blocks = range.starts.flatMap((start) => elementAt(start) ?? [])
    this.editor = editor
    this.doc = view.state.doc
    this.range = range
    this.pointer = pointer
    this.scroller = findScrollContainer(view.dom)
    this.slots = dropSlots(this.doc, species).map(({ position, above, below }) => ({
      position,
      above: elementAt(above),
      below: elementAt(below),
    }))
    this.ghost = new Ghost(view.dom, blocks, pointer)
    // ProseMirror would undo a change of their style attribute
    this.dimming = blocks.map((block) => block.animate({ opacity: 0.35 }, { fill: 'forwards' }))
    this.pageStyle.textContent = '* { cursor: grabbing !important; user-select: none !important }'
    document.head.append(this.pageStyle)
    window.addEventListener('keydown', this.cancelOnEscape, true)
    this.frame = requestAnimationFrame(this.onFrame)
  }

  moveTo(pointer: Point): void {
    this.pointer = pointer
    if (!this.isOver) this.ghost.follow(pointer)
  }

  /** True when the blocks were moved. */
  drop(): boolean {
    // After Escape the release still arrives here, and must not move anything.
    if (this.isOver) return false
    const slot = this.isValid() ? this.nearestSlot() : undefined
    this.end()
    // Compared with undefined throughout, because 0 is a valid position.
    const position = slot === undefined ? undefined : this.move(slot)
    if (position === undefined) this.ghost.fadeOut()
    else this.ghost.settleOn(this.editor.view.nodeDOM(position))
    return position !== undefined
  }

  cancel(): void {
    if (this.isOver) return
    this.end()
    this.ghost.fadeOut()
  }

  private move(slot: number): number | undefined {
    try {
      const { tr } = this.editor.state
      const position = moveBlocks(tr, this.range, slot)
      if (position !== undefined) this.editor.view.dispatch(tr)
      return position
    } catch (error) {
      console.error('[editor] The block could not be moved', error)
      return undefined
    }
  }

  /**
   * Takes back what the drag did to the page. The ghost stays, since the caller decides whether it
   * fades out or settles.
   */
  private end(): void {
    this.isOver = true
    cancelAnimationFrame(this.frame)
    for (const animation of this.dimming) animation.cancel()
    this.pageStyle.remove()
    window.removeEventListener('keydown', this.cancelOnEscape, true)
  }

  /** The range and the slots hold only for the document that the drag began on. */
  private isValid(): boolean {
    // ProseMirror's documents are immutable, so comparing the objects is enough: an edit gives
    // another one, while a mere change of selection keeps it.
    return !this.editor.isDestroyed && this.editor.isEditable && this.editor.state.doc === this.doc
  }

  /**
   * An arrow property, so that adding and removing the listener use the same function.
   */
  private cancelOnEscape = (event: KeyboardEvent): void => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopImmediatePropagation()
    this.cancel()
  }

  /**
   * Runs while the pointer rests too, so holding it near an edge keeps scrolling. After a cancel
   * no further frame is requested.
   */
  private onFrame = (): void => {
    if (!this.isValid()) return this.cancel()
    this.scrollNearEdges()
    this.frame = requestAnimationFrame(this.onFrame)
  }

  private scrollNearEdges(): void {
    const box = this.scroller === pageScroller() ? undefined : this.scroller.getBoundingClientRect()
    // Only the part of the scroller inside the window counts.
    const top = Math.max(0, box?.top ?? 0)
    const bottom = Math.min(window.innerHeight, box?.bottom ?? Infinity)
    const upward = top + SCROLL_BAND - this.pointer.y
    // The ghost's lower edge counts as well as the pointer. With the bottom at 800, a pointer at
    // 700 is 20 deep, but a ghost reaching 860 makes it 60.
    const downward = Math.max(this.pointer.y - (bottom - SCROLL_BAND), this.ghost.bottom - bottom)
    if (upward > 0) this.scroller.scrollTop -= autoScrollSpeed(upward)
    else if (downward > 0) this.scroller.scrollTop += autoScrollSpeed(downward)
  }

  private nearestSlot(): number | undefined {
    let nearest: number | undefined
    let least = Infinity
    for (const { position, above, below } of this.slots) {
      const edges = [
        ...(above?.isConnected ? [above.getBoundingClientRect().bottom] : []),
        ...(below?.isConnected ? [below.getBoundingClientRect().top] : []),
      ]
      // A slot lies midway between its neighbours: edges at 300 and 320 give 310, so a pointer at
      // 290 is 20 away. With a single neighbour, its edge counts alone. Without a connected one
      // the distance is infinite and the slot is never chosen. On a tie the earlier slot wins.
      const distance = edges.length ? Math.abs((edges[0]! + edges.at(-1)!) / 2 - this.pointer.y) : Infinity
      if (distance < least) [nearest, least] = [position, distance]
    }
    return nearest
  }
}
