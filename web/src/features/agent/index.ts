/** The agent platform client. Start with `TirsaSDK`. */
export { TirsaSDK } from './tirsa-sdk'
export type { TirsaSDKConfig } from './session/config'

export * from './client-tools'
export * from './errors'
export * from './protocol/events'
export * from './protocol/vocabulary'
export {
  IsValidSocketMesssage,
  SOCKET_CONTENT_TYPES,
  SOCKET_CONTENT_TYPES as TIRSA_MESSAGE_TYPES,
  SOCKET_EVENTS,
  type AgentEnvelope,
  type PresignedUploadTarget,
  type ToolCallPayload,
  type ToolInputHints,
} from './protocol/envelope'

export type { OutgoingMessage } from './messages/chat-envelope'
export { MAX_FILE_SIZE } from './messages/file-manager'
export { MessageManager } from './messages/message-manager'

export { HttpClient } from './rest/http-client'
export { prefetchAgentConfig, prefetchTokenExchange } from './rest/prefetch'
export type * from './rest/records'
export { ResourceManager } from './rest/resource-manager'
export { Auth, Config, Session, ToolCall } from './rest/resources'

export { BaseConnection, ConnectionStatus } from './transport/base-connection'
export { ConnectionFactory, ConnectionType } from './transport/connection-factory'
export { DisconnectionReason, type DisconnectionDetails } from './transport/disconnection'
export { SSEConnection } from './transport/sse-connection'
export { WebSocketConnection } from './transport/websocket-connection'

export type { AudioChunk } from './voice/audio-manager'
export { VOICE_AGENT_EVENTS } from './voice/voice-agent'
export { VOICE_AGENT_STATE } from './voice/voice-turns'
