// The documents service. `features/note` exports only the part that the first screen needs.

export { ChangedElsewhereError, refreshIfChangedElsewhere } from './changed-elsewhere'
export { fetchDocument, knownVersions, saveDocumentJson } from './document-json'
export { saveDocumentMarkdown } from './document-markdown'
export { sessionDocumentOf } from './document-record'
export { createNoteDocument } from './create-note'
export { deleteNoteDocument, renameNoteDocument } from './manage-notes'
export {
  contentFromJson,
  isLatestContent,
  readNoteContent,
  unsavedContentOf,
  type NoteContent,
} from './note-content'
export { fetchDocumentMarkdown, loadDocumentContent, readDocumentMarkdown } from './read-document'
export { fetchRecordDocument, ScribeRecordDocumentError, type RecordDocument } from './record-document'
export {
  awaitDocumentSaves,
  documentSaveQueue,
  finishWithdrawal,
  inSaveOrder,
  isDocumentSaving,
  saveMarkdownThenJson,
} from './saving/save-queue'
export { retrySaveLater } from './saving/save-retries'
export { publishedAtOf, withdrawPublished } from './withdrawal/unpublish'
export {
  discardUnsavedContent,
  hasFailedSave,
  hasUnsavedRequests,
  saveOutcomeChanged,
  unsavedRequestOf,
  type DocumentSaveRequest,
} from './saving/unsaved-requests'
