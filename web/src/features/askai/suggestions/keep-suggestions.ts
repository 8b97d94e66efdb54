import type { Editor } from '@tiptap/core'
import { Node } from '@tiptap/pm/model'
import { StepMap } from '@tiptap/pm/transform'
import { parseJson } from '@common/parse-json.ts'
import { getStorage } from '@/core/platform'
import { addLocalDataCleaner } from '@/core/request'
import { addSuggestions, dismissSuggestions } from './engine'
import { remapSuggestion } from './guards'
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

/** The empty entry that Enter starts is gone when the note is opened again. Undefined after any other change. */
function removalSince(content: string, { doc }: Editor['state']): StepMap | undefined {
  const left = Node.fromJSON(doc.type.schema, JSON.parse(content))
  const start = left.content.findDiffStart(doc.content)
  if (start === null) return StepMap.empty
  const isRemoval = left.content.findDiffEnd(doc.content)!.b <= start
  return isRemoval ? new StepMap([start, left.content.size - doc.content.size, 0]) : undefined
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
  const removal = left && removalSince(left.content, editor.state)
  if (removal && !getPendingSuggestions(editor.state).length)
    addSuggestions(
      editor,
      left.suggestions.flatMap((suggestion) => {
        const adopted = { ...suggestion, edits: suggestion.edits.map(adopt) }
        return remapSuggestion(adopted, removal, editor.state.doc, false) ?? []
      }),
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
