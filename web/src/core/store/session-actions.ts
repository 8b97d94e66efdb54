/*
 * Builds the actions that change one session's content, documents and UI state inside
 * `sessionV2ContentById`. Changes are made from the inside out: a document or UI map first, then
 * the session, then the map of sessions. Where a level has nothing new, `merged` returns its old
 * object, so that an action without effect ends as a patch that notifies nobody.
 */
import { merged, type Change } from './change'
import { defaultSessionContent } from './defaults'
import type { SessionContent, SessionDocument, SessionUiState } from './session-types'
import type { SessionActions } from './state'

const DOCUMENT_LISTS = ['context', 'transcript', 'documents'] as const

function listFor(document: SessionDocument): (typeof DOCUMENT_LISTS)[number] {
  const type = document.document_type
  return type === 'context' || type === 'transcript' ? type : 'documents'
}

/**
 * Runs `next` on all three lists. It must return the list it was given when nothing changed, or
 * `merged` would see a new array and replace the session.
 */
function withDocuments(
  content: SessionContent,
  next: (list: SessionDocument[]) => SessionDocument[],
): SessionContent {
  return merged(content, Object.fromEntries(DOCUMENT_LISTS.map((list) => [list, next(content[list])])))
}

/** Every action except `setSessionV2Content` does nothing if the session is not in the store. */
export function sessionActions(change: Change): SessionActions {
  const changeSession = (sessionId: string, next: (content: SessionContent) => SessionContent) =>
    change(({ sessionV2ContentById: all }) => {
      const content = all[sessionId]
      // The empty patch keeps a late answer from bringing back a session that was cleared
      // meanwhile.
      return content ? { sessionV2ContentById: merged(all, { [sessionId]: next(content) }) } : {}
    })

  const changeUi = (sessionId: string, next: (ui: SessionUiState) => Partial<SessionUiState>) =>
    changeSession(sessionId, (content) => merged(content, { ui: merged(content.ui, next(content.ui)) }))

  return {
    setSessionV2Content: (sessionId, patch) =>
      change(({ sessionV2ContentById: all }) => {
        // An unknown session is created, even by an empty patch.
        const base = all[sessionId] ?? defaultSessionContent()
        // A function must return the complete content. An object is merged one level deep, so a
        // `ui` in it replaces the old one whole.
        const content = typeof patch === 'function' ? patch(base) : merged(base, patch)
        return { sessionV2ContentById: merged(all, { [sessionId]: content }) }
      }),

    setSessionV2Document: (sessionId, documentId, patch) =>
      changeSession(sessionId, (content) =>
        withDocuments(content, (list) => {
          const next = list.map((one) => (one.document_id === documentId ? merged(one, patch) : one))
          // `map` always makes a new array, so the entries are compared to keep the old one.
          return next.every((one, index) => one === list[index]) ? list : next
        }),
      ),

    addSessionV2Document: (sessionId, document) =>
      changeSession(sessionId, (content) => {
        // The id isn't looked up first, so adding the same document twice lists it twice.
        const list = listFor(document)
        return { ...content, [list]: [...content[list], document] }
      }),

    removeSessionV2Document: (sessionId, documentId) =>
      changeSession(sessionId, (content) =>
        withDocuments(content, (list) => {
          const rest = list.filter((document) => document.document_id !== documentId)
          return rest.length === list.length ? list : rest
        }),
      ),

    setSessionV2Ui: (sessionId, patch) => changeUi(sessionId, () => patch),

    setTranscriptLangLoading: (sessionId, lang, loading) =>
      changeUi(sessionId, (ui) => ({
        transcript_loading: merged(ui.transcript_loading, { [lang]: loading }),
      })),

    setDocLoadStatus: (sessionId, documentId, status) =>
      changeUi(sessionId, (ui) => ({
        load_status_by_doc: merged(ui.load_status_by_doc, { [documentId]: status }),
      })),

    setDocSaveStatus: (sessionId, documentId, status) =>
      changeUi(sessionId, (ui) => ({
        save_status_by_doc: merged(ui.save_status_by_doc, { [documentId]: status }),
      })),

    clearSessionV2Content: (sessionId) =>
      change(({ sessionV2ContentById: all }) => {
        if (!(sessionId in all)) return {}
        // Only the content goes; `newSessionId` and `sessionV2Ongoing` are not touched.
        const { [sessionId]: _removed, ...rest } = all
        return { sessionV2ContentById: rest }
      }),
  }
}
