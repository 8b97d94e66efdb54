// Heavy: import it only from code that is loaded on demand.

export { copyWithSectionKey } from './blocks/section/section-editing'
export {
  SectionSelectionContext,
  useSectionSelection,
  type SectionSelection,
} from './blocks/section/section-selection'
export type { NoteEditorHandle } from './component/editor-handle'
export { TiptapWysiwygEditor, type TiptapWysiwygEditorProps } from './component/tiptap-wysiwyg-editor'
export {
  deleteNodeOrSection,
  moveCaretToNodeEnd,
  replaceNodeText,
  setNodeAttributes,
  userEdit,
} from './editing/transactions'
export { editorMarkdown } from './interchange/editor-markdown'
export { htmlToMarkdown } from './interchange/html-to-markdown'
export { sanitizeNoteHtml } from './interchange/sanitize-html'
export { htmlToEditorJson, markdownToEditorJson, storedMarkdownToJson } from './interchange/to-editor-json'
export { buildNoteEditorExtensions, noteSchema } from './schema/note-extensions'
export { readableDocument } from './schema/readable-document'
export { buildDefaultEditorExtensions, isHttpsUrl } from './schema/standard-extensions'
export { DocumentNoteView, type DocumentNoteViewProps } from './views/document-note-view'
export type { NoteViewHandle } from './views/note-view-handle'
export { useReloadRequest } from './views/stored-note'
export { StreamingNoteView, type StreamFinishResult } from './views/streaming-note-view'
export { loadDocument, useDocumentLoader, type DocumentLoadState } from './views/use-document-loader'
export { useNoteEditorRegistration } from './views/use-note-editor-registration'
