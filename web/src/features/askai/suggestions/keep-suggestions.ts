import type { Editor } from '@tiptap/core'
import { Node } from '@tiptap/pm/model'
import { addLocalDataCleaner } from '@/core/request'
import { addSuggestions, dismissSuggestions } from './engine'
import { getPendingSuggestions } from './plugin'
import type { AskAiSuggestion, NoteEdit } from './types'

interface LeftNote {
  content: string
  suggestions: readonly AskAiSuggestion[]
}

const openNotes = new Set<Editor>()

/** By document id. The chat goes on saying that they can be accepted. */
const leftNotes = new Map<string, LeftNote>()
addLocalDataCleaner(() => leftNotes.clear())

const contentOf = (editor: Editor) => JSON.stringify(editor.state.doc.toJSON())

/**
 * Gives an opened note back the suggestions that were pending when the doctor left it, unless it has changed since.
 * Returns the function that keeps them when the note closes.
 */
export function keepSuggestions(editor: Editor, documentId: string): () => void {
  const left = leftNotes.get(documentId)
  leftNotes.delete(documentId)
  // Each editor has a schema of its own
  const adopt = (edit: NoteEdit): NoteEdit =>
    'nodes' in edit
      ? { ...edit, nodes: edit.nodes.map((node) => Node.fromJSON(editor.schema, node.toJSON())) }
      : edit
  if (left && !getPendingSuggestions(editor.state).length && left.content === contentOf(editor))
    addSuggestions(
      editor,
      left.suggestions.map((suggestion) => ({ ...suggestion, edits: suggestion.edits.map(adopt) })),
    )

  openNotes.add(editor)
  return () => {
    openNotes.delete(editor)
    const suggestions = getPendingSuggestions(editor.state)
    if (suggestions.length) leftNotes.set(documentId, { content: contentOf(editor), suggestions })
  }
}

/** For a session whose patient was removed or replaced: they were suggested for someone else. */
export function dropSuggestions(sessionId: string): void {
  const isOfSession = (suggestion: AskAiSuggestion) => suggestion.sessionId === sessionId
  for (const [documentId, { suggestions }] of leftNotes)
    if (suggestions.some(isOfSession)) leftNotes.delete(documentId)
  for (const editor of openNotes) {
    const ids = getPendingSuggestions(editor.state)
      .filter(isOfSession)
      .map(({ id }) => id)
    if (ids.length) dismissSuggestions(editor, ids)
  }
}
