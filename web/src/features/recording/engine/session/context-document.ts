import { singleFlightByKey } from '@common/single-flight.ts'
import { withAuthRetry } from '@/core/request'
import { newSessionDocument, sessionOf, useAppStore, type SessionDocument } from '@/core/store'
import { scribeService } from '../scribe-service'
import { loadSessionDetails } from './session-loader'

/** The session's Context document, which holds background information for its notes. */
export function findContextDocument(sessionId: string): SessionDocument | undefined {
  return sessionOf(sessionId)?.context.find((document) => document.document_type === 'context')
}

/** Running changes to the past sessions and files that the service reads together with that document. */
export const contextLinkChanges = new Set<Promise<unknown>>()

/** By session: saves at once what was typed in its Context tab, which waits for a pause in typing. Never rejects. */
export const contextSavers = new Map<string, () => Promise<unknown>>()

/** Returns the Context document's id, creating the document if needed; null on failure. */
export async function ensureContextDocument(sessionId: string): Promise<string | null> {
  if (!sessionId) return null
  return findContextDocument(sessionId)?.document_id ?? createContextDocument(sessionId)
}

const createContextDocument = singleFlightByKey(async (sessionId: string): Promise<string | null> => {
  // Another computer may have created it meanwhile, and only one is shown.
  await loadSessionDetails(sessionId).catch(() => null)
  const existing = findContextDocument(sessionId)
  if (existing) return existing.document_id
  const document_name = 'Context'
  const response = await withAuthRetry(
    () => scribeService.createDocument({ session_id: sessionId, document_name, type: 'context' }),
    'create context document',
  )
  const document_id = response.data?.document_id
  if (!response.ok || !document_id) return null
  // Loading the session's details may have added it meanwhile.
  if (findContextDocument(sessionId)?.document_id === document_id) return document_id
  useAppStore.getState().addSessionV2Document(
    sessionId,
    newSessionDocument({
      document_id,
      template_id: response.data?.template_id ?? '',
      document_name,
      document_type: 'context',
      edit_url: response.data?.presigned_url ?? null,
      publish_document_type: null,
    }),
  )
  return document_id
})
