import type { KeyboardEvent, MouseEvent } from 'react'

/** The button on which a letter was typed since it has the focus. */
let typedOn: EventTarget | undefined

/**
 * Event props for the box around buttons that accept or dismiss a suggestion. The mouse leaves the caret where it is.
 *
 * Tab leads here from the fields of a table. A space or Enter that follows a letter is typing, and presses nothing.
 */
export const suggestionBox = {
  onMouseDown(event: MouseEvent) {
    if (event.target instanceof Element && event.target.closest('button')) event.preventDefault()
  },
  onFocusCapture() {
    typedOn = undefined
  },
  onKeyDownCapture(event: KeyboardEvent) {
    const { key, target, ctrlKey, metaKey } = event
    if (key === ' ' || key === 'Enter') {
      if (target === typedOn) event.preventDefault()
    } else if (key.length === 1 && !ctrlKey && !metaKey) typedOn = target
  },
}
