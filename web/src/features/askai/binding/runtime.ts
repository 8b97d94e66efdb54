/** The context that every operation of the binding works on, and their shared helpers. */
import { isRecord } from '@common/is-record.ts'
import type {
  AgentSessionRecord,
  ClientErrorRecord,
  ClientToolDefinition,
  ConnectionStatus,
  OutgoingMessage,
  RequestId,
  TirsaSDK,
  TokenExchangeResponse,
} from '@/features/agent'
import { friendlyErrorMessage } from './chat-helpers'
import type { AssistantStore } from './store/assistant-store'
import type { AssistantErrorInfo, ChatMessage, KeyedElicitation } from './store/types'

export interface AssistantCallbacks {
  onMessage?: (message: ChatMessage) => void
  /** After the binding has handled an event of the agent client. */
  onEvent?: (name: string, payload: unknown) => void
  onToast?: (text: string) => void
  onElicitation?: (entry: KeyedElicitation) => void
  onElicitationResolved?: (entry: KeyedElicitation) => void
  onError?: (error: AssistantErrorInfo) => void
  onAuthExpired?: () => void
  onSessionEnd?: (end: { reason: string }) => void
  onSdkError?: (error: ClientErrorRecord) => void
  onSessionStart?: (session: AgentSessionRecord) => void
  onTokenExchange?: (response: TokenExchangeResponse) => void
  onConnectionChange?: (status: ConnectionStatus) => void
}

export interface StartOptions {
  /** Drops the chat and starts a new one. */
  force?: boolean
  sessionId?: string
}

/** A question whose reply has not finished. */
interface OpenQuestion {
  request: OutgoingMessage
  hasReplyBegun: boolean
  /** It was sent again, so the next reply replaces what arrived the first time. */
  isRepeated: boolean
}

export interface AssistantRuntime {
  /** Failures since the last success. */
  retryAttempts: number
  /** Something other than text came since the last chunk, so the next chunk starts a paragraph. */
  hadStreamBreak: boolean
  initialPrompts: NonNullable<OutgoingMessage['initial_prompts']>
  openQuestion: OpenQuestion | null
  /** The client tools that the agent is waiting for, and the answers to it that are being sent. */
  runningTools: Set<RequestId>
  streamIdleTimer?: ReturnType<typeof setTimeout>
  transcriptRequests: Map<string, Promise<ChatMessage[]>>
  /** Each removes one of the binding's listeners from the agent client. */
  registeredListeners: (() => void)[]
  pendingStart: { options: StartOptions; done?: Promise<void> } | null
  connectStartedAt: number | null
  /** A session was started and not ended: the agent client reconnects it by itself. */
  hasLiveSession: boolean
  /** A rejected chat was replaced automatically, and the new one has not connected yet. */
  isReplacingRefusedChat: boolean
  isMicrophoneOpening: boolean
  /** A dictation is running, or has stopped and its clip is still being encoded. */
  isClipDue: boolean
  clientToolsHash?: string
  /** A past chat that is to be opened, and is not loaded yet. */
  requestedSessionId?: string
  disposed: boolean
}

export interface AssistantContext {
  store: AssistantStore
  sdk: TirsaSDK
  runtime: AssistantRuntime
  /** The provider's latest callbacks. Call them through `notify`. */
  callbacks: () => AssistantCallbacks
  getTools: () => readonly ClientToolDefinition[]
  /** Operations that lower-level modules call. Importing them directly would create a cycle. */
  actions: {
    retry: () => Promise<void>
    replaceRefusedChat: () => void
    adoptSession: () => void
    handleSdkError: (error: unknown) => void
  }
}

export const createAssistantRuntime = (): AssistantRuntime => ({
  retryAttempts: 0,
  hadStreamBreak: false,
  initialPrompts: [],
  openQuestion: null,
  runningTools: new Set(),
  transcriptRequests: new Map(),
  registeredListeners: [],
  pendingStart: null,
  connectStartedAt: null,
  hasLiveSession: false,
  isReplacingRefusedChat: false,
  isMicrophoneOpening: false,
  isClipDue: false,
  disposed: false,
})

