/*
 * Fills in document contents that the store lacks and tells when that is done. A loaded document
 * leaves the missing list through the store, while one that could not be read stays there and is
 * covered by its finished id.
 */
import { useEffect, useRef, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { sessionOf, useAppStore, useSession, type SessionContent, type SessionDocument } from '@/core/store'
import { committedRawTranscript, fetchDocumentMarkdown, loadDocumentContent } from '@/features/note'

/**
 * Covers the transcript and context documents as well as the notes. An empty string counts as
 * content; only null is missing.
 */
function documentsWithoutContent(session: SessionContent | undefined): SessionDocument[] {
  if (!session) return []
  const transcript = committedRawTranscript(session)
  return [...(transcript ? [transcript] : []), ...session.documents, ...session.context].filter(
    ({ status, content }) => status === 'success' && content === null,
  )
}

async function loadContent(sessionId: string, document: SessionDocument): Promise<void> {
  if (document.document_type === 'transcript') return loadDocumentContent(sessionId, document)
  const id = document.document_id
  const content = await fetchDocumentMarkdown(sessionId, id, document.get_url)
  // A save in the meantime is newer than what was read
  const isStillMissing = documentsWithoutContent(sessionOf(sessionId)).some(
    ({ document_id }) => document_id === id,
  )
  // The store is checked again after the read, and a null result is not written.
  if (content !== null && isStillMissing)
    useAppStore.getState().setSessionV2Document(sessionId, id, { content })
}

/** While enabled, loads each document of the session that has no content, once. A failed load counts as done. */
export function useDocumentsLoaded(sessionId: string, isEnabled: boolean): boolean {
  const missing = useSession(sessionId, useShallow(documentsWithoutContent))
  // A ref, because the next run of the effect must see a started id at once and no render depends
  // on it.
  const startedIds = useRef(new Set<string>())
  const [finishedIds, setFinishedIds] = useState<ReadonlySet<string>>(new Set())

  useEffect(() => {
    for (const document of isEnabled ? missing : []) {
      const id = document.document_id
      if (startedIds.current.has(id)) continue
      startedIds.current.add(id)
      const finish = () => setFinishedIds((ids) => new Set(ids).add(id))
      // Success and failure both finish the document, so a failed load cannot block the chat.
      loadContent(sessionId, document).then(finish, finish)
    }
  }, [sessionId, isEnabled, missing])

  // True at once when nothing is missing. While disabled, a missing document that was never
  // started keeps this false.
  return missing.every(({ document_id }) => finishedIds.has(document_id))
}
