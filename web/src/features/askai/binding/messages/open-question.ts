/**
 * Tracks a question until its reply has ended, so that a cut-off answer never looks finished and can be
 * retried.
 */
import type { OutgoingMessage } from '@/features/agent'
import { clearStreamIdleTimer, reportAssistantError, stopWaiting, type AssistantContext } from '../runtime'
import { chatOf } from '../store/assistant-store'

/** How long the agent may stay silent, before its reply and within it. */
const SILENCE_LIMIT_MS = 30_000

export function isBusy({ store }: AssistantContext): boolean {
  const { isStreaming, isWaitingForResponse } = store.getState()
  return isStreaming || isWaitingForResponse
}

export function armStreamIdleTimer(ctx: AssistantContext): void {
  const { runtime } = ctx
  clearStreamIdleTimer(ctx)
  runtime.streamIdleTimer = setTimeout(() => {
    // These requests have timeouts of their own
    if (runtime.runningTools.size > 0) armStreamIdleTimer(ctx)
    else if (runtime.openQuestion) reportUnfinishedReply(ctx, 'Request timed out')
    else stopWaiting(ctx)
  }, SILENCE_LIMIT_MS)
}

export function reportUnfinishedReply(ctx: AssistantContext, message: string, code?: string): void {
  reportAssistantError(ctx, { message, description: 'please try again', code }, { canRetry: true })
}

/** The chat counts as busy for another 30 s. */
export function keepWaiting(ctx: AssistantContext): void {
  if (!isBusy(ctx)) ctx.store.setState({ isWaitingForResponse: true, error: null, canRetry: false })
  armStreamIdleTimer(ctx)
}

/** Call this when an unfinished reply is given up: "650 mg" may have been cut to "65", which must not read as whole. */
export function markCutOff({ store, runtime }: AssistantContext): void {
  const last = chatOf(store.getState()).at(-1)
  if (runtime.openQuestion && last?.role === 'assistant' && last.content)
    store.getState().updateMessage(last.id, { content: `${last.content}…` })
}

export function awaitReply(ctx: AssistantContext, request: OutgoingMessage): void {
  markCutOff(ctx)
  ctx.runtime.openQuestion = { request, hasReplyBegun: false, isRepeated: false }
  keepWaiting(ctx)
}

/** Call this before a part of a reply is added to the chat. */
export function noteReplyPart({ store, runtime }: AssistantContext): void {
  const question = runtime.openQuestion
  if (!question) return
  question.hasReplyBegun = true
  if (!question.isRepeated) return
  question.isRepeated = false
  const chat = chatOf(store.getState())
  store.getState().setMessages(chat.slice(0, chat.findLastIndex(({ role }) => role === 'user') + 1))
}

export function endReply(ctx: AssistantContext): void {
  const { store, runtime } = ctx
  runtime.openQuestion = null
  const chat = chatOf(store.getState())
  // Leaving the session ends the reply too, but the question must be there on return
  if (!runtime.disposed && chat.some(({ isUnanswered }) => isUnanswered))
    store
      .getState()
      .setMessages(
        chat.map((message) => (message.isUnanswered ? { ...message, isUnanswered: false } : message)),
      )
  stopWaiting(ctx)
}

/** Once the chat has connected, it offers to retry a question whose reply was lost by a reload or by leaving. */
export function reopenQuestion({ store, runtime }: AssistantContext): void {
  const question = chatOf(store.getState()).findLast(({ role }) => role === 'user')
  // Files don't survive, and without them it would be another question
  if (runtime.openQuestion || !question?.isUnanswered || question.files?.length) return
  runtime.openQuestion = { request: { message: question.content }, hasReplyBegun: true, isRepeated: false }
}

/** Adds no second bubble. While disconnected, the agent client holds the message until it has connected. */
export function repeatOpenQuestion(ctx: AssistantContext): void {
  const request = ctx.runtime.openQuestion?.request
  if (!request) return
  ctx.runtime.openQuestion = { request, hasReplyBegun: false, isRepeated: true }
  stopWaiting(ctx)
  keepWaiting(ctx)
  ctx.sdk.sendMessage(request)
}
