import type { Editor } from '@tiptap/core'
import type { Fragment, Node as EditorNode } from '@tiptap/pm/model'
import type { MarkdownStorage } from 'tiptap-markdown'
import { htmlToMarkdownUnsanitized } from './html-to-markdown'

declare module '@tiptap/core' {
  interface Storage {
    markdown?: MarkdownStorage & { serializer: { serialize(content: EditorNode | Fragment): string } }
  }
}

/** Serialises the whole document: call it to save, never on each keystroke. */
export function editorMarkdown(editor: Editor): string {
  return editor.storage.markdown?.getMarkdown() ?? htmlToMarkdownUnsanitized(editor.getHTML())
}
