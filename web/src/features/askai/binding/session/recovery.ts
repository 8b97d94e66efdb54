/** How the chat handles agent client errors, "Retry", and going offline and online. */
import { TIRSA_RECOVERY_REASON as REASON, TirsaErrorCode, type ClientErrorRecord } from '@/features/agent'
import { keepWaiting, repeatOpenQuestion } from '../messages/open-question'
import {
  closeChat,
  errorStatusOf,
  hasAgentSession,
  isAgentConnected,
  isOnline,
  logFailure,
  notify,
  OFFLINE_ERROR,
  reportAssistantError,
  resetRetryState,
  setConnectionStatus,
  toErrorInfo,
  type AssistantContext,
} from '../runtime'
import { MAX_RETRY_ATTEMPTS } from './agent-events'
import { end, replaceRefusedChat, start, startNewChat } from './lifecycle'

const CAN_RETRY = { canRetry: true }

/**
 * The checks run from the most specific to the most general: a disposed chat ignores the error, a
 * recording failure leaves the connection alone, being offline hides the other causes, and only
 * then does the reason decide. Errors without a reason go on to `handleByCode`.
 */
export function handleSdkError(ctx: AssistantContext, error: ClientErrorRecord): void {
  if (ctx.runtime.disposed) return
  logFailure('Error thrown from SDK', error)
  notify(ctx, 'onSdkError', error)
  if (error.code === TirsaErrorCode.RECORDING)
    return notify(ctx, 'onError', toErrorInfo('Recording failed', error))
  // Tested before the reason, so an expired login reported while the browser is offline shows the
  // offline error and does not end the chat.
  if (!isOnline()) {
    setConnectionStatus(ctx, 'not_connected')
    return reportAssistantError(ctx, OFFLINE_ERROR)
  }
  switch (error.reason) {
    case REASON.SESSION_FORBIDDEN:
      // Any level other than 'user', the empty string included, is treated as a guest.
      return ctx.store.getState().level === 'user' ? handleAuthExpired(ctx, error) : replaceGuest(ctx)
    case REASON.AUTH_EXPIRED:
      return handleAuthExpired(ctx, error)
    case REASON.SESSION_NOT_FOUND:
      return closeChat(ctx)
    case REASON.RETRY_LATER:
      return setConnectionStatus(ctx, 'connecting')
    case undefined:
      handleByCode(ctx, error)
  }
}

function handleByCode(ctx: AssistantContext, error: ClientErrorRecord): void {
  if (error.code === TirsaErrorCode.CONNECTION) return handleConnectionError(ctx, error)
  if (error.code !== TirsaErrorCode.API && error.code !== TirsaErrorCode.SESSION)
    return reportAssistantError(ctx, toErrorInfo('Something went wrong', error), CAN_RETRY)
  if (errorStatusOf(error) === 404) return closeChat(ctx)
  setConnectionStatus(ctx, 'not_connected')
  reportAssistantError(ctx, toErrorInfo('Something went wrong!', error), CAN_RETRY)
}

/**
 * Does nothing while connected, without a live session, or during a pending start. Otherwise each
 * error uses up one automatic start, until MAX_RETRY_ATTEMPTS is reached and the user is offered
 * Retry instead.
 */
function handleConnectionError(ctx: AssistantContext, error: ClientErrorRecord): void {
  const { runtime } = ctx
  // Ending a session cancels its tools, whose replies may find the connection closed: no reason to reconnect
  if (isAgentConnected(ctx) || !runtime.hasLiveSession || runtime.pendingStart) return
  setConnectionStatus(ctx, 'not_connected')
  if (runtime.retryAttempts >= MAX_RETRY_ATTEMPTS)
    return reportAssistantError(ctx, toErrorInfo('Trying to connect...', error), CAN_RETRY)
  runtime.retryAttempts++
  void start(ctx)
}

function replaceGuest(ctx: AssistantContext): void {
  // Both copies of the tokens, the store's and the client's, go before the replacement chat is
  // requested, so it does not start with the refused identity.
  ctx.store.getState().clearUser()
  ctx.sdk.clearTokens()
  replaceRefusedChat(ctx)
}

function handleAuthExpired(ctx: AssistantContext, { reason }: ClientErrorRecord): void {
  const description = 'Your session has expired. Please reload the page to continue.'
  ctx.store.getState().clearUser()
  // Must follow `clearUser`, which resets `authExpired` to false along with the other session
  // fields.
  ctx.store.setState({ authExpired: true })
  reportAssistantError(ctx, { message: 'Session expired', description, reason })
  notify(ctx, 'onAuthExpired')
  end(ctx, 'auth_expired')
}

/** Reconnects if needed, and resends a question whose reply never finished. */
export async function retry(ctx: AssistantContext): Promise<void> {
  // The order matters: a chat that needs a new session gets one, a requested session is started
  // again, and a working connection only has its question repeated. What remains is a lost
  // connection, which is restarted only when the browser is online.
  const { store, runtime } = ctx
  if (store.getState().needsNewSession) return startNewChat(ctx)
  store.setState({ error: null, canRetry: false })
  if (runtime.requestedSessionId) return start(ctx)
  if (isAgentConnected(ctx)) {
    setConnectionStatus(ctx, 'connected')
    return repeatOpenQuestion(ctx)
  }
  if (!isOnline()) return handleNetworkChange(ctx, { online: false })

  // However often the doctor tries during an outage, it must not close the chat
  runtime.retryAttempts = 0
  repeatOpenQuestion(ctx)
  return start(ctx)
}

export function handleNetworkChange(ctx: AssistantContext, { online }: { online: boolean }): void {
  const { store, runtime } = ctx
  if (!online) {
    setConnectionStatus(ctx, 'not_connected')
    return reportAssistantError(ctx, {
      ...OFFLINE_ERROR,
      description: 'Please check your internet connection.',
    })
  }
  // Without a connection, coming back online restarts only a chat that had begun to connect, whose
  // login is still valid, and that is not waiting for a new session with none held.
  if (isAgentConnected(ctx)) {
    setConnectionStatus(ctx, 'connected')
    resetRetryState(ctx)
    // The connection survived the outage, so the reply may still arrive
    if (runtime.openQuestion) keepWaiting(ctx)
    return
  }
  const hasSession = hasAgentSession(ctx)
  const { needsNewSession, authExpired } = store.getState()
  if (runtime.connectStartedAt === null || authExpired || (needsNewSession && !hasSession)) return
  resetRetryState(ctx)
  repeatOpenQuestion(ctx)
  // The agent client reconnects a session that it holds by itself
  if (!hasSession) void start(ctx)
}
