/*
 * Registers an editor under its session and document for as long as the component is mounted, and
 * does nothing without a document id. The entry looks the editor up through the ref at each call,
 * so it may be registered before the editor exists.
 */
import { useEffect, type RefObject } from 'react'
import { useLatest } from '@/core/ui'
import { registerOpenEditor } from '@/features/note'
import type { NoteEditorHandle } from '../component/editor-handle'

/** Makes an open editor reachable for the workspace and the assistant. */
export function useNoteEditorRegistration(
  sessionId: string,
  documentId: string | null | undefined,
  editorRef: RefObject<NoteEditorHandle | null>,
  save: () => Promise<boolean>,
  lacksStoredText = false,
): void {
  // Lets `save` change on every render without registering the editor again.
  const latestSave = useLatest(save)
  useEffect(() => {
    if (!documentId) return undefined
    const getEditor = () => editorRef.current?.getEditor() ?? null
    return registerOpenEditor(sessionId, {
      documentId,
      lacksStoredText,
      getEditor,
      isEditable: () => getEditor()?.isEditable ?? false,
      save: () => latestSave.current(),
    })
  }, [sessionId, documentId, editorRef, latestSave, lacksStoredText])
}
