import { pointerRest } from './pointer-rest'
import { isInTextField } from './text-field'

/** Whoever types while the patient talks pauses to listen, and goes on without looking. */
const QUIET_MS = 10_000

let lastTypedAt = -Infinity
const noteTyping = () => {
  lastTypedAt = performance.now()
}
for (const type of ['keydown', 'beforeinput']) document.addEventListener(type, noteTyping, true)

/** For how long the doctor has to stay quiet until what they type in may be hidden. */
function remainingQuiet(): number {
  const { activeElement } = document
  const isInTab = isInTextField(activeElement) && activeElement!.closest('[role=tabpanel]')
  return isInTab ? Math.max(0, lastTypedAt + QUIET_MS - performance.now()) : 0
}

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
