/*
 * Defines the event names that the client emits, the codes that an error envelope can carry, and
 * the argument types of each event's listeners. The constants' values are the keys of
 * `AgentEventMap`, so a new event needs an entry in both. Error codes are a separate namespace:
 * the code 'session_not_found', for example, leads to the event 'session_inactive_message'.
 */
import type { ClientToolEvent } from '../client-tools/types'
import type { DisconnectionDetails } from '../transport/disconnection'
import type { AgentEnvelope, ToolCallPayload } from './envelope'

/** The events that the client emits to the application. */
export const TIRSA_REALTIME_EVENTS = {
  CONNECTED: 'connected',
  DISCONNECTED: 'disconnected',
  PROGRESS_MESSAGE: 'progress_message',
  MESSAGE_CHUNK: 'message_chunk',
  TIPS_MESSAGE: 'tips_message',
  END_OF_STREAM: 'end_of_stream',
  ERROR: 'error',
  TOOL_CALL: 'tool_call',
  AUDIO_TRANSCRIPT: 'audio_transcript',
  TOOL_START: 'tool_start',
  TOOL_END: 'tool_end',
  CLIENT_TOOL_CALL: 'client_tool_call',
  CLIENT_TOOL_PROGRESS: 'client_tool_progress',
  CLIENT_TOOL_RESULT: 'client_tool_result',
} as const

/** Events that start a recovery inside the client. The application may listen to them too. */
export const TIRSA_REALTIME_RESERVED_EVENTS = {
  SESSION_TOKEN_EXPIRED: 'session_expired',
  SESSION_INACTIVE: 'session_inactive_message',
  SESSION_NOT_OWNED: 'session_not_owned_message',
} as const

/** The `code` of an inbound "err" envelope. */
export const TIRSA_REALTIME_ERROR_CODES = {
  SESSION_INACTIVE: 'session_not_found',
  SESSION_TOKEN_EXPIRED: 'sess_token_expired',
  INVALID_EVENT: 'invalid_event',
  INVALID_CONTENT_TYPE: 'invalid_content',
  PARSING_ERROR: 'parsing',
  FILE_UPLOAD_INPROGRESS: 'file_upload_inprogress',
  TIMEOUT: 'timeout',
  SERVER_ERROR: 'server_error',
  SESSION_TOKEN_MISMATCH: 'session_token_mismatch',
  PROMPT_FETCH_ERROR: 'prompt_fetch_error',
  INVALID_FILE_REQUEST: 'invalid_file_request',
  SESSION_NOT_OWNED: 'session_not_owned',
} as const

/**
 * `timestamp` is optional because tool start and end events are emitted without one.
 */
export interface AgentEvent<Data> {
  data: Data
  messageId: string
  timestamp?: number
}

/** The arguments of each event's listeners. */
export interface AgentEventMap {
  /**
   * Each tuple is a listener's parameter list, so `[]` means that the listener is called without
   * arguments.
   */
  connected: []
  disconnected: [DisconnectionDetails]
  progress_message: [AgentEvent<{ text: string }>]
  message_chunk: [AgentEvent<{ text: string }>]
  tips_message: [AgentEvent<{ tips: unknown }>]
  end_of_stream: []
  /**
   * Listeners must tell the two apart: `raiseErrorEvent()` passes the whole envelope, whose code
   * is in `data`, not an `Error`.
   */
  error: [AgentEnvelope | Error]
  tool_call: [AgentEvent<ToolCallPayload>]
  audio_transcript: [AgentEvent<{ text: string }>]
  tool_start: [AgentEvent<{ name?: string }>]
  tool_end: [AgentEvent<{ name?: string }>]
  client_tool_call: [AgentEvent<ClientToolEvent>]
  client_tool_progress: [AgentEvent<ClientToolEvent>]
  client_tool_result: [AgentEvent<ClientToolEvent>]
  session_expired: []
  session_inactive_message: []
  /**
   * Unlike the two session events above, this one carries the envelope, and 'error' follows it.
   */
  session_not_owned_message: [AgentEnvelope]
}
