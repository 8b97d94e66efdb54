import { Extension } from '@tiptap/core'
import { isInTable } from '@tiptap/pm/tables'
import type { KeyboardEvent } from 'react'
import { cellText } from '@/features/note/blocks'

/**
 * Tab after the last word of a line writes a blank, as in "BP", Tab, "130/80": the value would otherwise go into the next
 * section's title. Only at its start does Tab indent a list's item, as in a word processor.
 */
export const blankAfterLastWord = Extension.create({
  name: 'blankAfterLastWord',
  // Before the lists
  priority: 1000,
  addKeyboardShortcuts: () => ({
    Tab({ editor: { state, view } }) {
      const { $head, empty } = state.selection
      const { type, attrs } = $head.parent
      const isText =
        type.name === 'paragraph' ? !isInTable(state) : type.name === 'kvItem' && !cellText(attrs.keyName)
      if (!isText || !empty || !$head.nodeBefore || $head.nodeAfter) return false
      view.dispatch(state.tr.insertText(' ').scrollIntoView())
      return true
    },
  }),
})

const CONTROLS =
  ':is(button, input, textarea, select, [tabindex], [contenteditable]):not(:disabled, [tabindex="-1"], [contenteditable="false"], [inert] *)'

/**
 * Otherwise, Tab in the note's text goes to the first control after the caret. The browser would start again at the note's
 * first control, wherever the caret is.
 */
export function tabFromCaret(event: KeyboardEvent): void {
  if (event.key !== 'Tab' || event.shiftKey || event.isDefaultPrevented()) return
  const selection = window.getSelection()
  if (!(event.target as Element).matches('.ProseMirror') || !selection?.rangeCount) return
  const caret = selection.getRangeAt(0)
  const next = Array.from(document.querySelectorAll<HTMLElement>(CONTROLS)).find(
    (control) => caret.comparePoint(control, 0) > 0 && control.checkVisibility({ visibilityProperty: true }),
  )
  if (!next) return
  event.preventDefault()
  next.focus()
}
