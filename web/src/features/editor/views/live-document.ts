/*
 * Mirrors a run's sections into a ProseMirror document while they are still arriving. New states
 * wait for an animation frame, and then each section is compared as JSON with what was shown last,
 * so that unchanged ones keep their live nodes. Only the range of top-level nodes that differs is
 * replaced, in one transaction.
 */
import type { Editor, JSONContent } from '@tiptap/core'
import { Fragment, type Node } from '@tiptap/pm/model'
import { orderedSections, sectionToBlock, type NoteSection } from '@/features/note/sections'
import { carryStreamPresentation } from './carry-stream-presentation'

interface ShownSection {
  /** The section as JSON text: each event copies the whole state, so comparing by identity would not work. */
  source: string
  node: Node
}

/** Keeps a read-only editor in sync with a run's sections, and touches only the sections that changed. */
export class LiveDocument {
  /**
   * In the order of the section blocks in the editor, since replace pairs the two lists by index.
   */
  private shown: ShownSection[] = []
  private waiting: readonly NoteSection[] | null = null
  private frame = 0
  private readonly editor: Editor
  private readonly observer = new IntersectionObserver(() => this.schedule())

  constructor(editor: Editor) {
    this.editor = editor
    // Fires when a hidden tab is shown again
    this.observer.observe(editor.view.dom)
  }

  /** Shows the sections in the next frame, or when the editor is visible again. */
  show(sections: readonly NoteSection[]): void {
    // Only the latest state is kept: three calls within one frame draw the third alone.
    this.waiting = sections
    this.schedule()
  }

  showNow(sections: readonly NoteSection[]): void {
    // Cleared first, so that a frame already requested cannot put an older state over this one.
    this.waiting = null
    if (!this.editor.isDestroyed) this.replace(orderedSections({ sections }))
  }

  stop(): void {
    this.observer.disconnect()
    cancelAnimationFrame(this.frame)
  }

  private schedule(): void {
    if (this.frame || !this.waiting) return
    this.frame = requestAnimationFrame(() => {
      this.frame = 0
      // While hidden, the waiting sections are kept and the frame is free again, so the observer
      // can schedule them later.
      if (!this.waiting || this.editor.isDestroyed || this.editor.view.dom.closest('[hidden]')) return
      this.showNow(this.waiting)
    })
  }

  private replace(sections: NoteSection[]): void {
    const { doc, schema, tr } = this.editor.state
    const live = doc.children.filter((node) => node.type.name === 'sectionBlock')
    const unchanged = new Map(
      this.shown.map((section, index) => [
        section.source,
        { ...section, liveNode: live[index] ?? section.node },
      ]),
    )
    // A node that is no longer the one built here was changed in the editor, and its presentation
    // is carried into the rebuilt section.
    const arranged = live.filter((node, index) => node !== this.shown[index]?.node)
    const presentation = { type: 'doc', content: arranged.map((node) => node.toJSON() as JSONContent) }

    const next = sections.map((section) => {
      const source = JSON.stringify(section)
      const kept = unchanged.get(source)
      if (kept) return kept
      const node = schema.nodeFromJSON(carryStreamPresentation(presentation, sectionToBlock(section)))
      return { source, node, liveNode: node }
    })
    this.shown = next

    const nodes = [...next.map(({ liveNode }) => liveNode), schema.node('paragraph')]
    const { start, oldEnd, newEnd } = changedRange(doc.children, nodes)
    if (start === oldEnd && start === newEnd) return
    const positionOf = (index: number) => doc.resolve(0).posAtIndex(index)
    tr.replaceWith(positionOf(start), positionOf(oldEnd), Fragment.from(nodes.slice(start, newEnd)))
    // Kept out of the history, so that undo does not step back through the stream.
    this.editor.view.dispatch(tr.setMeta('addToHistory', false))
  }
}

/**
 * Trims equal nodes from both ends. From [A, B, P] to [A, X, Y, P] it gives start 1, oldEnd 2 and
 * newEnd 3, so B is replaced by X and Y. The start bound keeps the ends from overlapping: [A, A]
 * to [A] gives 1, 2 and 1, a plain deletion.
 */
function changedRange(before: readonly Node[], after: readonly Node[]) {
  let start = 0
  let oldEnd = before.length
  let newEnd = after.length
  while (start < oldEnd && start < newEnd && before[start]!.eq(after[start]!)) start++
  while (start < oldEnd && start < newEnd && before[oldEnd - 1]!.eq(after[newEnd - 1]!)) {
    oldEnd--
    newEnd--
  }
  return { start, oldEnd, newEnd }
}