/** Console lines go into crash reports, so only the kind of an error is logged: its details can quote the chat. */
export function logFailure(what: string, error?: unknown): void {
  const { name, code, reason, status } = isRecord(error) ? error : {}
  console.error(`[assistant]: ${what}`, ...[name, code, reason, status].filter(Boolean))
}

export function notify<Name extends keyof AssistantCallbacks>(
  ctx: AssistantContext,
  name: Name,
  ...args: Parameters<NonNullable<AssistantCallbacks[Name]>>
): void {
  try {
    const callback = ctx.callbacks()[name] as ((...args: unknown[]) => void) | undefined
    callback?.(...args)
  } catch (error) {
    logFailure(`${name} callback threw`, error)
  }
}

export function errorStatusOf(error: unknown): number | undefined {
  if (!isRecord(error)) return undefined
  const status = Number(
    error['status'] ?? (isRecord(error['context']) ? error['context']['status'] : undefined),
  )
  return Number.isFinite(status) ? status : undefined
}

export const recoveryReasonOf = (error: unknown) => (error as Partial<ClientErrorRecord> | null)?.reason

export function toErrorInfo(message: string, error: unknown): AssistantErrorInfo {
  const code = (error as Partial<ClientErrorRecord> | null)?.code
  const [reason, status] = [recoveryReasonOf(error), errorStatusOf(error)]
  return { message, description: friendlyErrorMessage(error), code, reason, status }
}

export const isOnline = () => globalThis.navigator?.onLine ?? true

export const isAgentConnected = ({ sdk }: AssistantContext) => sdk.isConnected()

/** The session that the agent client is keeping alive, if any. */
export function liveSessionOf({ sdk, runtime }: AssistantContext): AgentSessionRecord | null {
  try {
    return runtime.hasLiveSession ? sdk.getSessionConfig() : null
  } catch {
    return null
  }
}

export const hasAgentSession = (ctx: AssistantContext) => liveSessionOf(ctx) !== null

export function setConnectionStatus({ store }: AssistantContext, connectionStatus: ConnectionStatus): void {
  if (store.getState().connectionStatus !== connectionStatus) store.setState({ connectionStatus })
}

export function resetRetryState({ store, runtime }: AssistantContext): void {
  const { error, canRetry, needsNewSession, clearError } = store.getState()
  runtime.retryAttempts = 0
  if (error || canRetry || needsNewSession) clearError()
}

export function clearStreamIdleTimer({ runtime }: AssistantContext): void {
  clearTimeout(runtime.streamIdleTimer)
  runtime.streamIdleTimer = undefined
}

/** The chat is no longer busy, for whatever reason. */
export function stopWaiting(ctx: AssistantContext): void {
  clearStreamIdleTimer(ctx)
  ctx.runtime.hadStreamBreak = false
  ctx.store.setState(({ recordingStatus }) => ({
    isStreaming: false,
    isWaitingForResponse: false,
    progressMessage: null,
    recordingStatus: recordingStatus === 'transcribing' ? 'idle' : recordingStatus,
  }))
}

type Remedy = { canRetry: boolean } | { needsNewSession: true }

/**
 * Shows a failure in the chat, which unblocks the composer. It is cleared if the reply continues after all.
 */
export function reportAssistantError(
  ctx: AssistantContext,
  error: AssistantErrorInfo,
  remedy?: Remedy,
): void {
  stopWaiting(ctx)
  ctx.store.setState({ error, ...remedy })
  notify(ctx, 'onError', error)
}

/** The chat cannot continue; the user must start a new one. */
export function closeChat(ctx: AssistantContext): void {
  stopWaiting(ctx)
  ctx.store.setState({ error: null, connectionStatus: 'not_connected', needsNewSession: true })
}

export const OFFLINE_ERROR = {
  message: 'No internet connection',
  description: 'Will reconnect automatically when internet is restored.',
}
