// What the clinical tables read of Ask AI's pending suggestions. Ask AI makes none yet, so these report none.

import type { Editor } from '@tiptap/core'

/** The position of the view's node; undefined while it is detached. */
type GetPos = () => number | undefined

interface TablePlace {
  editor: Editor
  getPos: GetPos
  tableSize: number
}

export interface SuggestedRowView {
  title: string
  summary: string[]
  /** By column key. */
  values: Record<string, string>
}

export interface CellSuggestionHandlers {
  onAccept: (key: string) => void
  onDismiss: (key: string) => void
  onAcceptAll: () => void
  onDismissAll: () => void
  onAcceptKeys: (keys: string[]) => void
  onDismissKeys: (keys: string[]) => void
}

const nothing = () => {}
const bulkHandlers = { onAcceptAll: nothing, onDismissAll: nothing }

export function useRowAdditionSuggestions(_table: TablePlace): {
  views: SuggestedRowView[]
  handlers: typeof bulkHandlers & { onAdd: (index: number) => void; onDismiss: (index: number) => void }
} {
  return { views: [], handlers: { ...bulkHandlers, onAdd: nothing, onDismiss: nothing } }
}

export function useRowRemovalSuggestions(_table: TablePlace) {
  return { count: 0, handlers: bulkHandlers }
}

/** Runs in every row of a note, like `useCellSuggestions`: neither may do work per row on every transaction. */
export function useRowRemovalSuggestion(_editor: Editor, _getPos: GetPos) {
  return { pending: false, handlers: { onAccept: nothing, onDismiss: nothing } }
}

/** The values that note generation suggested for a row, overlaid with those of Ask AI. */
export function useCellSuggestions(row: {
  editor: Editor
  getPos: GetPos
  generationPending: Record<string, string>
  generationHandlers: CellSuggestionHandlers
}) {
  return { pending: row.generationPending, handlers: row.generationHandlers }
}
