/** The bodies of the platform's REST endpoints. Members that are not named here pass through unchanged. */
import type { ToolCallPayload } from '../protocol/envelope'
import type { UserFeedback } from '../protocol/vocabulary'

/** The agent's greeting: a plain string, or text with suggested first questions. */
export type AgentGreeting =
  | string
  | { text?: string; suggestions?: { value?: string; label?: string; response?: string }[] }

export interface AgentConfig {
  initial_message?: AgentGreeting
  /** Values of `TIRSA_CONVERSATION`. Without the list everything is allowed. */
  allowed?: string[]
}

export interface StoredChatMessage {
  id: string
  content: string
  role: string
  /** Epoch seconds or milliseconds. */
  timestamp?: number
  elicitations?: { tool_id?: string; component?: string; input?: Record<string, unknown>; answer?: string }[]
}

export interface AgentSessionRecord {
  session_id: string
  user_id?: string
  initial_message?: AgentGreeting
  /** A notice for the user. */
  error?: { msg?: string }
  messages?: StoredChatMessage[]
}

export interface PastSessions {
  data?: AgentSessionRecord[]
}

export interface FeedbackRequest {
  sessionId: string
  messageId?: string
  feedback?: UserFeedback
  feedbackReason?: string
  feedbacks?: unknown[]
  npsBase5?: number
}

export interface ToolCallReply {
  _id: string
  ts: number
  data: ToolCallPayload
  error?: { msg?: string }
}

export interface TokenExchangeRequest {
  agent_id: string
  auth_token?: string
  refresh_token?: string
}

export interface TokenExchangeResponse {
  sess_token: string
  refresh_token: string
  user_id: string
  /** "user" for a signed-in user; anything else is a guest. */
  level: string
  /** Seconds. */
  expires_in: number
  userid_change_detected?: boolean
}

export interface VoiceOffer {
  sdp: string
  type: string
  pc_id: string | null
  request_data: { session_id: string; token: string }
}

export interface VoiceAnswer {
  sdp: string
  type: RTCSdpType
  pc_id: string
}
