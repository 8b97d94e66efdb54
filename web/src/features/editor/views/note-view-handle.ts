import type { JSONContent } from '@tiptap/core'

export interface NoteViewHandle {
  /** Empty until the run has a document id. */
  getDocumentId(): string
  /** Undefined while the note is loading, or if it could not be read. */
  getMarkdown(): string | undefined
  getJson(): JSONContent | undefined
  /** Reads the editor at once, and writes only if something changed. True when the server has everything. */
  save(): Promise<boolean>
}

/** Every note view is a column that fills its container and scrolls itself. */
export const noteViewLayout = 'flex min-h-0 flex-1 flex-col overflow-x-hidden overflow-y-auto'
