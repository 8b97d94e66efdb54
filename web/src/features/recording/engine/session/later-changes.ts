import type { SessionContent, SessionDocument } from '@/core/store'

const LISTS = ['context', 'transcript', 'documents'] as const
/** The fields that the doctor can change, apart from the documents. */
const EDITED = ['patient_details', 'session_config', 'session_context', 'conversation_id'] as const

type EditedField = (typeof EDITED)[number]

const saves = new Set<{ sessionId: string; field: EditedField }>()

/**
 * Call with the save of a change that is on screen already. Until it has ended, the service may answer with the earlier
 * value.
 */
export async function keepWhileSaving<T>(
  sessionId: string,
  field: EditedField,
  save: () => Promise<T>,
): Promise<T> {
  const running = { sessionId, field }
  saves.add(running)
  try {
    return await save()
  } finally {
    saves.delete(running)
  }
}

export const fieldsBeingSaved = (sessionId: string) =>
  [...saves].filter((save) => save.sessionId === sessionId).map(({ field }) => field)

const idsOf = (documents: SessionDocument[] = []) =>
  new Set(documents.map((document) => document.document_id))

/**
 * Local changes made while a session's details were loading win over the response: created or deleted
 * documents, the patient, the settings. `asked` is the session as it was when the request was sent, and `unsaved` names
 * the fields that were being saved then.
 */
export function withLaterChanges<Loaded extends Pick<SessionContent, (typeof LISTS)[number]>>(
  loaded: Loaded,
  asked: SessionContent | undefined,
  known: SessionContent,
  unsaved: EditedField[],
): Loaded {
  const documentsOf = (list: (typeof LISTS)[number]) => {
    const [before, now, answered] = [idsOf(asked?.[list]), idsOf(known[list]), idsOf(loaded[list])]
    return [
      ...loaded[list].filter(({ document_id: id }) => now.has(id) || !before.has(id)),
      ...known[list].filter(({ document_id: id }) => !before.has(id) && !answered.has(id)),
    ]
  }
  const edited = asked
    ? EDITED.filter((field) => known[field] !== asked[field] || unsaved.includes(field))
    : []
  return {
    ...loaded,
    ...Object.fromEntries(LISTS.map((list) => [list, documentsOf(list)])),
    ...Object.fromEntries(edited.map((field) => [field, known[field]])),
  }
}
