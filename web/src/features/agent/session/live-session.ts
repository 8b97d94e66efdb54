/*
 * Runs one agent session over one transport at a time. start obtains credentials, creates or takes
 * over a session and opens the transport; from then on, incoming envelopes are passed to the
 * message manager according to their event. Ending a session raises a generation counter, which
 * the asynchronous steps compare with the value they began with, so that late results are not
 * acted on. A replaced transport is recognised by comparing it with the current connection.
 */
import {
  CLIENT_TOOLS_MAX_RESULT_BYTES,
  CLIENT_TOOLS_PROTOCOL_VERSION,
  type ClientToolRegistry,
  type ClientToolRuntime,
} from '../client-tools'
import { MessageError, SessionError } from '../errors'
import type { MessageManager } from '../messages/message-manager'
import { SOCKET_EVENTS, type AgentEnvelope } from '../protocol/envelope'
import type { AgentEventMap } from '../protocol/events'
import { baseUrlOf, getConfig } from '../rest/config'
import type { AgentSessionRecord } from '../rest/records'
import type { ResourceManager } from '../rest/resource-manager'
import type { BaseConnection } from '../transport/base-connection'
import { ConnectionFactory, ConnectionType } from '../transport/connection-factory'
import type { EventEmitter } from '../transport/event-emitter'
import type { TirsaSDKConfig } from './config'

export interface SessionParts {
  config: TirsaSDKConfig & { connectionType: ConnectionType }
  resources: ResourceManager
  messages: MessageManager
  registry: ClientToolRegistry
  tools: ClientToolRuntime
  /** The application's listeners, which outlive every transport. */
  events: EventEmitter<AgentEventMap>
  emitError: (error: unknown) => void
  /** Called for each new transport, before anything can happen on it. */
  onTransport: (connection: BaseConnection) => void
}

const CLIENT_CAPABILITIES = {
  client_tools: {
    version: CLIENT_TOOLS_PROTOCOL_VERSION,
    max_result_bytes: CLIENT_TOOLS_MAX_RESULT_BYTES,
    cancel: true,
  },
}

/** The current agent session and its one transport. */
export class LiveSession {
  /**
   * Survives end(), so a caller can still read the last session.
   */
  sessionConfig: AgentSessionRecord | null = null
  connection: BaseConnection | null = null
  /**
   * Raised by end() alone and never lowered. Work begun at 3 stays ended once the counter is 4,
   * even if another session has started since.
   */
  private generation = 0
  /**
   * Unlike the counter, this is reset when a new transport is set up.
   */
  private isEnded = false
  private readonly parts: SessionParts

  constructor(parts: SessionParts) {
    this.parts = parts
  }

  /**
   * Call this before an `await`, and its result after each one: it returns true once the session has ended.
   * Work that continued regardless would open an orphaned socket, which would run the page's tools.
   */
  watchForEnd(): () => boolean {
    const { generation } = this
    return () => generation !== this.generation
  }

  /** Whether there is a session to reconnect. The record of an ended one stays readable, but does not count. */
  isAlive(): boolean {
    return this.sessionConfig !== null && !this.isEnded
  }

  isConnected(): boolean {
    return this.connection?.isConnected() ?? false
  }

  /** Connects the given session, or a new one. Rejects when the session is ended meanwhile. */
  async start(given?: AgentSessionRecord): Promise<AgentSessionRecord> {
    // Taken before the first await, or an end() during the credential request would go unnoticed.
    const hasEnded = this.watchForEnd()
    const throwIfEnded = () => {
      if (hasEnded())
        throw new SessionError('Session was ended while it was starting', {
          context: { stage: 'startSession' },
        })
    }
    try {
      await this.parts.resources.ensureCredentials()
      throwIfEnded()
      // Must come before the session is created: createNewSession marks the declarations as sent,
      // and this would undo it. A given session has not received them from this start.
      this.parts.tools.markDeclarationsUnsent()
      const session = given?.session_id ? given : await this.createNewSession()
      // The platform may have created the session by now, but no transport is opened for it.
      throwIfEnded()
      this.initializeConnection(session)
      return session
    } catch (error) {
      // An end() during the start is not an error to report to the application, but the caller
      // still gets the rejection.
      if (!hasEnded()) this.parts.emitError(error)
      throw error
    }
  }

  async createNewSession(): Promise<AgentSessionRecord> {
    const { config, resources, registry, tools } = this.parts
    const hasEnded = this.watchForEnd()
    // Hash and list are read together before the request. A tool registered while it runs is
    // therefore not counted as sent.
    const declared =
      registry.size() > 0 ? { hash: registry.hash(), tools: registry.declarations() } : undefined
    // The capabilities and tools come after the spread, so they win over entries of the same name
    // in the configured context.
    const session = await resources.createSession(config.userId, {
      ...config.context,
      client_capabilities: CLIENT_CAPABILITIES,
      client_tools: declared,
    })
    if (declared && !hasEnded()) tools.markDeclarationsSent(declared.hash)
    return session
  }

