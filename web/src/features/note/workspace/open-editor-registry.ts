import type { Editor } from '@tiptap/core'

/** How the workspace and the assistant reach a note that is open. */
export interface EditorHandle {
  documentId: string
  /** The stored text could not be read, so the editor holds only what was typed since. */
  lacksStoredText?: boolean
  /** Call before each use: the editor may have been destroyed. */
  getEditor(): Editor | null
  isEditable(): boolean
  save(): Promise<boolean>
}

const openEditorRegistry = new Map<string, Map<string, EditorHandle>>()

/** Replaces the document's earlier handle. The returned function unregisters only this one. */
export function registerOpenEditor(sessionId: string, handle: EditorHandle): () => void {
  const handles = openEditorRegistry.get(sessionId) ?? new Map<string, EditorHandle>()
  openEditorRegistry.set(sessionId, handles.set(handle.documentId, handle))
  return () => {
    if (handles.get(handle.documentId) !== handle) return
    handles.delete(handle.documentId)
    if (!handles.size) openEditorRegistry.delete(sessionId)
  }
}

export function getOpenEditor(sessionId: string, documentId: string): EditorHandle | null {
  return openEditorRegistry.get(sessionId)?.get(documentId) ?? null
}

export function findOpenEditorByEditor(editor: Editor): EditorHandle | null {
  const handles = [...openEditorRegistry.values()].flatMap((ofSession) => [...ofSession.values()])
  return handles.find((handle) => handle.getEditor() === editor) ?? null
}
