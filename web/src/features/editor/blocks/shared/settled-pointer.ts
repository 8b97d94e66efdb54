import type { EditorState, Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/** Longer than the pause in a double click. */
const REST_MS = 500

const statesBeforePress = new WeakMap<EditorView, EditorState>()

export const isPointerBusy = (view: EditorView) => statesBeforePress.has(view)

/** For the transaction that follows a press once the pointer rests: the state before that press. */
export const stateBeforePress = (tr: Transaction) => tr.getMeta('stateBeforePress') as EditorState | undefined

/**
 * Lines that go as soon as a press takes the caret out of them would move the next ones under the pointer, before the
 * click or the double click is over. They wait until the pointer rests, or a key is pressed.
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
    if (!view.isDestroyed) view.dispatch(view.state.tr.setMeta('stateBeforePress', before))
  }
  // An open list of options would move along with its field, and another option come under the pointer
  const settleUnlessChoosing = () => document.querySelector('[data-option-list]') ?? settle()
  const wait = ({ buttons }: MouseEvent) => {
    clearTimeout(rest)
    if (!buttons) rest = setTimeout(settleUnlessChoosing, REST_MS)
  }
  for (const type of ['mousedown', 'mousemove', 'mouseup', 'dragend'] as const)
    window.addEventListener(type, wait, options)
  window.addEventListener('keydown', settle, options)
}
