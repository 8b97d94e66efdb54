/*
 * Wraps one editor and its activity tracker in a small imperative API. Content is read from and
 * written to the editor, while `blur` and `exec` go through the tracker, which keeps its own focus
 * and suppression state. Both setters end in the same schema check.
 */
import type { Editor, JSONContent } from '@tiptap/core'
import { editorMarkdown } from '../interchange/editor-markdown'
import { storedMarkdownToJson } from '../interchange/to-editor-json'
import { readableDocument } from '../schema/readable-document'
import type { ExecCommand } from './commands'
import type { EditorActivity } from './editor-activity'

interface NoteEditorInstance {
  getMarkdown(): string
  setMarkdown(markdown?: string): void
  /** Its attribute objects are the editor's own: copy them before changing anything. */
  getJSON(): JSONContent
  /** Throws for a document that the schema can't read, and leaves the editor as it is. */
  setJSON(json: JSONContent): void
  blur(): void
  exec: ExecCommand
}

export interface NoteEditorHandle {
  getInstance(): NoteEditorInstance | null
  getEditor(): Editor | null
}

export function createEditorHandle(editor: Editor | null, activity: EditorActivity): NoteEditorHandle {
  // Evaluated at each call, since a handle can outlive its editor: once that is destroyed, both
  // getters return null.
  const getEditor = () => (editor && !editor.isDestroyed ? editor : null)
  return {
    getEditor,
    getInstance() {
      const editor = getEditor()
      if (!editor) return null
      const setJSON = (json: JSONContent) => {
        const readable = readableDocument(json, editor.schema)
        if (!readable) throw new Error('The document does not fit the editor’s schema')
        editor.commands.setContent(readable)
      }
      return {
        getMarkdown: () => editorMarkdown(editor),
        // Markdown takes the same path as JSON, so this too throws if the converted document
        // doesn't fit.
        setMarkdown: (markdown) => setJSON(storedMarkdownToJson(markdown)),
        getJSON: () => editor.getJSON(),
        setJSON,
        blur: () => activity.blur(),
        exec: activity.exec,
      }
    },
  }
}
