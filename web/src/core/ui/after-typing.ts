import { pointerRest } from './pointer-rest'
import { holdsRecordingKey } from './recording-key'
import { isInTextField } from './text-field'

/** Whoever types while the patient talks pauses to listen, and goes on without looking. */
const QUIET_MS = 10_000

let lastTypedAt = -Infinity
const noteTyping = (event: Event) => {
  // Pasting is typing, but the shortcut that ends a recording is not. An input event holds no key
  if (!holdsRecordingKey(event as KeyboardEvent)) lastTypedAt = performance.now()
}
for (const type of ['keydown', 'beforeinput']) document.addEventListener(type, noteTyping, true)

/** The field in a tab that has the caret. */
function fieldInTab(): HTMLElement | null {
  const { activeElement } = document
  const isInTab = isInTextField(activeElement) && activeElement!.closest('[role=tabpanel]')
  return isInTab ? (activeElement as HTMLElement) : null
}

/** True also in a field outside the tabs, such as the patient search. */
export const isTyping = () =>
  isInTextField(document.activeElement) && performance.now() - lastTypedAt < QUIET_MS

/** For how long the doctor has to stay quiet until what they type in may be hidden. */
const remainingQuiet = () => (fieldInTab() ? Math.max(0, lastTypedAt + QUIET_MS - performance.now()) : 0)

/** True while the doctor is typing in a tab. Changing the tab would lose the rest of the sentence. */
export const isTypingInTab = () => remainingQuiet() > 0

/** Calls back at once, or as soon as the doctor has left the field or paused. */
export function afterTyping(act: () => void): void {
  const wait = remainingQuiet()
  if (!wait) return act()
  const field = document.activeElement!
  const check = () => {
    clearTimeout(timer)
    field.removeEventListener('blur', onBlur)
    // The press that leaves the field is on its way to a button, such as "Publish", which must not act on what comes next
    void pointerRest().then(() => afterTyping(act))
  }
  // The focus may just be moving on to the next cell of a table
  const onBlur = () => setTimeout(check)
  const timer = setTimeout(check, wait)
  field.addEventListener('blur', onBlur)
}

/**
 * Call it before a change of tab that hides the field with the caret. Whoever then types on without looking goes on there:
 * their first letter or new line calls `show`, which brings the field back.
 */
export function typeOnInHiddenField(show: () => void): void {
  const field = fieldInTab() as HTMLInputElement | null
  if (!field) return
  const { value, selectionEnd } = field
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  document.addEventListener('pointerdown', () => listening.abort(), options)
  document.addEventListener(
    'keydown',
    ({ key, ctrlKey, metaKey }) => {
      if (key === 'Shift') return
      listening.abort()
      const hasLeft = isInTextField(document.activeElement) || !field.isConnected
      if ((key.length > 1 && key !== 'Enter') || ctrlKey || metaKey || hasLeft) return
      show()
      // Once React has shown it, and before the letter is typed
      queueMicrotask(() => {
        field.focus()
        // A cell selects its text on focus: " days" would replace the "7" before it
        if (typeof selectionEnd !== 'number') return
        const caret = field.value.length - (value.length - selectionEnd)
        field.setSelectionRange(caret, caret)
      })
    },
    options,
  )
}
