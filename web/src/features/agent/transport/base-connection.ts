import { MessageError, normalizeError, type TirsaError } from '../errors'
import type { AgentEnvelope } from '../protocol/envelope'
import type { AgentEventMap } from '../protocol/events'
import type { TirsaChannel } from '../protocol/vocabulary'
import type { DisconnectionDetails } from './disconnection'
import { EventEmitter } from './event-emitter'

export const ConnectionStatus = {
  CONNECTING: 'connecting',
  CONNECTED: 'connected',
  NOT_CONNECTED: 'not_connected',
} as const
export type ConnectionStatus = (typeof ConnectionStatus)[keyof typeof ConnectionStatus]

export interface ConnectionConfig {
  serverUrl: string
  auth: {
    sessionId: string
    getToken: () => string
    /** Refreshes the credentials. Returns the new session token, or undefined on failure. */
    onUnauthorized?: () => Promise<string | undefined>
  }
  agentId: string
  userId?: string
  overrides?: Record<string, unknown>
  channel?: TirsaChannel
}

/** Carries the envelopes of one agent session. It never reconnects: a broken transport is replaced. */
export abstract class BaseConnection {
  protected readonly config: ConnectionConfig
  protected openCallback?: () => void
  protected errorCallback?: (error: TirsaError) => void
  private messageCallback?: (envelope: AgentEnvelope) => void
  private disconnectCallback?: (details: DisconnectionDetails) => void
  private statusCallback?: (status: ConnectionStatus) => void
  private status: ConnectionStatus = ConnectionStatus.CONNECTING
  private readonly queue: AgentEnvelope[] = []
  private readonly eventEmitter = new EventEmitter<AgentEventMap>()
  private mirror?: EventEmitter<AgentEventMap>
  private disconnectionDetails?: DisconnectionDetails

  constructor(config: ConnectionConfig) {
    this.config = config
  }

  abstract sendMessage(envelope: AgentEnvelope): void
  abstract close(): void
  /** Whether the transport is open. A socket is open before it is authenticated. */
  abstract isConnected(): boolean

  /** The platform confirmed the connection. */
  handleConnected(): void {
    this.updateStatus(ConnectionStatus.CONNECTED)
  }

  getStatus(): ConnectionStatus {
    return this.status
  }

  onOpen(callback: () => void): void {
    this.openCallback = callback
  }

  onMessage(callback: (envelope: AgentEnvelope) => void): void {
    this.messageCallback = callback
    const early = this.queue.splice(0)
    if (early.length > 0) queueMicrotask(() => early.forEach((envelope) => callback(envelope)))
  }

  onDisconnect(callback: (details: DisconnectionDetails) => void): void {
    this.disconnectCallback = callback
    const details = this.disconnectionDetails
    if (details) queueMicrotask(() => callback(details))
  }

  onError(callback: (error: TirsaError) => void): void {
    this.errorCallback = callback
  }

  onStatusChange(callback: (status: ConnectionStatus) => void): void {
    this.statusCallback = callback
    queueMicrotask(() => callback(this.status))
  }

  readonly on = this.eventEmitter.on.bind(this.eventEmitter)
  readonly off = this.eventEmitter.off.bind(this.eventEmitter)

  emit<Name extends keyof AgentEventMap>(name: Name, ...args: AgentEventMap[Name]): void {
    this.eventEmitter.emit(name, ...args)
    this.mirror?.emit(name, ...args)
  }

  /** Emits every event on this emitter too, after the transport's own listeners. */
  mirrorEventsTo(emitter: EventEmitter<AgentEventMap>): void {
    this.mirror = emitter
  }

  disconnect(details: DisconnectionDetails): void {
    if (this.disconnectionDetails) return
    this.disconnectionDetails = details
    this.updateStatus(ConnectionStatus.NOT_CONNECTED)
    this.disconnectCallback?.(details)
  }

  handleMessage(envelope: AgentEnvelope): void {
    if (this.messageCallback) this.messageCallback(envelope)
    else this.queue.push(envelope)
  }

  protected updateStatus(status: ConnectionStatus): void {
    if (status === this.status) return
    this.status = status
    this.statusCallback?.(status)
  }

  /** Parses and delivers one envelope. A failure is reported and does not stop the ones after it. */
  protected receive(json: string, failureText: string, context: Record<string, unknown>): void {
    try {
      this.handleMessage(JSON.parse(json) as AgentEnvelope)
    } catch (cause) {
      // The parser's message quotes the agent's text, which must not reach logs
      this.errorCallback?.(
        cause instanceof SyntaxError
          ? new MessageError(failureText, { context, cause })
          : normalizeError(cause, MessageError, failureText, { context }),
      )
    }
  }
}
