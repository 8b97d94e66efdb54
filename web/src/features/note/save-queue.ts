import type { JSONContent } from '@tiptap/core'
import { SerialQueue } from '@common/serial-queue.ts'
import { sessionOf, useAppStore } from '@/core/store'
import { setLastSavedAt } from '@/features/recording/engine'
import { saveDocumentJson } from './document-json'
import { saveDocumentMarkdown } from './document-markdown'

export interface DocumentSaveRequest {
  sessionId: string
  documentId: string
  /** Under which the outcome is recorded in the session; the document's id without it. */
  statusKey?: string | undefined
  json?: JSONContent | undefined
  markdown: string
  /** What the doctor has typed meanwhile is not in this save, and still counts as unsaved after it. */
  preserveTyping?: boolean
}

const queues = new Map<string, SerialQueue>()

/** Saves a note after its earlier saves have ended. True when both of its forms were written; it never rejects. */
export async function documentSaveQueue(request: DocumentSaveRequest): Promise<boolean> {
  const { sessionId, documentId, statusKey = documentId, preserveTyping = false } = request
  if (!documentId) return false
  const queue = queues.get(documentId) ?? new SerialQueue()
  queues.set(documentId, queue)
  return queue.run(async () => {
    const isSaved = await save(request).catch(() => false)
    const staysTyping = preserveTyping && sessionOf(sessionId)?.ui.save_status_by_doc[statusKey] === 'typing'
    if (!staysTyping)
      useAppStore.getState().setDocSaveStatus(sessionId, statusKey, isSaved ? 'synced' : 'error')
    return isSaved
  })
}

async function save({ sessionId, documentId, json, markdown }: DocumentSaveRequest): Promise<boolean> {
  const editUrl = sessionOf(sessionId)?.documents.find((one) => one.document_id === documentId)?.edit_url
  const written = await Promise.all([
    !json || saveDocumentJson(sessionId, documentId, json),
    saveDocumentMarkdown(sessionId, documentId, markdown, editUrl),
  ])
  if (written.includes(false)) return false
  const last_saved_at = Math.floor(Date.now() / 1000)
  setLastSavedAt(documentId, last_saved_at)
  useAppStore.getState().setSessionV2Document(sessionId, documentId, { content: markdown, last_saved_at })
  return true
}
