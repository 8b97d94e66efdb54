/*
 * Connects the agent client's events to the functions that change the chat, and decides what a
 * lost connection or a platform error means for the user. `wireAgentEvents` wraps each handler so
 * that `onEvent` is told afterwards, and stores a remover that `unwireAgentEvents` runs later.
 * Disconnections and parsing errors draw on the same `runtime.retryAttempts`, which
 * `resetRetryState` sets back to zero on a connection or when a reply starts streaming.
 */
import {
  DisconnectionReason,
  TIRSA_REALTIME_ERROR_CODES as CODES,
  TirsaErrorCode,
  type AgentEnvelope,
  type AgentEventMap,
  type DisconnectionDetails,
} from '@/features/agent'
import { onToolCall } from '../messages/elicitation-events'
import { isBusy, reportUnfinishedReply } from '../messages/open-question'
import {
  onAudioTranscript,
  onClientToolEvent,
  onEndOfStream,
  onMessageChunk,
  onProgressMessage,
  onServerTool,
} from '../messages/reply-events'
import {
  closeChat,
  isOnline,
  logFailure,
  notify,
  OFFLINE_ERROR,
  reportAssistantError,
  resetRetryState,
  setConnectionStatus,
  type AssistantContext,
} from '../runtime'

/** After this many failures in a row there are no more retries, manual or automatic. */
export const MAX_RETRY_ATTEMPTS = 2

function onConnected(ctx: AssistantContext): void {
  const question = ctx.runtime.openQuestion
  // A reply does not resume on a new connection; a question that is still buffered may be about to be sent
  const isCutOff = question && (question.hasReplyBegun || !isBusy(ctx))
  // Once connected, a later refusal may again be answered with one automatic new chat.
  ctx.runtime.isReplacingRefusedChat = false
  ctx.actions.adoptSession()
  resetRetryState(ctx)
  setConnectionStatus(ctx, 'connected')
  // Comes last, because `resetRetryState` would clear an error reported before it.
  if (isCutOff) reportUnfinishedReply(ctx, 'Response interrupted', TirsaErrorCode.CONNECTION)
}

function onDisconnected(ctx: AssistantContext, { reason }: DisconnectionDetails): void {
  // The client closed the connection itself, so there is no failure to show.
  if (reason === DisconnectionReason.CLIENT_CLOSED) return
  const { runtime } = ctx
  const failure = { message: 'Something went wrong!', code: TirsaErrorCode.CONNECTION }
  runtime.connectStartedAt = performance.now()
  setConnectionStatus(ctx, 'not_connected')
  // Being offline uses up no attempt. `OFFLINE_ERROR` overrides the message but keeps the code.
  if (!isOnline()) reportAssistantError(ctx, { ...failure, ...OFFLINE_ERROR }, { canRetry: false })
  else if (runtime.retryAttempts < MAX_RETRY_ATTEMPTS) {
    // With a limit of 2, the first two failures (0 to 1, 1 to 2) offer a retry, and the third asks
    // for a new chat.
    runtime.retryAttempts++
    reportAssistantError(ctx, { ...failure, description: 'Please try again.' }, { canRetry: true })
  } else
    reportAssistantError(
      ctx,
      { ...failure, description: 'Please start a new Chat.' },
      { needsNewSession: true },
    )
}

function onErrorEvent(ctx: AssistantContext, event: AgentEnvelope | Error): void {
  // Only the platform's code counts: an Error has an unrelated `code` too
  const given = 'data' in event ? event.data?.['code'] : undefined
  const code = typeof given === 'string' ? given : undefined
  switch (code ?? '') {
    case CODES.SESSION_INACTIVE:
      return closeChat(ctx)
    case CODES.SESSION_TOKEN_MISMATCH: {
      const description = 'Please start a new chat from onError callback'
      return reportAssistantError(
        ctx,
        { message: 'Session not found', description, code },
        { needsNewSession: true },
      )
    }
    case CODES.SESSION_NOT_OWNED:
      return ctx.actions.replaceRefusedChat()
    case CODES.INVALID_EVENT:
    case CODES.INVALID_CONTENT_TYPE:
      return logFailure('The platform refused a message', { code })
    case CODES.PARSING_ERROR:
      // Retried automatically only when nothing has failed since the last success. A second
      // parsing error, or one after a counted disconnection, is reported instead.
      if (ctx.runtime.retryAttempts > 0) return reportUnfinishedReply(ctx, 'Error parsing request', code)
      ctx.runtime.retryAttempts++
      return void ctx.actions.retry()
    default:
      reportUnfinishedReply(ctx, code === CODES.TIMEOUT ? 'Request timed out' : 'Something went wrong', code)
  }
}

export function unwireAgentEvents({ runtime }: AssistantContext): void {
  // `splice(0)` empties the list as it hands over the removers, so a second call does nothing.
  for (const remove of runtime.registeredListeners.splice(0)) remove()
}

/** Replaces the listeners that it registered before. */
export function wireAgentEvents(ctx: AssistantContext): void {
  const listen = <Name extends keyof AgentEventMap>(
    name: Name,
    handle?: (ctx: AssistantContext, ...args: AgentEventMap[Name]) => void,
  ) => {
    const listener = (...args: AgentEventMap[Name]) => {
      // `finally` tells `onEvent` even when the handler throws, and the error still reaches the
      // agent client.
      try {
        handle?.(ctx, ...args)
      } finally {
        notify(ctx, 'onEvent', name, args[0])
      }
    }
    ctx.sdk.on(name, listener)
    // `off` gets the very wrapper that `on` got, as the bare handler was never registered.
    ctx.runtime.registeredListeners.push(() => ctx.sdk.off(name, listener))
  }
  // Every session start wires again; without this, each chunk would be appended twice.
  unwireAgentEvents(ctx)
  listen('connected', onConnected)
  listen('disconnected', onDisconnected)
  listen('error', onErrorEvent)
  listen('message_chunk', onMessageChunk)
  listen('end_of_stream', onEndOfStream)
  listen('progress_message', onProgressMessage)
  listen('audio_transcript', onAudioTranscript)
  // Has no handler and changes nothing in the chat, but still reaches `onEvent`.
  listen('tips_message')
  listen('tool_call', onToolCall)
  listen('tool_start', (ctx, event) => onServerTool(ctx, event, false))
  listen('tool_end', (ctx, event) => onServerTool(ctx, event, true))
  listen('client_tool_call', onClientToolEvent)
  listen('client_tool_progress', onClientToolEvent)
  listen('client_tool_result', onClientToolEvent)
}
