/*
 * Describes a session to a new chat, reading the app store at the moment of the call. One list of
 * readable notes, the fixed tabs followed by the session's documents, serves both for the snapshot
 * and for finding the open note. Note contents are added only when the note tools are off.
 */
import { NOTE_TOOLS_ENABLED } from '@/core/app-constants'
import { sessionOf, type SessionContent } from '@/core/store'
import { committedRawTranscript, FIXED_SESSION_TABS } from '@/features/note'
import { findContextDocument } from '@/features/recording/engine'
import { patientSummary } from '../tools/patient-summary'

export interface ReadableNote {
  id: string
  name: string
  kind: 'context' | 'transcript' | 'note'
  access: 'read' | 'write'
}

/** What a new chat starts with. It is sent to the agent platform as is, hence the snake case. */
export interface AskAiContextSnapshot {
  session_id: string
  patient: ReturnType<typeof patientSummary>
  transcript: string | null
  notes: (ReadableNote & { content?: string | null })[]
  active_note_id: string | null
}

/**
 * Without a session the fixed readable tabs are still listed.
 */
function readableNotes(session: SessionContent | undefined): ReadableNote[] {
  const tabs = FIXED_SESSION_TABS.flatMap((tab): ReadableNote[] =>
    tab.readable ? [{ id: tab.id, name: tab.name, kind: tab.id, access: 'read' }] : [],
  )
  const notes = (session?.documents ?? []).map(({ document_id: id, document_name }): ReadableNote => ({
    id,
    name: document_name || 'Note',
    kind: 'note',
    access: 'write',
  }))
  return [...tabs, ...notes]
}

/**
 * Undefined when the selected tab is not in the list, as with `records` in the tests.
 */
export const activeNoteOf = (session: SessionContent | undefined): ReadableNote | undefined =>
  readableNotes(session).find(({ id }) => id === session?.ui.selected_tab)

export function buildContextSnapshot(sessionId: string): AskAiContextSnapshot {
  const session = sessionOf(sessionId)
  const withContent = (note: ReadableNote) => {
    // The transcript's text already has its own member in the snapshot, so it is not repeated
    // here.
    if (note.kind === 'transcript') return note
    const document =
      note.kind === 'context'
        ? findContextDocument(sessionId)
        : session?.documents.find(({ document_id }) => document_id === note.id)
    // Null stands both for a document that was not found and for one whose content has not loaded.
    return { ...note, content: document?.content ?? null }
  }
  return {
    session_id: sessionId,
    patient: patientSummary(sessionId),
    transcript: committedRawTranscript(session)?.content?.trim() || null,
    // With its tools the assistant reads the notes itself, as they are at that moment
    notes: NOTE_TOOLS_ENABLED ? readableNotes(session) : readableNotes(session).map(withContent),
    active_note_id: activeNoteOf(session)?.id ?? null,
  }
}
