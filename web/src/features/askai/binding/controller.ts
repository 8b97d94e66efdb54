/*
 * Joins one SDK client to the chat store and returns the actions that drive it. Creation follows a
 * fixed order: the stored session may be cleared, the kept credentials are read, the SDK is built
 * with them, store and network listeners are attached, and the client tools are declared. Actions,
 * SDK callbacks and listeners share one context, so they work on the same store, runtime and
 * client. Disposal marks that runtime first, then detaches the listeners and ends the session.
 */
import {
  ConnectionType,
  TirsaSDK,
  type AgentSessionRecord,
  type ClientErrorRecord,
  type ClientToolDefinition,
  type TirsaSDKConfig,
  type TokenExchangeResponse,
  type UserFeedback,
} from '@/features/agent'
import { clearElicitation, sendMessage, sendSuggestion, type SendInput } from './messages/send-message'
import { cancelRecording, startRecording, stopRecording } from './messages/voice-messages'
import {
  createAssistantRuntime,
  isAgentConnected,
  isOnline,
  logFailure,
  notify,
  type AssistantCallbacks,
  type AssistantContext,
  type StartOptions,
} from './runtime'
import { syncTools } from './session/client-tools'
import { adoptSession, end, replaceRefusedChat, start, startNewChat } from './session/lifecycle'
import { handleNetworkChange, handleSdkError, retry } from './session/recovery'
import type { AssistantStore } from './store/assistant-store'

export interface AssistantOptions
  extends
    AssistantCallbacks,
    Omit<TirsaSDKConfig, 'callbacks' | 'clientTools' | 'refreshToken' | 'sessToken' | 'level'> {
  /** A past agent session to open. It wins over `force`. */
  sessionId?: string
  tools?: readonly ClientToolDefinition[]
}

export type AssistantController = ReturnType<typeof createAssistantController>
export type ControllerActions = AssistantController['actions']

function onTokenExchange(ctx: AssistantContext, response: TokenExchangeResponse): void {
  // A token response can arrive after dispose, and a retired controller must not write to a store
  // that outlives it.
  if (ctx.runtime.disposed) return
  const { userId, clearSession, setTokens } = ctx.store.getState()
  // With no stored userId the comparison is skipped, so a first sign-in keeps the chat unless
  // userid_change_detected is set. With 'u1' stored and 'u2' returned, the session is cleared
  // before the new tokens are stored.
  const { user_id, sess_token, refresh_token, level } = response
  // One user's chats must never be shown to the next
  if ((userId && user_id && userId !== user_id) || response.userid_change_detected) clearSession()
  setTokens({ userId: user_id, sessToken: sess_token, refreshToken: refresh_token, level })
  notify(ctx, 'onTokenExchange', response)
}

/** Resolves to whether the request succeeded. */
async function logged(failureText: string, request: () => Promise<void>): Promise<boolean> {
  try {
    await request()
    return true
  } catch (error) {
    logFailure(failureText, error)
    // The error stops here, so the feedback actions branch on false and need no catch of their
    // own.
    return false
  }
}

function createActions(ctx: AssistantContext) {
  const { store, sdk } = ctx
  return {
    sendMessage: (input: string | SendInput) => sendMessage(ctx, input),
    sendSuggestion: (value: string) => sendSuggestion(ctx, value),
    clearElicitation: (toolKey: string, reason?: string) => clearElicitation(ctx, toolKey, reason),
    start: (options?: StartOptions) => start(ctx, options),
    loadSession: (sessionId: string) => start(ctx, { sessionId }),
    startNewChat: () => startNewChat(ctx),
    retry: () => retry(ctx),
    end: () => end(ctx),
    startRecording: (microphoneId?: string) => startRecording(ctx, microphoneId),
    stopRecording: () => stopRecording(ctx),
    cancelRecording: () => cancelRecording(ctx),

    getPastSessions: async (): Promise<AgentSessionRecord[]> => {
      try {
        // At any level but 'user' the && gives false without a request, and || turns that into [].
        // A response without data gives [] as well.
        return (store.getState().level === 'user' && (await sdk.getPastSessions()).data) || []
      } catch (error) {
        logFailure('Error fetching past sessions', error)
        return []
      }
    },
    sendMessageFeedback: async (messageId: string, feedback: UserFeedback, reason?: string) => {
      const send = () => sdk.sendMessageFeedback(messageId, feedback, reason)
      // The store is updated only after the request has succeeded, so a failed or disconnected
      // attempt never shows as given feedback.
      if (isAgentConnected(ctx) && (await logged('Error sending feedback', send)))
        store.getState().updateMessage(messageId, { feedback })
    },
    sendSessionFeedback: async (feedbacks?: unknown[], score?: number) =>
      isAgentConnected(ctx) &&
      Boolean(feedbacks?.length || score) &&
      logged('Error sending session feedback', () => sdk.sendSessionFeedback(feedbacks, score)),
    clearUser: () => {
      store.getState().clearUser()
      sdk.clearTokens()
    },
  }
}

