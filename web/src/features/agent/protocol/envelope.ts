/** The wire format: everything exchanged in a live agent session is one of these envelopes, as JSON. */

export const SOCKET_EVENTS = {
  PING: 'ping',
  PONG: 'pong',
  CHAT: 'chat',
  STREAM: 'stream',
  AUTH: 'auth',
  END_OF_STREAM: 'eos',
  SYNC: 'sync',
  ERROR: 'err',
  CONNECTION_ESTABLISHED: 'conn',
} as const

export const SOCKET_CONTENT_TYPES = {
  TEXT: 'text',
  AUDIO: 'audio',
  FILE: 'file',
  TOOL_CALL: 'tool',
  TIPS: 'tips',
  AUDIO_TRANSCRIPT: 'audio_transcript',
  TOOL_START: 'tool_start',
  TOOL_END: 'tool_end',
  MCP: 'mcp',
} as const

type SocketEvent = (typeof SOCKET_EVENTS)[keyof typeof SOCKET_EVENTS]
export type SocketContentType = (typeof SOCKET_CONTENT_TYPES)[keyof typeof SOCKET_CONTENT_TYPES]

export interface AgentEnvelope {
  ev: string
  ct?: string
  /** Inbound: the id that groups the parts of one reply. Outbound: a timestamp, so not unique. */
  _id: string
  ts: number
  data?: Record<string, unknown>
}

export interface PresignedUploadTarget {
  id: string
  url: string
  /** With fields the file is posted as a multipart form; without, it is sent as a raw PUT. */
  fields?: Record<string, string>
}

/** A tool call of the agent that asks the user for input. */
export interface ToolCallPayload {
  tool_id: string
  details?: {
    component?: string
    status?: string
    input?: Record<string, unknown>
    _meta?: {
      tool_result?: Record<string, unknown>
      disp_toast_msg?: string
      disp_message?: string
      user_hint?: string
      orientation?: string
      mcp_meta_fields?: string[]
      schema?: { required?: string[]; properties?: Record<string, ToolInputHints> }
    }
  }
}

export interface ToolInputHints {
  pattern?: string
  minLength?: number
  maxLength?: number
  type?: string
  description?: string
}

export function createEnvelope(ev: SocketEvent, data?: object, ct?: SocketContentType): AgentEnvelope {
  const now = Date.now()
  return { ev, ...(ct && { ct }), _id: String(now), ts: now, ...(data && { data: { ...data } }) }
}

/** Whether the platform may send this kind of envelope. */
export const IsValidSocketMesssage = ({ ev }: Pick<AgentEnvelope, 'ev'>): boolean =>
  ev !== SOCKET_EVENTS.AUTH && Object.values<string>(SOCKET_EVENTS).includes(ev)
