/*
 * Carries an agent session over one WebSocket, which starts connecting in the constructor.
 * Incoming frames go to the base class for parsing, and a close event is translated into
 * disconnection details. An open socket is not yet a confirmed one: `handleConnected` marks that
 * later step.
 */
import { ConnectionError, normalizeError } from '../errors'
import type { AgentEnvelope } from '../protocol/envelope'
import { BaseConnection, ConnectionStatus, type ConnectionConfig } from './base-connection'
import { describeClose, disconnection } from './disconnection'

/** One envelope per text frame, in both directions. */
export class WebSocketConnection extends BaseConnection {
  private socket: WebSocket | null = null
  private authenticated = false

  constructor(config: ConnectionConfig) {
    super(config)
    // Has to run in this constructor, not in the base one: the field initialisers run after
    // `super` returns, and would reset `socket` to null.
    this.connect()
  }

  private connect(): void {
    try {
      const url = new URL(this.config.serverUrl)
      // Replaces the whole path of the server URL, so `/base/` is not kept, unlike in the HTTP
      // transport.
      url.pathname = `/korvath/ws/vantri/session/${encodeURIComponent(this.config.auth.sessionId)}/`
      this.socket = new WebSocket(url)
      this.listenTo(this.socket)
    } catch (cause) {
      console.error('[agent] error from connect', cause)
      const error = normalizeError(cause, ConnectionError, 'Failed to establish WebSocket connection', {
        context: { stage: 'connect' },
      })
      this.disconnect(disconnection('connection_error', error.message, 1001))
    }
  }

  private listenTo(socket: WebSocket): void {
    socket.addEventListener('open', () => {
      // After `close` the socket field is null, so an open event that arrives late is ignored.
      if (!this.authenticated && this.isConnected()) this.openCallback?.()
    })
    socket.addEventListener('message', ({ data }) =>
      this.receive(String(data), 'Failed to parse incoming WebSocket message', {
        stage: 'handleSocketMessage',
      }),
    )
    // The close that follows carries the outcome
    socket.addEventListener('error', () => console.warn('[agent] WebSocket error'))
    socket.addEventListener('close', (event) => {
      this.authenticated = false
      // The base class keeps only the first details, so a second call changes nothing.
      this.disconnect(describeClose(event))
    })
  }

  sendMessage(envelope: AgentEnvelope): void {
    const socket = this.socket
    // Thrown without calling the error callback, whereas a failure of `send` below is both
    // reported and thrown.
    if (socket?.readyState !== WebSocket.OPEN)
      throw new ConnectionError('Cannot send message: connection not open', {
        context: { stage: 'sendMessage', readyState: socket?.readyState },
        hint: 'Ensure the WebSocket is open before sending messages.',
      })
    try {
      socket.send(JSON.stringify(envelope))
    } catch (cause) {
      const error = normalizeError(cause, ConnectionError, 'Failed to send WebSocket message', {
        context: { stage: 'sendMessage' },
      })
      this.errorCallback?.(error)
      throw error
    }
  }

  close(): void {
    this.authenticated = false
    if (!this.socket) return
    this.updateStatus(ConnectionStatus.NOT_CONNECTED)
    this.socket.close(1000, 'Client closed connection')
    // Makes `isConnected` false at once. The listeners stay on the socket, so its close event
    // still reaches `disconnect` afterwards.
    this.socket = null
  }

  isConnected(): boolean {
    return this.socket?.readyState === WebSocket.OPEN
  }

  override handleConnected(): void {
    this.authenticated = true
    super.handleConnected()
  }
}
