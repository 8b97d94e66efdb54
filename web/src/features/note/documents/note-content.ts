import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { sessionOf, useAppStore, type SessionContent } from '@/core/store'
import { confirmVersion, fetchDocument, holdsEarlier, knownVersions } from './document-json'
import { sessionDocumentOf } from './document-record'
import { fetchDocumentMarkdown } from './read-document'
import { finishWithdrawal } from './saving/save-queue'
import { unsavedRequestOf } from './saving/unsaved-requests'

export type NoteContent =
  | { status: 'ready'; source: 'json'; initialJSON: JSONContent }
  | { status: 'ready'; source: 'markdown'; initialValue: string }
  /** The document was read, and nothing is stored. */
  | { status: 'empty' }
  | { status: 'error'; error: string }

const LOAD_FAILED: NoteContent = { status: 'error', error: 'Failed to load document' }

export const contentFromJson = (initialJSON: JSONContent): NoteContent => ({
  status: 'ready',
  source: 'json',
  initialJSON,
})

const contentFromMarkdown = (initialValue: string): NoteContent => ({
  status: 'ready',
  source: 'markdown',
  initialValue,
})

/** Local edits that have not reached the server yet. */
export function unsavedContentOf(documentId: string): NoteContent | undefined {
  const request = unsavedRequestOf(documentId)
  return request && (request.json ? contentFromJson(request.json) : contentFromMarkdown(request.markdown))
}

/** False if this page has since written or read different content for the document. */
export function isLatestContent(
  session: SessionContent | undefined,
  documentId: string,
  markdown = '',
): boolean {
  const latest = unsavedRequestOf(documentId)?.markdown ?? sessionDocumentOf(session, documentId)?.content
  return typeof latest !== 'string' || latest === markdown
}

/**
 * A document's latest content: unsaved edits, else the editor JSON, else the markdown. Never rejects. JSON
 * that fails `isReadable` falls back to the markdown, and is never treated as an empty note.
 */
export async function readNoteContent(
  sessionId: string,
  documentId: string,
  isReadable: (json: JSONContent) => boolean = () => true,
): Promise<NoteContent> {
  const unsaved = unsavedContentOf(documentId)
  if (unsaved) return unsaved
  void finishWithdrawal(sessionId, documentId)
  const { tiptapJson, presignedUrl, failed } = await fetchDocument(sessionId, documentId)
  if (failed) return LOAD_FAILED
  // The open note saves the latest version again
  if (isRecord(tiptapJson) && (await holdsEarlier(documentId, tiptapJson)))
    return contentFromJson(knownVersions.get(documentId)!.latest)
  // Also for a blank note, which another computer may fill
  confirmVersion(documentId, isRecord(tiptapJson) ? tiptapJson : { type: 'doc', content: [] })
  if (isRecord(tiptapJson) && isReadable(tiptapJson)) return contentFromJson(tiptapJson)

  const stored = presignedUrl ? await fetchDocumentMarkdown(sessionId, documentId, presignedUrl) : ''
  if (stored === null || (tiptapJson && !stored.trim())) return LOAD_FAILED
  const content = stored.trim()
    ? stored
    : (sessionDocumentOf(sessionOf(sessionId), documentId)?.content ?? '')
  useAppStore.getState().setSessionV2Document(sessionId, documentId, { content })
  return content.trim() ? contentFromMarkdown(content) : { status: 'empty' }
}
