import type { MouseEvent } from 'react'

/**
 * Event props for the box around buttons that accept or dismiss a suggestion. The next suggestion takes the place of a
 * settled one, so a double click would settle that too, unread. The mouse leaves the caret where it is.
 */
export const settleOnce = {
  onMouseDown(event: MouseEvent) {
    if (event.target instanceof Element && event.target.closest('button')) event.preventDefault()
  },
  onClickCapture(event: MouseEvent) {
    if (event.detail > 1) event.stopPropagation()
  },
}
