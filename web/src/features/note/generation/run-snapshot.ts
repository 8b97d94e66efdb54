/*
 * Turns the agent's events into the state that views show of a run. `reduceAgentEvent` takes the
 * current snapshot and one event and returns the next snapshot, or the same object when the event
 * brings nothing usable. Messages and tool calls are matched by id: `including` adds a missing
 * entry and `changed` rewrites the matching one, both without touching the old list. The order of
 * run events isn't checked here, so a late `RUN_ERROR` would overwrite `finished`; the caller has
 * to stop at the end of the run.
 */
import { DEFAULT_AGENT_STATE, normaliseAgentState, type AgentNoteState } from './agent-state'
import { applyStatePatch } from './state-patch'

export interface AgentMessage {
  id: string
  role: string
  content: string
  done: boolean
}

interface AgentToolCall {
  id: string
  name: string
  args: string
  parent_message_id?: string | undefined
  result?: string
  /**
   * `ended` means that the call itself is complete but still has no result, which then makes it
   * `completed`.
   */
  status: 'streaming' | 'ended' | 'completed'
}

/** The state of a run that views read. Immutable: every change creates a new snapshot. */
export interface AgentRunSnapshot {
  state: AgentNoteState
  messages: AgentMessage[]
  toolCalls: AgentToolCall[]
  phase: 'idle' | 'connecting' | 'streaming' | 'finished' | 'error'
  error: string | null
  runId: string
}

export const IDLE_RUN_SNAPSHOT: AgentRunSnapshot = {
  state: DEFAULT_AGENT_STATE,
  messages: [],
  toolCalls: [],
  phase: 'idle',
  error: null,
  runId: '',
}

export const isRunActive = ({ phase }: AgentRunSnapshot) => phase === 'connecting' || phase === 'streaming'

/**
 * Events are parsed JSON cast to this type, not validated. Payloads are therefore `unknown`, and
 * the reducer tests their shape before it uses them.
 */
export type AgentEvent =
  | { type: 'RUN_STARTED' | 'RUN_FINISHED' }
  | { type: 'RUN_ERROR'; message?: string }
  | { type: 'STATE_SNAPSHOT'; snapshot?: unknown }
  | { type: 'STATE_DELTA'; delta?: unknown }
  | { type: 'MESSAGES_SNAPSHOT'; messages?: unknown }
  | { type: 'TEXT_MESSAGE_START' | 'TEXT_MESSAGE_END'; message_id: string; role?: string }
  | { type: 'TEXT_MESSAGE_CONTENT'; message_id: string; delta?: string }
  | { type: 'TOOL_CALL_START'; tool_call_id: string; tool_call_name?: string; parent_message_id?: string }
  | { type: 'TOOL_CALL_END' | 'TOOL_CALL_RESULT'; tool_call_id: string; content?: string }

export function reduceAgentEvent(run: AgentRunSnapshot, event: AgentEvent): AgentRunSnapshot {
  const { messages, toolCalls } = run
  switch (event.type) {
    case 'RUN_STARTED':
      return { ...run, phase: 'streaming' }
    case 'RUN_FINISHED':
      return { ...run, phase: 'finished' }
    case 'RUN_ERROR':
      return { ...run, phase: 'error', error: event.message ?? 'Stream error' }
    case 'STATE_SNAPSHOT':
      return { ...run, state: normaliseAgentState(event.snapshot) }
    case 'STATE_DELTA':
      // A delta builds on the current state, while a snapshot replaces it whole. A delta that
      // isn't a list leaves the run as it is.
      return Array.isArray(event.delta) ? { ...run, state: applyStatePatch(run.state, event.delta) } : run
    case 'MESSAGES_SNAPSHOT':
      return Array.isArray(event.messages) ? { ...run, messages: event.messages.map(wholeMessage) } : run
    case 'TEXT_MESSAGE_START':
      // A start for a known id keeps the existing message, so text that came before it isn't lost.
      return { ...run, messages: including(messages, newMessage(event.message_id, event.role)) }
    case 'TEXT_MESSAGE_CONTENT': {
      // Text may come before its start event, so the message is created here if needed.
      const known = including(messages, newMessage(event.message_id))
      const more = ({ content }: AgentMessage) => ({ content: content + (event.delta ?? '') })
      return { ...run, messages: changed(known, event.message_id, more) }
    }
    case 'TEXT_MESSAGE_END':
      return { ...run, messages: changed(messages, event.message_id, () => ({ done: true })) }
    case 'TOOL_CALL_START': {
      const { tool_call_id, tool_call_name, parent_message_id } = event
      const call = { ...newToolCall(tool_call_id, tool_call_name), parent_message_id }
      return { ...run, toolCalls: including(toolCalls, call) }
    }
    case 'TOOL_CALL_END': {
      // An end that arrives after the result changes nothing; otherwise `completed` would fall
      // back to `ended`.
      const end = ({ status }: AgentToolCall) => (status === 'streaming' ? { status: 'ended' as const } : {})
      return { ...run, toolCalls: changed(toolCalls, event.tool_call_id, end) }
    }
    case 'TOOL_CALL_RESULT': {
      // A result whose start was never seen is still recorded, under an empty name.
      const known = including(toolCalls, newToolCall(event.tool_call_id))
      const answered = () => ({ result: event.content ?? '', status: 'completed' as const })
      return { ...run, toolCalls: changed(known, event.tool_call_id, answered) }
    }
    default:
      // Log only the type: the rest may contain patient data.
      console.warn('[ag-ui] unhandled event', (event as { type?: unknown }).type)
      return run
  }
}

const newMessage = (id: string, role?: string): AgentMessage => ({
  id,
  role: role ?? 'assistant',
  content: '',
  done: false,
})

const newToolCall = (id: string, name?: string): AgentToolCall => ({
  id,
  name: name ?? '',
  args: '',
  status: 'streaming',
})

/**
 * Ids may come as numbers, and 1 becomes '1' so that later events with string ids can match. A
 * null entry or content that isn't text becomes an empty message rather than an exception.
 */
const wholeMessage = (given: { id?: string | number; role?: unknown; content?: unknown } | null) => ({
  id: String(given?.id ?? ''),
  role: typeof given?.role === 'string' ? given.role : 'assistant',
  content: typeof given?.content === 'string' ? given.content : '',
  done: true,
})

const including = <T extends { id: string }>(list: T[], entry: T) =>
  list.some(({ id }) => id === entry.id) ? list : [...list, entry]

/**
 * An unknown id changes no entry, though the list is still a new array.
 */
const changed = <T extends { id: string }>(list: T[], id: string, change: (entry: T) => Partial<T>) =>
  list.map((entry) => (entry.id === id ? { ...entry, ...change(entry) } : entry))
