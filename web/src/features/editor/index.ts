// Heavy: import it only from code that is loaded on demand.

export { TiptapWysiwygEditor, type TiptapWysiwygEditorProps } from './component/tiptap-wysiwyg-editor'
export {
  deleteNodeOrSection,
  moveCaretToNodeEnd,
  replaceNodeText,
  setNodeAttributes,
  userEdit,
} from './editing/transactions'
export { buildNoteEditorExtensions, noteSchema } from './schema/note-extensions'
export { buildDefaultEditorExtensions, isHttpsUrl } from './schema/standard-extensions'
