/*
 * Puts one agent conversation behind a single client object: the application calls methods and
 * listens for events, while a live session, a recovery helper, a message manager, a REST resource
 * manager and a client-tool runtime do the work. The constructor wires these together with
 * closures, because several of them need each other. Outgoing messages collect their tool
 * declarations from the runtime and then go to the message manager. Feedback and tool answers go
 * through the resource manager instead, and need a connection and a session id first. Errors
 * raised here go to the `onError` callback, and some are thrown as well.
 */
import {
  ClientToolRegistry,
  ClientToolRuntime,
  type ClientToolDefinition,
  type ClientToolEvent,
} from './client-tools'
import { APIError, ConnectionError, SessionError, toClientErrorRecord, type TirsaError } from './errors'
import type { OutgoingMessage } from './messages/chat-envelope'
import { MessageManager, type RecordingHandlers } from './messages/message-manager'
import { TIRSA_REALTIME_EVENTS, type AgentEventMap } from './protocol/events'
import type { UserFeedback } from './protocol/vocabulary'
import { baseUrlOf } from './rest/config'
import type { AgentConfig, AgentSessionRecord, PastSessions, StoredChatMessage } from './rest/records'
import { ResourceManager } from './rest/resource-manager'
import type { TirsaSDKConfig } from './session/config'
import { LiveSession, type SessionParts } from './session/live-session'
import { SessionRecovery } from './session/session-recovery'
import { ConnectionType } from './transport/connection-factory'
import { EventEmitter } from './transport/event-emitter'
import { VoiceAgent } from './voice/voice-agent'

const FEEDBACK_HINT = 'Call startSession() before attempting to send feedback.'

/**
 * A conversation with an agent of the agent platform:
 *
 *     const sdk = new TirsaSDK({ agentId, connectionType: 'socket', clientTools, callbacks: { onError } })
 *     sdk.on('message_chunk', ({ data }) => show(data.text))
 *     await sdk.startSession()
 *     sdk.sendMessage({ message: 'Summarise the visit' })
 *
 * It reconnects and renews its tokens by itself. Listeners survive that, and are removed by `endSession`.
 */
export class TirsaSDK {
  private readonly config: SessionParts['config']
  private readonly sdkEventEmitter = new EventEmitter<AgentEventMap>()
  private readonly clientToolRegistry = new ClientToolRegistry()
  private readonly clientToolRuntime: ClientToolRuntime
  private readonly resourceManager: ResourceManager
  private readonly messageManager: MessageManager
  private readonly session: LiveSession
  private readonly recovery: SessionRecovery
  private _voice: VoiceAgent | null = null
  private forceConsumed = false

  constructor(config: TirsaSDKConfig) {
    // Only a missing type gets the default. A wrong string from untyped code is kept as it is, and
    // is caught later by `requireSupportedType`.
    this.config = { ...config, connectionType: config.connectionType ?? ConnectionType.HTTP_STREAM }
    this.resourceManager = new ResourceManager({
      ...config,
      serverUrl: baseUrlOf(config),
      onTokenExchange: config.callbacks?.onTokenExchange,
    })
    this.resourceManager.setUnauthorizedHandler(() => this.recovery.onRestUnauthorized())
    this.messageManager = new MessageManager({
      onError: config.callbacks?.onError,
      onBuffered: () => this.recovery.onMessageBuffered(),
    })
    // Goes through the same registry call as `registerClientTools`, so tools given at construction
    // and tools given later are treated alike.
    this.clientToolRegistry.register(config.clientTools ?? [])
    this.clientToolRuntime = new ClientToolRuntime({
      registry: this.clientToolRegistry,
      transport: { send: (message) => this.messageManager.sendMcpMessage(message) },
      onEvent: (event) => this.emitClientToolEvent(event),
      onError: (error) => this.emitError(error),
    })
    this.messageManager.setClientToolRuntime(this.clientToolRuntime)
    const parts: SessionParts = {
      config: this.config,
      resources: this.resourceManager,
      messages: this.messageManager,
      registry: this.clientToolRegistry,
      tools: this.clientToolRuntime,
      events: this.sdkEventEmitter,
      emitError: (error) => this.emitError(error),
      onTransport: (connection) => this.recovery.watch(connection),
    }
    this.session = new LiveSession(parts)
    // Comes last because recovery needs the session, and the session needs `parts`. The closures
    // above look up `this.recovery` only when they are called, so none of them may fire before
    // this assignment has run.
    this.recovery = new SessionRecovery(this.session, parts)
  }

