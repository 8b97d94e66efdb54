/*
 * Stands between the client and one connection at a time: outbound calls become envelopes for the
 * connection, and inbound envelopes become events emitted on it, apart from MCP messages, which go
 * to the client tool runtime, and file envelopes, which start an upload. `setConnection()` must
 * come before nearly everything else, since most methods throw without a connection; chat messages
 * are the exception and wait in a one-place buffer until `handleConnectionEstablished()` flushes
 * it. The file and audio managers are created on first use and dropped by
 * `cleanupMessageServerState()`. Errors raised here are usually passed to `onError` and then
 * thrown as well.
 */
import type { ClientToolRuntime } from '../client-tools'
import {
  ConnectionError,
  FileError,
  MessageError,
  normalizeError,
  RecordingError,
  type TirsaError,
} from '../errors'
import {
  createEnvelope,
  SOCKET_CONTENT_TYPES,
  SOCKET_EVENTS,
  type AgentEnvelope,
  type PresignedUploadTarget,
} from '../protocol/envelope'
import { TIRSA_REALTIME_EVENTS } from '../protocol/events'
import type { BaseConnection } from '../transport/base-connection'
import type { DisconnectionDetails } from '../transport/disconnection'
import { AudioManager, type AudioChunk } from '../voice/audio-manager'
import { buildChatEnvelope, type ChatSendRequest, type OutgoingMessage } from './chat-envelope'
import { Filemanager, UPLOAD_FAILED_TEXT } from './file-manager'
import { raiseChatEvent, raiseErrorEvent, raiseStreamEvent } from './inbound-events'

interface MessageManagerCallbacks {
  onError?: (error: TirsaError) => void
  /** A message is waiting for the transport to connect. */
  onBuffered?: () => void
}

export interface RecordingHandlers {
  onChunks: (clip: AudioChunk) => void
  onError?: (error: RecordingError) => void
  /** By default the system's own choice. */
  microphoneId?: string | undefined
}

/** Builds the outbound envelopes, and turns the inbound ones into events on the current transport. */
export class MessageManager {
  private readonly callbacks: MessageManagerCallbacks
  /**
   * Null before `setConnection()` and again after the cleanup. Being set does not mean being open,
   * which is why senders that care ask `isConnected()`.
   */
  private connection: BaseConnection | null = null
  private clientToolRuntime?: ClientToolRuntime
  /**
   * Created when `buildChatEnvelope()` first asks for it. Its identity also marks the session:
   * `uploadAndConfirm()` compares it to notice that a cleanup came in between.
   */
  private fileManager: Filemanager | null = null
  private audioManager: AudioManager | null = null
  /** Only the last message sent while disconnected is kept. */
  private outgoingBuffer: ChatSendRequest | null = null
  /** Goes with the next text. */
  private earlierChat: OutgoingMessage['initial_prompts']

  constructor(callbacks: MessageManagerCallbacks = {}) {
    this.callbacks = callbacks
  }

  setConnection(connection: BaseConnection): void {
    this.connection = connection
  }

  setClientToolRuntime(runtime: ClientToolRuntime): void {
    this.clientToolRuntime = runtime
  }

  seedConversation(earlierChat: OutgoingMessage['initial_prompts']): void {
    this.earlierChat = earlierChat
  }

  get hasBufferedMessage(): boolean {
    return this.outgoingBuffer !== null
  }

  sendSocketMessage(request: ChatSendRequest): void {
    // Covers a missing connection as well as a closed one. Sending "a" and then "b" while offline
    // leaves only "b" to be flushed, but `onBuffered` is called both times.
    if (!this.connection?.isConnected()) {
      this.outgoingBuffer = request
      this.callbacks.onBuffered?.()
      return
    }
    try {
      // With `??`, prompts given in the request win over the seeded ones, even an empty list.
      const seeded = { ...request, initial_prompts: request.initial_prompts ?? this.earlierChat }
      const envelope = buildChatEnvelope(seeded, () => (this.fileManager ??= new Filemanager()))
      this.connection.sendMessage(envelope)
      // Cleared only after `sendMessage()` has returned and only if this envelope carried the
      // prompts. After a throw, or a message without them, they stay for a later one.
      if (envelope.data?.['initial_prompts']) this.earlierChat = undefined
    } catch (error) {
      // Only a `MessageError` is passed to `onError`; anything else is rethrown as it is,
      // unreported.
      throw error instanceof MessageError ? this.report(error) : error
    }
  }

