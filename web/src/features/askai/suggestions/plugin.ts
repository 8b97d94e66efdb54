/*
 * Keeps the pending suggestions in ProseMirror plugin state and draws cards for them as
 * decorations. A transaction's meta adds or removes suggestions, and a document change maps the
 * remaining ones to their new positions. Those that cannot be mapped end up in `withdrawn`, which
 * the plugin's view reports once the editor has the new state. Items and decorations are replaced
 * together, so both refer to the same document.
 */
import type { Node } from '@tiptap/pm/model'
import { Plugin, PluginKey, type EditorState } from '@tiptap/pm/state'
import { Decoration, DecorationSet, type DecorationAttrs } from '@tiptap/pm/view'
import { remapSuggestion } from './guards'
import type { AskAiSuggestion, SuggestionKind, TableSuggestionKind } from './types'

/** Sent as transaction meta under the plugin's key. Added suggestions refer to the transaction's result. */
export type SuggestionAction =
  | { type: 'add'; items: readonly AskAiSuggestion[]; superseded: readonly string[] }
  | { type: 'remove'; ids: readonly string[] }

interface AskAiSuggestionsState {
  /** In order of arrival. */
  items: readonly AskAiSuggestion[]
  /** The suggestions that the last transaction invalidated. */
  withdrawn: readonly AskAiSuggestion[]
  decorations: DecorationSet
}

interface SuggestionDrawing {
  render(suggestion: AskAiSuggestion): HTMLElement
  destroy(card: HTMLElement): void
  removedNodeAttrs(nodeType: string): DecorationAttrs | undefined
  onWithdrawn(suggestions: readonly AskAiSuggestion[]): void
}

const NONE: AskAiSuggestionsState = { items: [], withdrawn: [], decorations: DecorationSet.empty }

export const askAiSuggestionsKey = new PluginKey<AskAiSuggestionsState>('askAiSuggestions')

/**
 * Falls back to an empty list for an editor state without the plugin.
 */
export const getPendingSuggestions = (state: EditorState) =>
  (askAiSuggestionsKey.getState(state) ?? NONE).items

export const isTableKind = (kind: SuggestionKind): kind is TableSuggestionKind =>
  kind === 'cells' || kind === 'row' || kind === 'rowRemoval'

export const createAskAiSuggestionsPlugin = (drawing: SuggestionDrawing) =>
  new Plugin<AskAiSuggestionsState>({
    key: askAiSuggestionsKey,
    state: {
      init: () => NONE,
      apply(tr, previous) {
        const action = tr.getMeta(askAiSuggestionsKey) as SuggestionAction | undefined
        // Keeps the same object, `withdrawn` included. The view compares identity, so a later
        // selection change does not report the same withdrawal twice.
        if (!action && !(tr.docChanged && previous.items.length)) return previous

        // Removed and superseded ids go into neither list below, so they are not reported as
        // withdrawn.
        const dropped = action?.type === 'remove' ? action.ids : (action?.superseded ?? [])
        const isDropped = ({ id }: AskAiSuggestion) => dropped.includes(id)
        // With rows A, B and C waiting at one point, accepting C gives 2, so A and B stay above
        // the new row. Accepting A gives 0, so B and C go below it. Without a match it is -1 and
        // nothing stays above.
        const settled = previous.items.findLastIndex(isDropped)
        const items: AskAiSuggestion[] = []
        const withdrawn: AskAiSuggestion[] = []
        for (const [at, item] of previous.items.entries()) {
          if (isDropped(item)) continue
          // Accepted from the bottom up, the rows of a tapered dose would end up in another order
          const kept = tr.docChanged ? remapSuggestion(item, tr.mapping, tr.doc, at < settled) : item
          if (kept) items.push(kept)
          else withdrawn.push(item)
        }
        if (action?.type === 'add') items.push(...action.items)
        return { items, withdrawn, decorations: decorate(tr.doc, items, drawing) }
      },
    },
    props: { decorations: (state) => askAiSuggestionsKey.getState(state)?.decorations },
    view: () => ({
      update(view, before) {
        const now = askAiSuggestionsKey.getState(view.state)
        if (now?.withdrawn.length && now !== askAiSuggestionsKey.getState(before))
          drawing.onWithdrawn(now.withdrawn)
      },
    }),
  })

/**
 * Runs again for each new state, but ProseMirror matches widgets by `key`, so a card that is still
 * pending can keep its DOM.
 */
function decorate(doc: Node, items: readonly AskAiSuggestion[], drawing: SuggestionDrawing): DecorationSet {
  const decorations = items.flatMap((item) => {
    if (isTableKind(item.kind)) return []
    const card = Decoration.widget(cardPosition(doc, item), () => drawing.render(item), {
      key: item.id,
      side: 1,
      ignoreSelection: true,
      // Keeps the editor from handling clicks and keys meant for the card's own controls.
      stopEvent: () => true,
      destroy: (element) => drawing.destroy(element as HTMLElement),
    })
    const { from } = item.guard
    const removed = item.kind === 'removal' ? doc.nodeAt(from) : null
    const attrs = removed && drawing.removedNodeAttrs(removed.type.name)
    return attrs ? [card, Decoration.node(from, from + removed.nodeSize, attrs)] : [card]
  })
  return DecorationSet.create(doc, decorations)
}

/**
 * A removed section is hidden, so its card has to sit before it, not inside.
 */
function cardPosition(doc: Node, { kind, guard: { from, to } }: AskAiSuggestion): number {
  const removed = kind === 'removal' ? doc.nodeAt(from)?.type.name : undefined
  if (kind === 'title' || kind === 'move') return from + 1
  if (kind === 'section' || removed === 'sectionBlock') return from
  if (kind === 'narrative' || kind === 'diagnosis' || removed === 'lineItem') return to
  return afterTopLevelBlock(doc, from + 1)
}

/** After the block, directly in the document or in a section, that holds the position. */
function afterTopLevelBlock(doc: Node, position: number): number {
  // An insertion at the end of a document of size 40 asks for 41, which `resolve` would reject
  // with an error.
  const $position = doc.resolve(Math.min(position, doc.content.size))
  // Walks outwards. From a cell at depth 4, in a table at depth 2 of a section, it passes cell and
  // row and stops after the table.
  for (let depth = $position.depth; depth > 0; depth--)
    if (depth === 1 || $position.node(depth - 1).type.name === 'sectionBlock') return $position.after(depth)
  return $position.pos
}
