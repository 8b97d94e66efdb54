import type { Editor } from '@tiptap/core'
import { redoNoScroll, undoNoScroll } from '@tiptap/pm/history'
import type { Transaction } from '@tiptap/pm/state'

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
