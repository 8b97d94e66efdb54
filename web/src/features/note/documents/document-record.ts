import type { SessionContent, SessionDocument } from '@/core/store'

/** A note, the context or a transcript, by its id. */
export function sessionDocumentOf(
  session: SessionContent | undefined,
  documentId: string,
): SessionDocument | undefined {
  const hasId = ({ document_id }: SessionDocument) => document_id === documentId
  return session?.documents.find(hasId) ?? session?.context.find(hasId) ?? session?.transcript.find(hasId)
}
