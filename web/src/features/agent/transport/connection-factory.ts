/*
 * Names the available transports and builds the requested one, so that callers depend only on
 * `BaseConnection`.
 */
import { ConnectionError } from '../errors'
import type { BaseConnection, ConnectionConfig } from './base-connection'
import { SSEConnection } from './sse-connection'
import { WebSocketConnection } from './websocket-connection'

/**
 * A runtime object as well as a type, since the client checks configured values against it.
 */
export const ConnectionType = { SOCKET: 'socket', HTTP_STREAM: 'http_stream' } as const
export type ConnectionType = (typeof ConnectionType)[keyof typeof ConnectionType]

export const ConnectionFactory = {
  /** The transport starts connecting at once: register its handlers before any `await`. */
  createConnection(type: ConnectionType, config: ConnectionConfig): BaseConnection {
    if (type === ConnectionType.SOCKET) return new WebSocketConnection(config)
    if (type === ConnectionType.HTTP_STREAM) return new SSEConnection(config)
    // Reached only by values that bypass the compiler, such as `'websocket'`.
    throw new ConnectionError(`Unsupported connection type: ${String(type)}`, { context: { type } })
  },
}
