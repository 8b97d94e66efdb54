import type { NoteSection } from '../sections'

/** The note state that the agent streams while it generates. */
export interface AgentNoteState {
  template_id: string
  /** The session id. */
  txn_id: string
  /** Empty until the service assigns one. */
  document_id: string
  transcript: string
  sections: NoteSection[]
  /** The names of sections that the consultation said nothing about. */
  omitted_sections: string[]
  /** A tool call that waits for the doctor. */
  pending_tool_call_id: string | null
}

export const DEFAULT_AGENT_STATE: AgentNoteState = {
  template_id: '',
  txn_id: '',
  document_id: '',
  transcript: '',
  sections: [],
  omitted_sections: [],
  pending_tool_call_id: null,
}

export function normaliseAgentState(value: unknown): AgentNoteState {
  const given = (typeof value === 'object' ? (value ?? {}) : {}) as Partial<AgentNoteState>
  return {
    template_id: given.template_id ?? '',
    txn_id: given.txn_id ?? '',
    document_id: given.document_id ?? '',
    transcript: given.transcript ?? '',
    sections: Array.isArray(given.sections) ? given.sections : [],
    omitted_sections: Array.isArray(given.omitted_sections) ? given.omitted_sections : [],
    pending_tool_call_id: given.pending_tool_call_id ?? null,
  }
}

/** For a finished run. The agent may leave out a section's last status, and the note would say "waiting" for good. */
export const withoutOpenSections = (state: AgentNoteState): AgentNoteState => ({
  ...state,
  sections: state.sections.map((section) =>
    ['pending', 'extracting'].includes(section?.status?.state ?? 'pending')
      ? { ...section, status: { ...section.status, state: 'ready' } }
      : section,
  ),
})
