import { sessionOf, type SessionContent, type SessionDocument } from '@/core/store'

/** The tabs that every session has. `readable` says whether the assistant may read the tab as a document. */
export const FIXED_SESSION_TABS = [
  { id: 'records', name: 'Records', readable: false },
  { id: 'context', name: 'Session Context', readable: true },
  { id: 'transcript', name: 'Transcript', readable: true },
] as const

type FixedSessionTab = (typeof FIXED_SESSION_TABS)[number]

/** The fixed tab with this id, or the one that shows the document with this id. */
export function fixedTabForDocument(sessionId: string, id: string): FixedSessionTab | undefined {
  const session = sessionOf(sessionId)
  const shows = (tab: FixedSessionTab) =>
    tab.id !== 'records' && session?.[tab.id].some(({ document_id }) => document_id === id)
  return FIXED_SESSION_TABS.find((tab) => tab.id === id) ?? FIXED_SESSION_TABS.find(shows)
}

/** "raw" is the language that was spoken. */
export const transcriptLanguage = ({ lang }: SessionDocument) => lang || 'raw'

export const rawTranscript = (session: SessionContent | undefined) =>
  session?.transcript.find((entry) => transcriptLanguage(entry) === 'raw')

/** The transcript in the selected language, else the first one. */
export function transcriptOnDisplay(session: SessionContent | undefined): SessionDocument | undefined {
  const selected = session?.ui.selected_transcript_lang
  return session?.transcript.find((entry) => transcriptLanguage(entry) === selected) ?? session?.transcript[0]
}

/** The finished transcript of a session that has been processed. */
export function committedRawTranscript(session: SessionContent | undefined): SessionDocument | undefined {
  if (session?.phase !== 'output' || session.user_status !== 'commit') return undefined
  const transcript = rawTranscript(session)
  return transcript?.status === 'success' ? transcript : undefined
}

/** Whether notes can be made from a transcript. One that is not loaded yet is assumed to have text. */
export const hasSuccessfulTranscript = (transcripts: readonly SessionDocument[] = []): boolean =>
  transcripts.some(({ status, content }) => status === 'success' && content?.trim() !== '')
