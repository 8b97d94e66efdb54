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
    if (field && !field.isConnected && isCaretInChange(tr)) view.focus()
  })
}

/** Elsewhere, the next words would land in some other text. */
function isCaretInChange({ mapping, selection }: Transaction): boolean {
  const { $head, empty } = selection
  let isInside = false
  for (const [index, map] of mapping.maps.entries()) {
    const later = mapping.slice(index + 1)
    map.forEach((_from, _to, start, end) => {
      isInside ||= later.map(start, -1) <= $head.pos && $head.pos <= later.map(end)
    })
  }
  return isInside && empty && $head.parent.isTextblock
}
