import type { EditorState, Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/** Longer than the pause in a double click. */
const REST_MS = 500

const statesBeforePress = new WeakMap<EditorView, EditorState>()
const tasksAfterPress = new WeakMap<EditorView, () => void>()

export const isPointerBusy = (view: EditorView) => statesBeforePress.has(view)

/** For the transaction that follows a press once the pointer rests: the state before that press. */
export const stateBeforePress = (tr: Transaction) => tr.getMeta('stateBeforePress') as EditorState | undefined

/**
 * Lines that go as soon as a press takes the caret out of them would move the next ones under the pointer, before the
 * click or the double click is over. They wait until the pointer rests or leaves the note, or a key is pressed.
 */
export function followPointer(view: EditorView): void {
  if (isPointerBusy(view)) return
  const before = view.state
  statesBeforePress.set(view, before)
  const listeners = new AbortController()
  const options = { capture: true, signal: listeners.signal }
  let rest: ReturnType<typeof setTimeout> | undefined

  const settle = () => {
    clearTimeout(rest)
    listeners.abort()
    statesBeforePress.delete(view)
    const task = tasksAfterPress.get(view)
    tasksAfterPress.delete(view)
    if (view.isDestroyed) return
    view.dispatch(view.state.tr.setMeta('stateBeforePress', before))
    task?.()
  }
  // An open list of options would move along with its field, and another option come under the pointer
  const settleUnlessChoosing = () => document.querySelector('[data-option-list]') ?? settle()
  const wait = ({ buttons, target }: MouseEvent) => {
    clearTimeout(rest)
    if (buttons) return
    const isInNote =
      target instanceof Element && (view.dom.contains(target) || target.closest('[data-editor-popup]'))
    // Outside, the next click may print or close the note, and what was typed last may still have to become an entry
    if (isInNote) rest = setTimeout(settleUnlessChoosing, REST_MS)
    else settle()
  }
  for (const type of ['mousedown', 'mousemove', 'mouseup', 'dragend'] as const)
    window.addEventListener(type, wait, options)
  window.addEventListener('keydown', settle, options)
}

/** For a press on a field in the note that is not part of its text, such as a table cell. */
export function afterPress(view: EditorView, task: () => void): void {
  tasksAfterPress.set(view, task)
  followPointer(view)
}