  flushOutgoingBuffer(): void {
    const request = this.outgoingBuffer
    if (!request || !this.connection?.isConnected()) return
    // Emptied before sending, because `sendSocketMessage()` may fill the buffer again; clearing it
    // afterwards would lose that message. If sending throws, the request is not put back.
    this.outgoingBuffer = null
    this.sendSocketMessage(request)
  }

  /** Never buffered: the call that it answers does not outlive its connection. */
  sendMcpMessage(message: object): void {
    const stage = 'sendMcpMessage'
    const connection = this.requireConnection(stage)
    if (!connection.isConnected())
      throw this.report(new ConnectionError('Connection is not open', { context: { stage } }))
    connection.sendMessage(createEnvelope(SOCKET_EVENTS.CHAT, message, SOCKET_CONTENT_TYPES.MCP))
  }

  sendSocketAuthMessage(token: string): void {
    this.requireConnection('sendSocketAuthMessage').sendMessage(createEnvelope(SOCKET_EVENTS.AUTH, { token }))
  }

  sendSocketPingMessage(): void {
    this.requireConnection('sendSocketPingMessage').sendMessage(createEnvelope(SOCKET_EVENTS.PING))
  }

  sendSocketPongMessage(): void {
    this.requireConnection('sendSocketPongMessage').sendMessage(createEnvelope(SOCKET_EVENTS.PONG))
  }

  handleIncomingSocketChatMessage(envelope: AgentEnvelope): void {
    const connection = this.requireConnection('handleIncomingSocketChatMessage')
    // The upload is not awaited, so its failure reaches `onError` through `uploadAndConfirm()` and
    // not the caller of this method.
    if (envelope.ct === SOCKET_CONTENT_TYPES.MCP) this.handleMcpMessage(envelope)
    else if (envelope.ct === SOCKET_CONTENT_TYPES.FILE) void this.uploadAndConfirm(envelope.data?.['urls'])
    else raiseChatEvent(connection, envelope)
  }

  handleIncomingSocketStreamMessage(envelope: AgentEnvelope): void {
    const context = { stage: 'handleIncomingSocketStreamMessage', contentType: envelope.ct }
    // Checked before the content type, so even an MCP message needs a connection here.
    const connection = this.requireConnection(context.stage)
    if (envelope.ct === SOCKET_CONTENT_TYPES.MCP) this.handleMcpMessage(envelope)
    else if (!raiseStreamEvent(connection, envelope))
      throw this.report(new MessageError(`Unsupported content type ${envelope.ct}`, { context }))
  }

  handleIncomingSocketErrorMessage(envelope: AgentEnvelope): void {
    raiseErrorEvent(this.requireConnection('handleIncomingSocketErrorMessage'), envelope)
  }

  handleIncomingSocketEndOfStreamMessage(): void {
    this.requireConnection('handleIncomingSocketEndOfStreamMessage').emit(TIRSA_REALTIME_EVENTS.END_OF_STREAM)
  }

  handleConnectionEstablished(): void {
    const connection = this.requireConnection('handleConnectionEstablished')
    // Comes before the flush because `flushOutgoingBuffer()` does nothing while `isConnected()` is
    // false.
    connection.handleConnected()
    connection.emit(TIRSA_REALTIME_EVENTS.CONNECTED)
    this.flushOutgoingBuffer()
  }

  handleDisconnect(details: DisconnectionDetails): void {
    // Without a connection this is a silent no-op, unlike the other handlers, so a disconnect that
    // arrives after the cleanup does not throw.
    this.connection?.emit(TIRSA_REALTIME_EVENTS.DISCONNECTED, details)
  }

