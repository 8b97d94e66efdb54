import type { Editor } from '@tiptap/core'
import { redoNoScroll, undoNoScroll } from '@tiptap/pm/history'

/** Undoes or redoes the note's last change if these are the keys for it, once: both a row and its table pass them on. */
export function undoByKey({ state, view }: Editor, event: KeyboardEvent): void {
  if (event.defaultPrevented) return
  const key = event.key.toLowerCase()
  if (!(event.ctrlKey || event.metaKey) || event.altKey || (key !== 'z' && key !== 'y')) return
  event.preventDefault()
  const step = key === 'y' || event.shiftKey ? redoNoScroll : undoNoScroll
  step(state, view.dispatch)
}
