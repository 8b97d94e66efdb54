import type { Editor } from '@tiptap/core'
import { redoNoScroll, undoNoScroll } from '@tiptap/pm/history'
import type { Transaction } from '@tiptap/pm/state'
import { findScrollContainer, visibleBoundsOf } from '../popups'

const LINE_HEIGHT = 24

/** Undoes or redoes the note's last change if these are the keys for it, once: both a row and its table pass them on. */
export function undoByKey({ state, view }: Editor, event: KeyboardEvent): void {
  if (event.defaultPrevented) return
  const key = event.key.toLowerCase()
  if (!(event.ctrlKey || event.metaKey) || event.altKey || (key !== 'z' && key !== 'y')) return
  event.preventDefault()
  const step = key === 'y' || event.shiftKey ? redoNoScroll : undoNoScroll
  const field = view.dom.contains(document.activeElement) ? document.activeElement : null
  step(state, (tr) => {
    view.dispatch(tr)
    // With the new section's field, the caret went too, and the next words would be lost
    if (field && !field.isConnected && isCaretAtChange(tr)) view.focus()
  })
}

/** Elsewhere, the next words would land in some other text. A new section was below the one with the caret. */
function isCaretAtChange(undone: Transaction): boolean {
  const { from, to } = undone.changedRange() ?? { from: 0, to: -1 }
  const { $head, empty } = undone.selection
  const isIn = (pos: number) => from <= pos && pos <= to
  return empty && $head.parent.isTextblock && (isIn($head.pos) || isIn($head.after(1)))
}

/** Out of sight, one undo too many would silently turn a corrected "right" back into "left". */
export function scrollToUndone(editor: Editor, { before }: Transaction): void {
  // By the next frame, a row that came back has been drawn
  requestAnimationFrame(() => {
    if (editor.isDestroyed) return
    const { state, view } = editor
    const position = before.content.findDiffStart(state.doc.content)
    if (position === null) return
    const changed = view.nodeDOM(position)
    // The element of a table's row has no box of its own
    const { top } =
      changed instanceof Element
        ? (changed.firstElementChild ?? changed).getBoundingClientRect()
        : view.coordsAtPos(position)
    const visible = visibleBoundsOf(view.dom)
    if (top < visible.top || top > visible.bottom - LINE_HEIGHT)
      findScrollContainer(view.dom).scrollBy({ top: top - (visible.top + visible.bottom) / 2 })
  })
}