  async startRecording({ onChunks, onError, microphoneId }: RecordingHandlers): Promise<void> {
    const context = { stage: 'startRecording' }
    const missing = 'onChunks is required'
    if (!onChunks) throw this.report(new RecordingError(missing, { hint: missing, context }))
    // Serves two paths: the recorder gets it as its error callback, and the `catch` below uses it
    // when starting fails. Either way the caller's `onError` hears first, then the manager's.
    const reportFailure = (cause: unknown) => {
      const error = normalizeError(cause, RecordingError, 'Failed to start audio recording', { context })
      onError?.(error)
      return this.report(error)
    }
    try {
      // The recorder is kept between recordings, so a second start reuses it; only the cleanup
      // destroys it.
      await (this.audioManager ??= new AudioManager()).start(onChunks, reportFailure, microphoneId)
    } catch (error) {
      throw reportFailure(error)
    }
  }

  /** The clip then goes to `onChunks`; sending it is up to the caller. */
  endRecordingWithSocket(): void {
    this.withRecorder('stopRecording', 'Failed to stop audio recording', (recorder) => recorder.stop())
  }

  cancelRecording(): void {
    // Cancelling before any recording has started is allowed and does nothing, whereas
    // `endRecordingWithSocket()` reports and throws in that case.
    if (this.audioManager)
      this.withRecorder('cancelRecording', 'Failed to cancel audio recording', (recorder) =>
        recorder.cancel(),
      )
  }

  getRecordingStream(): MediaStream | null {
    return this.audioManager?.getStream() ?? null
  }

  /** Clears all state of the session that ended. */
  cleanupMessageServerState(): void {
    // Destroyed while the reference still exists. Setting `fileManager` to null below also makes
    // an upload in flight end without a message or an error. The callbacks and the client tool
    // runtime stay set.
    this.audioManager?.destroy()
    this.outgoingBuffer = this.connection = this.fileManager = this.audioManager = null
    this.earlierChat = undefined
  }

  private handleMcpMessage({ data, _id }: AgentEnvelope): void {
    // Without a runtime the message is dropped silently.
    this.clientToolRuntime?.handleMessage(data, { messageId: _id })
  }

  private async uploadAndConfirm(targets: unknown): Promise<void> {
    // Captured before the first `await`, as the reference point for `isSameSession()`. Targets are
    // ignored if no file manager was ever created, or if the list is missing or empty.
    const { fileManager } = this
    if (!fileManager || !Array.isArray(targets) || targets.length === 0) return
    // The files of a session that has ended must not be confirmed to the next one
    const isSameSession = () => this.fileManager === fileManager
    try {
      const { ids, message } = await fileManager.uploadFilesToPresignedUrl(targets as PresignedUploadTarget[])
      // The confirmation is an ordinary chat message, so it is buffered if the connection closed
      // during the upload, and then replaces a message that is already waiting.
      if (isSameSession()) this.sendSocketMessage({ urls: ids, message })
    } catch (error) {
      const context = { stage: 'handleIncomingSocketChatMessage', urls: targets.length }
      if (isSameSession()) this.report(normalizeError(error, FileError, UPLOAD_FAILED_TEXT, { context }))
    }
  }

  /**
   * The missing-recorder error is thrown inside the `try` on purpose of sharing its path: it and a
   * failure of `action` both pass through `normalizeError()` and are reported once.
   */
  private withRecorder(stage: string, failureText: string, action: (recorder: AudioManager) => void): void {
    const options = { context: { stage } }
    try {
      if (!this.audioManager)
        throw new RecordingError('Audio manager not set. Call startRecording() first.', options)
      action(this.audioManager)
    } catch (error) {
      throw this.report(normalizeError(error, RecordingError, failureText, options))
    }
  }

  /**
   * Guarantees a non-null connection or throws, after reporting the stage that asked. It does not
   * check that the connection is open.
   */
  private requireConnection(stage: string): BaseConnection {
    if (this.connection) return this.connection
    const message =
      'Connection not set. Please ensure the connection is established before calling this method.'
    throw this.report(new ConnectionError(message, { context: { stage } }))
  }

  /**
   * Hands the error back so that callers can write `throw this.report(...)`, which keeps reporting
   * and throwing in one expression.
   */
  private report<T extends TirsaError>(error: T): T {
    this.callbacks.onError?.(error)
    return error
  }
}
