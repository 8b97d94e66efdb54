import type { SessionContent, SessionDocument } from '@/core/store'

const LISTS = ['context', 'transcript', 'documents'] as const
/** What the doctor can change beside the documents. */
const EDITED = ['patient_details', 'session_config', 'session_context', 'conversation_id'] as const

const idsOf = (documents: SessionDocument[] = []) =>
  new Set(documents.map((document) => document.document_id))

/**
 * What was changed here while a session's details were in flight is newer than they are: documents that were made or
 * deleted, another patient, other settings. `asked` is the session as it was when its details were asked for.
 */
export function withLaterChanges<Loaded extends Pick<SessionContent, (typeof LISTS)[number]>>(
  loaded: Loaded,
  asked: SessionContent | undefined,
  known: SessionContent,
): Loaded {
  const documentsOf = (list: (typeof LISTS)[number]) => {
    const [before, now, answered] = [idsOf(asked?.[list]), idsOf(known[list]), idsOf(loaded[list])]
    return [
      ...loaded[list].filter(({ document_id: id }) => now.has(id) || !before.has(id)),
      ...known[list].filter(({ document_id: id }) => !before.has(id) && !answered.has(id)),
    ]
  }
  const edited = asked ? EDITED.filter((field) => known[field] !== asked[field]) : []
  return {
    ...loaded,
    ...Object.fromEntries(LISTS.map((list) => [list, documentsOf(list)])),
    ...Object.fromEntries(edited.map((field) => [field, known[field]])),
  }
}