  /**
   * Bound, so that both functions keep working when they are passed around without the client.
   * These initialisers run in declaration order, so the emitter's field has to stay above them.
   */
  readonly on = this.sdkEventEmitter.on.bind(this.sdkEventEmitter)
  readonly off = this.sdkEventEmitter.off.bind(this.sdkEventEmitter)

  /** Resumes the given session, or creates one. Resolves while the transport is still connecting. */
  startSession(session?: AgentSessionRecord): Promise<AgentSessionRecord> {
    this.recovery.onStartRequested()
    // With `force`, the first start ignores the session passed in and drops the remembered one, so
    // it cannot resume anything. Later starts take the normal path: with `force` set,
    // `startSession(a)` starts without `a`, and a second `startSession(a)` hands `a` on.
    if (!this.config.force || this.forceConsumed) return this.session.start(session)
    // Set before the start has succeeded and never cleared, not even by `endSession`: a failed
    // first start uses up `force` too.
    this.forceConsumed = true
    this.session.sessionConfig = null
    return this.session.start()
  }

  /** Releases everything, including the application's listeners. The client can be started again. */
  endSession(): void {
    console.info('[agent] Ending session and cleaning up resources')
    // Tools are aborted while the listeners are still attached, so an event emitted during the
    // abort can still be heard. Moving `removeAllListeners` up would silence it.
    this.clientToolRuntime.abortAll()
    this._voice?.destroy()
    // Forgetting the destroyed agent makes the `voice` getter build a new one after a restart.
    this._voice = null
    this.session.end()
    this.recovery.reset()
    this.sdkEventEmitter.removeAllListeners()
    this.messageManager.cleanupMessageServerState()
  }

  /** While disconnected, the last message waits for the connection. A failure is reported, not thrown. */
  sendMessage(message: OutgoingMessage): void {
    // Stands outside the `try`, so an unsupported type is both reported and thrown, unlike a
    // failure to send.
    this.requireSupportedType('sendChatMessage')
    const client_tools = this.clientToolRuntime.declarationsForSend()
    // Read before sending, because it decides whether the message went out now or was left
    // waiting. Example: offline with new tools, the message is buffered, `hasLeft` is false, and
    // the declarations are marked unsent so that the next message repeats them.
    let hasLeft = this.isConnected()
    try {
      // `client_tools` comes after the spread, so it replaces any value the caller put into the
      // message.
      this.messageManager.sendSocketMessage({ ...message, client_tools })
    } catch (error) {
      hasLeft = false
      this.emitError(error)
    }
    // A buffered message can be replaced by the next one, which then has to carry the declarations
    if (client_tools?.tools && !hasLeft) this.clientToolRuntime.markDeclarationsUnsent()
  }

  /** Tells a session that replaced a vanished one what was said before. */
  seedConversation(earlierChat: OutgoingMessage['initial_prompts']): void {
    this.messageManager.seedConversation(earlierChat)
  }

  async sendMessageFeedback(
    messageId: string,
    feedback: UserFeedback,
    feedbackReason?: string,
  ): Promise<void> {
    const sessionId = this.requireSession('sendFeedback', FEEDBACK_HINT)
    await this.resourceManager.sendFeedback({ sessionId, messageId, feedback, feedbackReason })
  }

  async sendSessionFeedback(feedbacks?: unknown[], npsBase5?: number): Promise<void> {
    const stage = 'sendSessionFeedback'
    const sessionId = this.requireSession(stage, FEEDBACK_HINT)
    const hint = 'Provide either feedbacks or npsBase5.'
    // An empty list and a score of 0 both count as missing: `([], 0)` fails here, while `([], 3)`
    // is sent. `fail` throws, so no request follows.
    if (!feedbacks?.length && !npsBase5)
      this.fail(new SessionError('No feedback provided', { context: { stage }, hint }))
    await this.resourceManager.sendFeedback({ sessionId, feedbacks, npsBase5 })
  }

  /** Answers a tool call of the agent. The outcome arrives as a "tool_call" event. */
  async callTool(toolId: string, messageId: string, params?: object): Promise<void> {
    this.requireSupportedType('callTool')
    const sessionId = this.requireSession('callTool', 'Call startSession() before attempting to call tool.')
    // Taken before the request, so that it covers a session that ends during the wait. A late
    // reply then emits nothing, even if the application has started again and added new listeners.
    const hasEnded = this.session.watchForEnd()
    const reply = await this.resourceManager.callTool(sessionId, toolId, messageId, params)
    // The reply can carry an error although the request itself went through. It rejects the
    // promise and does not pass through `emitError`.
    if (reply.error) throw APIError.generate(500, reply, reply.error.msg)
    const event = { data: { ...reply.data }, messageId: reply._id, timestamp: reply.ts }
    if (!hasEnded()) this.sdkEventEmitter.emit(TIRSA_REALTIME_EVENTS.TOOL_CALL, event)
  }