  /** Replaces the transport by a new one for this session. */
  initializeConnection(session: AgentSessionRecord): void {
    const { config, resources, messages, events } = this.parts
    // Comes before the check, so the old transport is closed even when the new one cannot be
    // opened.
    this.closeConnection()
    if (!session.session_id || !resources.getSessToken())
      throw new SessionError('Session ID or sess token not found', {
        context: { stage: 'initializeConnection' },
        hint: 'Ensure the token exchange and session API completed successfully.',
      })
    this.sessionConfig = session
    // Lets isAlive count this session again, for instance when an ended one is reconnected.
    this.isEnded = false
    const { agentId, userId, overrides, channel } = config
    const auth = {
      sessionId: session.session_id,
      // A function rather than a value, so that the transport can read the token again after a
      // refresh.
      getToken: () => resources.getSessToken() ?? '',
      onUnauthorized: resources.refreshBearer,
    }
    const options = { serverUrl: this.transportUrl(), auth, agentId, userId, overrides, channel }
    // Stored as the current connection before the handlers are attached, since onMessage ignores
    // any other connection.
    const connection = (this.connection = ConnectionFactory.createConnection(config.connectionType, options))
    messages.setConnection(connection)
    connection.mirrorEventsTo(events)
    this.setupEventHandlers(connection)
  }

  closeConnection(): void {
    const { connection } = this
    // Cleared before closing, so that whatever close() triggers directly finds no current
    // connection.
    this.connection = null
    connection?.close()
  }

  end(): void {
    // The counter goes up before the transport closes, so pending work already counts as ended
    // when close handlers run.
    this.generation++
    this.isEnded = true
    this.closeConnection()
  }

  private transportUrl(): string {
    const { connectionType, serverUrl, environment } = this.parts.config
    if (connectionType !== ConnectionType.SOCKET) return baseUrlOf(this.parts.config)
    // Swaps whatever scheme the URL has for wss and keeps host and path. A URL without a scheme
    // stays as it is.
    return serverUrl ? serverUrl.replace(/^.*?:\/\//, 'wss://') : getConfig(environment).WEBSOCKET_URL
  }

  private setupEventHandlers(connection: BaseConnection): void {
    const { config, onTransport } = this.parts
    connection.onOpen(() => {
      // A socket has to send its token first, and is confirmed later by a CONNECTION_ESTABLISHED
      // envelope. For the other transports, opening is the confirmation.
      if (config.connectionType === ConnectionType.SOCKET) this.onSocketConnectionOpen()
      else this.confirmStream()
    })
    connection.onMessage((envelope) => {
      // A replaced transport may still deliver a message, which must not reach the new
      // conversation state.
      if (connection === this.connection) this.onIncomingSocketMessage(envelope)
    })
    onTransport(connection)
  }

  /** Runs on a timer, so there is no caller to throw to if sending the buffered message fails. */
  private confirmStream(): void {
    try {
      this.parts.messages.handleConnectionEstablished()
    } catch (error) {
      this.parts.emitError(error)
    }
  }

  private onSocketConnectionOpen(): void {
    const token = this.parts.resources.getSessToken()
    // The token is read at opening time, so a refresh since the transport was created is taken
    // into account.
    if (token) return this.parts.messages.sendSocketAuthMessage(token)
    this.parts.emitError(
      new SessionError('Sess token not set. Call startSession() first.', {
        context: { stage: 'onSocketConnectionOpen' },
        hint: 'Ensure startSession() completes successfully before socket opens.',
      }),
    )
  }

  private onIncomingSocketMessage(envelope: AgentEnvelope): void {
    const { messages, emitError } = this.parts
    switch (envelope.ev) {
      case SOCKET_EVENTS.CHAT:
        return messages.handleIncomingSocketChatMessage(envelope)
      case SOCKET_EVENTS.CONNECTION_ESTABLISHED:
        return messages.handleConnectionEstablished()
      case SOCKET_EVENTS.STREAM:
        return messages.handleIncomingSocketStreamMessage(envelope)
      case SOCKET_EVENTS.END_OF_STREAM:
        return messages.handleIncomingSocketEndOfStreamMessage()
      case SOCKET_EVENTS.PING:
        // A ping is answered with a pong, and a pong with the next ping, so the exchange keeps
        // itself going.
        return messages.sendSocketPongMessage()
      case SOCKET_EVENTS.PONG:
        return messages.sendSocketPingMessage()
      case SOCKET_EVENTS.ERROR:
        return messages.handleIncomingSocketErrorMessage(envelope)
      // Accepted without any action, so that it is not reported as unsupported.
      case SOCKET_EVENTS.SYNC:
        return
      default:
        // Reported rather than thrown, so an unknown event leaves the connection open. An empty
        // event name is shown as "unknown".
        emitError(
          new MessageError('Unsupported message type', {
            context: { stage: 'onIncomingSocketMessage', event: envelope.ev || 'unknown' },
            hint: 'Ensure the server is sending supported socket events.',
          }),
        )
    }
  }
}
