import type {
  AudioChunk,
  ConnectionStatus,
  RecoveryReason,
  ToolInputHints,
  UserFeedback,
} from '@/features/agent'

export const ChatRole = { USER: 'user', ASSISTANT: 'assistant' } as const
export type ChatRole = (typeof ChatRole)[keyof typeof ChatRole]

export const RecordingStatus = {
  IDLE: 'idle',
  LISTENING: 'listening',
  ERROR: 'error',
  PROCESSING: 'processing',
  TRANSCRIBING: 'transcribing',
} as const
export type RecordingStatus = (typeof RecordingStatus)[keyof typeof RecordingStatus]

/** A `File` until the page is reloaded; after that only its description. */
export type SentFile = Pick<File, 'name' | 'type' | 'size'>

export interface ChatMessage {
  /** Not unique: a reply can be continued under the same id after a user message. */
  id: string
  role: ChatRole
  content: string
  /** The time of day, as it is shown. */
  timestamp?: string
  isStored: boolean
  files?: SentFile[]
  /** A question whose reply has not finished. The platform may not have stored it. */
  isUnanswered?: boolean
  /** Marks a voice message. The clip itself is not kept here. */
  audio?: Omit<AudioChunk, 'audio'>
  /** The keys of the elicitations shown under the message. */
  tool_keys?: string[]
  isResponseFromTool?: boolean
  userHint?: string
  toolCallStatus?: string
  feedback?: UserFeedback
  meta?: Record<string, unknown>
}

export type Fields = Record<string, unknown>

/** A form that the agent asks the user to fill in. */
export interface ElicitationEntry extends ToolInputHints {
  tool_id: string
  messageId: string
  component?: string
  /** Awaits the user's answer. */
  active: boolean
  /** Closed: its controls are read-only. */
  disabled: boolean
  /** What the component shows, such as its options. */
  input?: Fields
  /** The field values gathered so far. */
  server_input?: Fields
  required?: string[]
  /** The required fields that still have no value. */
  toolSelectionNames?: string[]
  /** Fields that are sent back grouped under this name. */
  mcp_meta_fields?: string[]
  /** The members of `server_input` that hold a one-time password. */
  otpFields?: string[]
  disp_toast_msg?: string
  /** Sent back to the agent with the answer. */
  tool_result?: Fields
  orientation?: string
  hide_show_more?: boolean
  send_to_llm?: boolean
  response_value?: { label: string }
  /** The answer stored with a past chat. */
  answer?: string
}

export type KeyedElicitation = ElicitationEntry & { tool_key: string }

export interface InitialMessage {
  text: string
  /** `response` is a canned answer, given without asking the agent. */
  suggestions: { value: string; label?: string; response?: string }[]
}

export interface AssistantErrorInfo {
  message: string
  description?: string
  code?: string
  reason?: RecoveryReason
  status?: number
}

export interface AssistantData {
  agentId: string
  /** The current agent session; empty while there is none. */
  sessionId: string
  userId: string
  level: string
  refreshToken: string
  sessToken: string
  context: object | null
  initialMessage: InitialMessage | null
  sessionInitialMessages: Record<string, InitialMessage>
  chats: Record<string, ChatMessage[]>
  connectionStatus: ConnectionStatus
  isStreaming: boolean
  /** The agent is working on a reply that has no text yet. */
  isWaitingForResponse: boolean
  progressMessage: string | null
  isLoadingSessionMessages: boolean
  recordingStatus: RecordingStatus
  recordingStream: MediaStream | null
  elicitationState: Record<string, ElicitationEntry>
  error: AssistantErrorInfo | null
  /** The credentials were rejected. */
  authExpired: boolean
  /** This chat cannot continue. */
  needsNewSession: boolean
  canRetry: boolean
}
