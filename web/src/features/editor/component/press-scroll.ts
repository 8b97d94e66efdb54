import type { EditorView } from '@tiptap/pm/view'
import { visibleBoundsOf } from '../popups'

const PRESS_ENDS = ['mouseup', 'dragend', 'keydown']

/**
 * ProseMirror scrolls to the caret on each press. Near an edge, that moves the text from under the pointer before the
 * second click of a double click. These editor props let a press scroll only while it is dragged past an edge.
 */
export function scrollOnlyPastEdge() {
  let pointerY: number | undefined

  function followPress(press: MouseEvent): void {
    const listeners = new AbortController()
    const options = { capture: true, signal: listeners.signal }
    const follow = ({ clientY }: MouseEvent) => (pointerY = clientY)
    follow(press)
    window.addEventListener('mousemove', follow, options)
    // ProseMirror may select once more on the release
    const end = () =>
      setTimeout(() => {
        listeners.abort()
        pointerY = undefined
      })
    for (const type of PRESS_ENDS) window.addEventListener(type, end, options)
    // Without capturing: the press itself blurs a table cell or a title
    window.addEventListener('blur', end, { signal: listeners.signal })
  }

  return {
    handleDOMEvents: { mousedown: (_: EditorView, press: MouseEvent) => followPress(press) },
    handleScrollToSelection(view: EditorView): boolean {
      if (pointerY === undefined) return false
      const { top, bottom } = visibleBoundsOf(view.dom)
      return pointerY > top && pointerY < bottom
    },
  }
}
