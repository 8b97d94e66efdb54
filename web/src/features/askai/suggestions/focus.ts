import type { Editor } from '@tiptap/core'
import { getPendingSuggestions } from './plugin'
import type { AskAiSuggestion } from './types'

const LONGEST_SCROLL_MS = 3000

/** The pending ids from the top of the note down. */
const orderedIds = (editor: Editor) =>
  getPendingSuggestions(editor.state)
    .toSorted((a, b) => a.guard.from - b.guard.from)
    .map(({ id }) => id)

/** Whether the doctor has clicked, typed or scrolled outside the assistant's panel since they last did so in it. */
let hasLeftPanel = false
const noteGesture = ({ target }: Event) => {
  hasLeftPanel = target instanceof Element && !target.closest('[data-slot=ask-ai-panel]')
}
for (const type of ['wheel', 'pointerdown', 'keydown'])
  document.addEventListener(type, noteGesture, { capture: true, passive: true })

/** Leaves the note where it is once the doctor has gone back to it after asking: they are about to click or type there. */
export function scrollToFirstSuggestion(editor: Editor, ids: readonly string[]): void {
  const first = orderedIds(editor).find((id) => ids.includes(id))
  if (first && !hasLeftPanel) reveal(editor, first, false)
}

/**
 * Runs an accept or a dismissal. Once that has settled the suggestions, the next one scrolls into view. It takes over the
 * focus of a button that the keyboard has pressed. The mouse leaves the caret where it is: on a button, the next typed
 * space would accept a suggestion.
 */
export function runAndFocusNext(editor: Editor, ids: readonly string[], action: () => void): void {
  const order = orderedIds(editor)
  const { activeElement } = document
  const wasOnButton = activeElement?.tagName === 'BUTTON' && editor.view.dom.contains(activeElement)
  action()
  const pending = new Set(orderedIds(editor))
  if (ids.some((id) => pending.has(id))) return
  const after = order.findLastIndex((id) => ids.includes(id)) + 1
  const next = [...order.slice(after), ...order.slice(0, after)].find((id) => pending.has(id))
  if (next) reveal(editor, next, wasOnButton)
}

/** Waits two frames, by which time React has rendered the card or strip. */
function reveal(editor: Editor, id: string, focus: boolean): void {
  requestAnimationFrame(() =>
    requestAnimationFrame(() => {
      if (editor.isDestroyed) return
      const suggestion = getPendingSuggestions(editor.state).find((item) => item.id === id)
      const element = suggestion && elementOf(editor, suggestion)
      if (!element) return
      scrollToCentre(element)
      if (focus) element.querySelector('button')?.focus({ preventScroll: true })
    }),
  )
}

/**
 * A table is not laid out until it comes near the screen, so the first scroll aims at an estimate. A second one
 * corrects it, unless the doctor has taken over.
 */
function scrollToCentre(element: Element): void {
  const behavior = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'auto' : 'smooth'
  const scroll = () => element.scrollIntoView({ block: 'center', behavior })
  const watching = new AbortController()
  const stop = () => watching.abort()
  const options = { capture: true, passive: true, signal: watching.signal }
  for (const type of ['wheel', 'pointerdown', 'keydown']) document.addEventListener(type, stop, options)
  document.addEventListener(
    'scrollend',
    ({ target }) => {
      if (!(target instanceof Node && target.contains(element))) return
      stop()
      scroll()
    },
    options,
  )
  // No scrollend event fires if no scroll was needed
  setTimeout(stop, LONGEST_SCROLL_MS)
  scroll()
}

/** In a table this is the strip, never the row: the row's own first button may be the one that deletes it. */
function elementOf({ view }: Editor, { id, kind, guard }: AskAiSuggestion): Element | null {
  if (kind !== 'cells' && kind !== 'rowRemoval')
    return view.dom.querySelector(`[data-ask-ai-suggestion="${id}"]`)
  const row = view.nodeDOM(guard.from)
  return row instanceof Element
    ? row.querySelector('[data-ask-ai-remove-row-strip], [data-suggested-values-strip]')
    : null
}