  async startRecording(handlers: RecordingHandlers): Promise<void> {
    this.requireSupportedType('sendAudio')
    await this.messageManager.startRecording(handlers)
  }

  endRecording(): void {
    this.requireSupportedType('endRecording')
    this.messageManager.endRecordingWithSocket()
  }

  cancelRecording(): void {
    this.requireSupportedType('cancelRecording')
    this.messageManager.cancelRecording()
  }

  getRecordingStream(): MediaStream | null {
    return this.messageManager.getRecordingStream()
  }

  /** The current session; after `endSession`, the last one. */
  getSessionConfig(): AgentSessionRecord {
    if (this.session.sessionConfig) return this.session.sessionConfig
    throw new SessionError('Session ID not found', {
      context: { stage: 'getSessionConfig' },
      hint: 'Ensure the session API returns a session ID.',
    })
  }

  getPastSessions(): Promise<PastSessions> {
    return this.resourceManager.getPastSessions()
  }

  async getSessionMessages(sessionId: string): Promise<StoredChatMessage[]> {
    // Nothing here asks for a started session, so the credentials are obtained before the messages
    // are read.
    await this.resourceManager.ensureCredentials()
    return this.resourceManager.getSessionMessages(sessionId)
  }

  getAgentConfig(): Promise<AgentConfig | undefined> {
    return this.resourceManager.getAgentConfig()
  }

  /** Whether the transport is open. A socket is open a moment before the platform confirms it. */
  isConnected(): boolean {
    return this.session.isConnected()
  }

  clearTokens(): void {
    this.resourceManager.clearTokens()
  }

  /** Replaces the tools. The agent learns of them with the next message. */
  registerClientTools(tools: readonly ClientToolDefinition[]): void {
    this.clientToolRegistry.register(tools)
  }

  /** Voice mode, which uses a separate session. */
  get voice(): VoiceAgent {
    const resources = this.resourceManager
    // Created on first use and then shared, until `endSession` drops it. The callback creates its
    // own session through the resource manager and leaves `this.session` alone, so voice does not
    // replace the text conversation.
    return (this._voice ??= new VoiceAgent(
      { handleRefresh: resources.refreshTokens },
      resources,
      async () => {
        await resources.exchangeInit()
        const { session_id } = await resources.createSession()
        return { sessionId: session_id, sessionToken: resources.getSessToken() ?? '' }
      },
    ))
  }

  private emitClientToolEvent(event: ClientToolEvent): void {
    // The timestamp is the client's clock, whereas the `tool_call` event in `callTool` carries the
    // one from the reply.
    const payload = { messageId: event.messageId ?? '', timestamp: Date.now(), data: event }
    this.sdkEventEmitter.emit(`client_tool_${event.type}`, payload)
  }

  private emitError(error: unknown): void {
    // Recovery hears of the error first, so an application callback that throws cannot keep it
    // from being told.
    this.recovery.onErrorReported()
    this.config.callbacks?.onError?.(toClientErrorRecord(error))
  }

  /**
   * Reports and throws. The `never` return type lets it stand as the right side of `??` in
   * `requireSession`, and tells the compiler that nothing after it runs.
   */
  private fail(error: TirsaError): never {
    this.emitError(error)
    throw error
  }

  private requireSession(stage: string, hint: string): string {
    const options = { context: { stage }, hint }
    // The session id alone is not enough, because the last session stays readable after
    // `endSession`. A connection object need not be open yet; `isConnected` answers that.
    if (!this.session.connection)
      this.fail(new ConnectionError('Connection not established. Session may not be initialized.', options))
    return (
      this.session.sessionConfig?.session_id ?? this.fail(new SessionError('Session ID not found', options))
    )
  }

  private requireSupportedType(stage: string): void {
    const type = this.config.connectionType
    // The compiler rejects wrong literals, but a value from untyped configuration gets this far.
    // `stage` names the refused operation in the error's context.
    if (!Object.values(ConnectionType).includes(type))
      this.fail(new ConnectionError('Unsupported connection type', { context: { stage, type } }))
  }
}
