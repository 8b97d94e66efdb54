import type { Editor } from '@tiptap/core'
import { getPendingSuggestions } from './plugin'
import type { AskAiSuggestion } from './types'

/** The pending ids from the top of the note down. */
const orderedIds = (editor: Editor) =>
  getPendingSuggestions(editor.state)
    .toSorted((a, b) => a.guard.from - b.guard.from)
    .map(({ id }) => id)

export function scrollToFirstSuggestion(editor: Editor, ids: readonly string[]): void {
  const first = orderedIds(editor).find((id) => ids.includes(id))
  if (first) reveal(editor, first, false)
}

/** Runs an accept or a dismissal. Once that has settled the suggestions, the focus moves on to the next one. */
export function runAndFocusNext(editor: Editor, ids: readonly string[], action: () => void): void {
  const order = orderedIds(editor)
  action()
  const pending = new Set(orderedIds(editor))
  if (ids.some((id) => pending.has(id))) return
  const after = order.findLastIndex((id) => ids.includes(id)) + 1
  const next = [...order.slice(after), ...order.slice(0, after)].find((id) => pending.has(id))
  if (next) reveal(editor, next, true)
}

/** Waits two frames, by when React has drawn the card or strip. */
function reveal(editor: Editor, id: string, focus: boolean): void {
  requestAnimationFrame(() =>
    requestAnimationFrame(() => {
      if (editor.isDestroyed) return
      const suggestion = getPendingSuggestions(editor.state).find((item) => item.id === id)
      const element = suggestion && elementOf(editor, suggestion)
      if (!element) return
      const behavior = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'auto' : 'smooth'
      element.scrollIntoView({ block: 'center', behavior })
      if (focus) element.querySelector('button')?.focus({ preventScroll: true })
    }),
  )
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