/** Ties one agent client to the chat store. Callbacks and tools are read at each use, the other options once. */
export function createAssistantController(store: AssistantStore, latestOptions: () => AssistantOptions) {
  // sessionId is kept on the runtime as requestedSessionId and is not passed to the SDK
  // constructor.
  const { sessionId, force, userId, connectionType = ConnectionType.SOCKET, ...options } = latestOptions()
  const runtime = { ...createAssistantRuntime(), requestedSessionId: sessionId }
  // A sessionId cancels force in both places: nothing is cleared here, and the SDK is built with
  // force false.
  if (force && !sessionId) store.getState().clearSession()
  store.setState({ authExpired: false })

  // getState returns a snapshot, so it is read after the changes above. A stored userId wins over
  // the one in the options, and empty stored values reach the SDK as undefined.
  const kept = store.getState()
  // The SDK callbacks close over ctx while it is still being built. That works as long as they run
  // after this statement; a call made during construction would throw, because ctx is not yet
  // initialised.
  const ctx: AssistantContext = {
    store,
    runtime,
    callbacks: latestOptions,
    getTools: () => latestOptions().tools ?? [],
    sdk: new TirsaSDK({
      ...options,
      connectionType,
      force: force && !sessionId,
      userId: kept.userId || userId,
      refreshToken: kept.refreshToken || undefined,
      sessToken: kept.sessToken || undefined,
      level: kept.level || undefined,
      callbacks: {
        onError: (error) => handleSdkError(ctx, error),
        onTokenExchange: (response) => onTokenExchange(ctx, response),
      },
    }),
    actions: {
      retry: () => retry(ctx),
      replaceRefusedChat: () => replaceRefusedChat(ctx),
      adoptSession: () => adoptSession(ctx),
      handleSdkError: (error) => handleSdkError(ctx, error as ClientErrorRecord),
    },
  }

  // The store calls this on every change, so the comparison limits onConnectionChange to real
  // transitions.
  const stopWatching = store.subscribe(({ connectionStatus }, before) => {
    if (connectionStatus !== before.connectionStatus) notify(ctx, 'onConnectionChange', connectionStatus)
  })
  const onNetworkChange = () => handleNetworkChange(ctx, { online: isOnline() })
  for (const event of ['online', 'offline']) window.addEventListener(event, onNetworkChange)
  // The browser events report changes only, so the state at creation has to be handled by hand;
  // otherwise a page opened offline would go unnoticed.
  onNetworkChange()
  // Before any start, so that a new session is created with the declarations
  syncTools(ctx)

  return {
    sdk: ctx.sdk,
    actions: createActions(ctx),
    syncTools: (tools: AssistantOptions['tools']) => syncTools(ctx, tools),
    dispose(reason = 'unmount'): void {
      if (runtime.disposed) return
      // Set before end runs, so that endReply leaves the isUnanswered marks in place and a
      // question can be offered again later. It also makes a second dispose do nothing.
      runtime.disposed = true
      // Unsubscribed before end, so a status change caused by the teardown is not reported to
      // onConnectionChange.
      stopWatching()
      for (const event of ['online', 'offline']) window.removeEventListener(event, onNetworkChange)
      end(ctx, reason)
    },
  }
}
