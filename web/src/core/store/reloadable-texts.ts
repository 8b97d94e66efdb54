import { parseServiceTime } from '@common/service-time.ts'
import { isKnownOnlyHere } from './publish-status'
import type { PersistedState } from './restore'
import { isUnsaved } from './save-status'
import type { SessionContent, SessionDocument } from './session-types'

const DAY_MS = 86_400_000

const onScreen = new Set<string>()

/**
 * Keeps this session's texts in the persisted state, so that they survive an offline reload. Returns a function that
 * undoes this.
 */
export function markSessionOnScreen(sessionId: string): () => void {
  onScreen.add(sessionId)
  return () => void onScreen.delete(sessionId)
}

/** Empty if the page shows none. */
export const sessionOnScreen = (): string => [...onScreen].at(-1) ?? ''

export const isOnlyAnotherSessionOnScreen = (sessionId: string) =>
  onScreen.size > 0 && !onScreen.has(sessionId)

/**
 * Drops sessions that ended days ago, and the others' transcripts, notes and presigned URLs, which the service can send
 * again. Those of a busy day would fill the session storage, and serialising them once a second would slow down typing.
 */
export function withoutReloadableTexts(state: PersistedState): PersistedState {
  const current = [state.newSessionId, state.sessionV2Ongoing.recording_session_id]
  const sessions = Object.entries(state.sessionV2ContentById).flatMap(([id, session]) => {
    if (onScreen.has(id) || hasUnsavedText(session)) return [[id, session]]
    return isLongOver(session) && !current.includes(id) ? [] : [[id, withoutTexts(session)]]
  })
  return { ...state, sessionV2ContentById: Object.fromEntries(sessions) as Record<string, SessionContent> }
}

/** A program that runs for weeks would collect a thousand of them. They are read anew when they are opened. */
const isLongOver = ({ phase, user_status, error, created_at, documents }: SessionContent) =>
  phase === 'output' &&
  user_status === 'commit' &&
  !error &&
  !documents.some(({ publish }) => isKnownOnlyHere(publish)) &&
  Date.now() - (parseServiceTime(created_at)?.getTime() ?? Infinity) > DAY_MS

const hasUnsavedText = ({ ui }: SessionContent) => Object.values(ui.save_status_by_doc).some(isUnsaved)

const withoutTexts = (session: SessionContent): SessionContent => ({
  ...session,
  audio_amplitudes: [],
  context: session.context.map(withoutText),
  transcript: session.transcript.map(withoutText),
  documents: session.documents.map(withoutText),
})

const withoutText = (document: SessionDocument): SessionDocument => ({
  ...document,
  content: null,
  get_url: null,
  edit_url: null,
})
