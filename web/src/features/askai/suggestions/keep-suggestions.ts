import type { Editor } from '@tiptap/core'
import { Node } from '@tiptap/pm/model'
import { parseJson } from '@common/parse-json.ts'
import { getStorage } from '@/core/platform'
import { addLocalDataCleaner } from '@/core/request'
import { addSuggestions, dismissSuggestions } from './engine'
import { getPendingSuggestions } from './plugin'
import type { AskAiSuggestion, NoteEdit } from './types'

interface LeftNote {
  content: string
  /** Without the editor's schema: their nodes are JSON. */
  suggestions: readonly AskAiSuggestion[]
}

const KEY = 'ask-ai-suggestions'

const openNotes = new Map<Editor, string>()

/** By document id. The chat goes on saying that they can be accepted. */
const leftNotes = new Map<string, LeftNote>(takeStored())

function takeStored(): [string, LeftNote][] {
  const { session } = getStorage()
  const stored = parseJson(session.get(KEY) ?? '')
  session.remove(KEY)
  return (stored ?? []) as [string, LeftNote][]
}

function storeForReload(): void {
  for (const [editor, documentId] of openNotes) leave(editor, documentId)
  if (leftNotes.size) getStorage().session.set(KEY, JSON.stringify([...leftNotes]))
}
window.addEventListener('pagehide', storeForReload)

addLocalDataCleaner(() => {
  leftNotes.clear()
  window.removeEventListener('pagehide', storeForReload)
})

const contentOf = (editor: Editor) => JSON.stringify(editor.state.doc.toJSON())

function leave(editor: Editor, documentId: string): void {
  const suggestions = getPendingSuggestions(editor.state)
  if (!suggestions.length) return
  const plain = JSON.parse(JSON.stringify(suggestions)) as AskAiSuggestion[]
  leftNotes.set(documentId, { content: contentOf(editor), suggestions: plain })
}

/**
 * Gives an opened note back the suggestions that were pending when the doctor left it, unless it has changed since.
 * Returns the function that keeps them when the note closes.
 */
export function keepSuggestions(editor: Editor, documentId: string): () => void {
  const left = leftNotes.get(documentId)
  leftNotes.delete(documentId)
  const adopt = (edit: NoteEdit): NoteEdit =>
    'nodes' in edit ? { ...edit, nodes: edit.nodes.map((node) => Node.fromJSON(editor.schema, node)) } : edit
  if (left && !getPendingSuggestions(editor.state).length && left.content === contentOf(editor))
    addSuggestions(
      editor,
      left.suggestions.map((suggestion) => ({ ...suggestion, edits: suggestion.edits.map(adopt) })),
    )

  openNotes.set(editor, documentId)
  return () => {
    openNotes.delete(editor)
    leave(editor, documentId)
  }
}

/** For a session whose patient was removed or replaced: they were suggested for someone else. */
export function dropSuggestions(sessionId: string): void {
  const isOfSession = (suggestion: AskAiSuggestion) => suggestion.sessionId === sessionId
  for (const [documentId, { suggestions }] of leftNotes)
    if (suggestions.some(isOfSession)) leftNotes.delete(documentId)
  for (const editor of openNotes.keys()) {
    const ids = getPendingSuggestions(editor.state)
      .filter(isOfSession)
      .map(({ id }) => id)
    if (ids.length) dismissSuggestions(editor, ids)
  }
}
