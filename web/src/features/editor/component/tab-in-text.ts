import type { Editor } from '@tiptap/core'
import type { KeyboardEvent } from 'react'
import { cellText } from '@/features/note/blocks'

const CONTROLS =
  ':is(button, input, textarea, select, [tabindex], [contenteditable]):not(:disabled, [tabindex="-1"], [contenteditable="false"], [inert] *)'

/**
 * Tab after the last word of a line writes a blank, as in "BP", Tab, "130/80": the value would otherwise go into the next
 * section's title. So does a value without a label, which is where Enter leads in a list of those. Elsewhere in the note's
 * text, Tab goes to the first control after the caret. The browser would start again at the note's first control, so a
 * key-value list or a form, whose Tab leads into text, could never be passed.
 */
export function handleTabInText(editor: Editor, event: KeyboardEvent): void {
  if (event.key !== 'Tab' || event.shiftKey || event.isDefaultPrevented()) return
  const selection = window.getSelection()
  if (!(event.target as Element).matches('.ProseMirror') || !selection?.rangeCount) return
  const { $head, empty } = editor.state.selection
  const { type, attrs } = $head.parent
  if (
    editor.isEditable &&
    empty &&
    (type.name === 'paragraph' || (type.name === 'kvItem' && !cellText(attrs.keyName))) &&
    $head.nodeBefore &&
    !$head.nodeAfter
  ) {
    event.preventDefault()
    editor.view.dispatch(editor.state.tr.insertText(' ').scrollIntoView())
    return
  }
  const caret = selection.getRangeAt(0)
  const next = Array.from(document.querySelectorAll<HTMLElement>(CONTROLS)).find(
    (control) => caret.comparePoint(control, 0) > 0 && control.checkVisibility({ visibilityProperty: true }),
  )
  if (!next) return
  event.preventDefault()
  next.focus()
}
