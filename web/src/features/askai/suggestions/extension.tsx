import { Extension, type Editor } from '@tiptap/core'
import type { DecorationAttrs } from '@tiptap/pm/view'
import { createRoot, type Root } from 'react-dom/client'
import { onDemand } from '@/core/ui'
import { reportWithdrawn } from './feedback'
import { createAskAiSuggestionsPlugin } from './plugin'
import type { AskAiSuggestion } from './types'

const loadCard = () => import('./card/suggestion-card')

/** It imports a markdown renderer, which a note without suggestions does not need. */
const AskAiSuggestionCard = onDemand(async () => (await loadCard()).AskAiSuggestionCard)

/**
 * Await it before adding suggestions, so that their cards are rendered by the time the note scrolls to them.
 */
export async function preloadSuggestionCards(): Promise<void> {
  AskAiSuggestionCard.preload()
  await loadCard()
}

const REMOVED_NODE_ATTRS = new Map<string, DecorationAttrs>([
  // Its card shows it, struck through. Print would copy an inline style, and leave out a section that is still there.
  ['sectionBlock', { class: 'hidden' }],
  ['lineItem', { class: 'ask-ai-removal-pending' }],
])

const roots = new WeakMap<HTMLElement, Root>()

function renderCard(editor: Editor, suggestion: AskAiSuggestion): HTMLElement {
  const element = document.createElement('div')
  element.contentEditable = 'false'
  element.dataset.askAiSuggestion = suggestion.id
  element.dataset.noPrint = ''
  const root = createRoot(element)
  root.render(<AskAiSuggestionCard editor={editor} suggestion={suggestion} />)
  roots.set(element, root)
  return element
}

function destroyCard(element: HTMLElement): void {
  const root = roots.get(element)
  roots.delete(element)
  // The editor may be updating from inside a React render or effect, where a root must not be unmounted
  queueMicrotask(() => root?.unmount())
}

/** Holds a note's pending suggestions, and renders a card for each that is not shown in a table. */
export const askAiSuggestions = Extension.create({
  name: 'askAiSuggestions',
  addProseMirrorPlugins() {
    return [
      createAskAiSuggestionsPlugin({
        render: (suggestion) => renderCard(this.editor, suggestion),
        destroy: destroyCard,
        removedNodeAttrs: (nodeType) => REMOVED_NODE_ATTRS.get(nodeType),
        onWithdrawn: reportWithdrawn,
      }),
    ]
  },
})
