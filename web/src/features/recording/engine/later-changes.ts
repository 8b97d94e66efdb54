import type { SessionContent, SessionDocument } from '@/core/store'

const LISTS = ['context', 'transcript', 'documents'] as const
/** The fields that the doctor can change, apart from the documents. */
const EDITED = ['patient_details', 'session_config', 'session_context', 'conversation_id'] as const

const idsOf = (documents: SessionDocument[] = []) =>
  new Set(documents.map((document) => document.document_id))

/**
 * Local changes made while a session's details were loading win over the response: created or deleted
 * documents, the patient, the settings. `asked` is the session as it was when the request was sent.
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
