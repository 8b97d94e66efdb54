/** Maps each inbound envelope to the event that it emits. */
import {
  SOCKET_CONTENT_TYPES as CONTENT,
  type AgentEnvelope,
  type ToolCallPayload,
} from '../protocol/envelope'
import {
  TIRSA_REALTIME_ERROR_CODES as CODES,
  TIRSA_REALTIME_EVENTS as EVENTS,
  TIRSA_REALTIME_RESERVED_EVENTS as RESERVED,
} from '../protocol/events'
import type { BaseConnection } from '../transport/base-connection'

type Emitter = Pick<BaseConnection, 'emit'>

/**
 * The envelope's `_id` and `ts` reach listeners as `messageId` and `timestamp`, so listeners never
 * see the wire names.
 */
const eventOf = <Data>({ _id, ts }: AgentEnvelope, data: Data) => ({ data, messageId: _id, timestamp: ts })

/**
 * A missing or non-string value becomes '', which lets callers treat "absent" and "empty" with one
 * truthiness test.
 */
function textOf({ data }: AgentEnvelope, key = 'text'): string {
  return typeof data?.[key] === 'string' ? data[key] : ''
}

function raiseText(
  target: Emitter,
  event: 'message_chunk' | 'progress_message' | 'audio_transcript',
  envelope: AgentEnvelope,
  text = textOf(envelope),
): void {
  // An envelope without usable text emits nothing, so listeners can append each chunk unchecked.
  if (text) target.emit(event, eventOf(envelope, { text }))
}

function raiseToolCall(target: Emitter, envelope: AgentEnvelope): void {
  // Dropped without an event unless both ids are present. Only `tool_id` is tested; the cast takes
  // the rest of the payload as it came.
  if (envelope._id && envelope.data?.['tool_id'])
    target.emit(EVENTS.TOOL_CALL, eventOf(envelope, { ...envelope.data } as unknown as ToolCallPayload))
}

export function raiseChatEvent(target: Emitter, envelope: AgentEnvelope): void {
  if (envelope.ct === CONTENT.TEXT) raiseText(target, EVENTS.MESSAGE_CHUNK, envelope)
  else if (envelope.ct === CONTENT.AUDIO_TRANSCRIPT) raiseText(target, EVENTS.AUDIO_TRANSCRIPT, envelope)
  else if (envelope.ct === CONTENT.TOOL_CALL) raiseToolCall(target, envelope)
}

/** Returns false for a content type that a stream must not carry. */
export function raiseStreamEvent(target: Emitter, envelope: AgentEnvelope): boolean {
  const { ct, data } = envelope
  if (ct === CONTENT.TEXT) {
    const progress = textOf(envelope, 'progress_msg')
    // Progress wins: an envelope with both `progress_msg` and `text` emits only the progress
    // message.
    if (progress) raiseText(target, EVENTS.PROGRESS_MESSAGE, envelope, progress)
    else raiseText(target, EVENTS.MESSAGE_CHUNK, envelope)
  } else if (ct === CONTENT.TIPS) {
    if (data?.['tips']) target.emit(EVENTS.TIPS_MESSAGE, eventOf(envelope, { tips: data['tips'] }))
  } else if (ct === CONTENT.TOOL_START || ct === CONTENT.TOOL_END) {
    // The content type doubles as the event name, because 'tool_start' and 'tool_end' are spelled
    // alike in both constants. Changing either spelling breaks this.
    target.emit(ct, { data: data ?? {}, messageId: envelope._id || String(Date.now()) })
  } else if (ct === CONTENT.TOOL_CALL) raiseToolCall(target, envelope)
  else return false
  // True means that the type is known, not that something was emitted: a text envelope with no
  // text also ends here.
  return true
}

export function raiseErrorEvent(target: Emitter, envelope: AgentEnvelope): void {
  const code = textOf(envelope, 'code')
  // These two codes return early, so 'error' is not emitted for them. A session that is not owned
  // emits both its reserved event and 'error'.
  if (code === CODES.SESSION_INACTIVE) return target.emit(RESERVED.SESSION_INACTIVE)
  if (code === CODES.SESSION_TOKEN_EXPIRED) return target.emit(RESERVED.SESSION_TOKEN_EXPIRED)
  if (code === CODES.SESSION_NOT_OWNED) target.emit(RESERVED.SESSION_NOT_OWNED, envelope)
  else console.error('[agent] error from socket', code, textOf(envelope, 'msg') || 'Socket error received')
  target.emit(EVENTS.ERROR, envelope)
}
