import type { JSONContent } from '@tiptap/core'
import { tellDoctor } from '@/core/messages'
import { sessionOf, useAppStore } from '@/core/store'
import {
  createNoteDocument,
  documentSaveQueue,
  readDocumentMarkdown,
  readNoteContent,
  sessionDocumentOf,
  unsavedRequestOf,
} from '@/features/note/documents'
import { blocksToMarkdown } from '@/features/note/sections'
import { whenCreated } from '@/features/recording/engine'

export interface SourceNote {
  document_id: string
  document_name?: string | undefined
  get_url?: string | null
  /** Dates or drops what was true only in the other session. */
  adapt?: (note: JSONContent) => JSONContent
}

/**
 * Copies a note from any session into this one. Resolves to the copy's id, or shows a warning and resolves to
 * null.
 */
export async function copyNoteIntoSession(
  sessionId: string,
  sourceSessionId: string,
  note: SourceNote,
): Promise<string | null> {
  const store = useAppStore.getState()
  try {
    const { json, markdown } = await readSource(sourceSessionId, note)
    const targetId = await whenCreated(sessionId)
    const copy =
      targetId &&
      (await createNoteDocument(targetId, note.document_name || 'Note', 'notes', { skipStoreUpdate: true }))
    if (!targetId || !copy) throw new Error('The note could not be created')

    const documentId = copy.document_id
    // After a failed write the queue keeps the content, and the copy opens from that.
    if (json || markdown) await documentSaveQueue({ sessionId: targetId, documentId, json, markdown })
    if (!sessionDocumentOf(sessionOf(targetId), documentId))
      store.addSessionV2Document(targetId, { ...copy, content: markdown })
    return documentId
  } catch (error) {
    console.error('copyNoteIntoSession error:', error)
    tellDoctor({ sessionId, text: 'Failed to copy note. Please try again.' })
    return null
  }
}

/**
 * Either the JSON or the markdown is enough. Throws if neither is readable, so that a failed read is never
 * copied as an empty note.
 */
async function readSource(sessionId: string, { document_id, get_url, adapt }: SourceNote) {
  const content = await readNoteContent(sessionId, document_id)
  if (content.status === 'ready' && content.source === 'json') {
    const json = adapt?.(content.initialJSON) ?? content.initialJSON
    return { json, markdown: blocksToMarkdown(json.content ?? []) }
  }
  if (content.status === 'ready') return { markdown: content.initialValue }
  // Its markdown can't be adapted: another visit's or patient's vitals would pass for today's
  if (content.status === 'error' && adapt) throw new Error(content.error)
  const markdown =
    unsavedRequestOf(document_id)?.markdown ?? (await readDocumentMarkdown(sessionId, document_id, get_url))
  if (content.status === 'error' && !markdown) throw new Error(content.error)
  return { markdown: markdown ?? '' }
}
