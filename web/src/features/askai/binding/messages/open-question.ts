/**
 * Tracks a question until its reply has ended, so that a cut-off answer never looks finished and can be
 * retried.
 */
import type { OutgoingMessage } from '@/features/agent'
import { localMessage } from '../chat-helpers'
import { clearStreamIdleTimer, reportAssistantError, stopWaiting, type AssistantContext } from '../runtime'
import { chatOf, type AssistantState } from '../store/assistant-store'
import type { ChatMessage } from '../store/types'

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

/** By chat, the last question that was left before its reply, and what the chat held before it. */
const leftQuestions = new Map<string, { request: OutgoingMessage; chat: ChatMessage[] }>()

/** For `reopenQuestion`: the store holds no sound and no files. */
export function keepLeftQuestion({ store }: AssistantContext, request?: OutgoingMessage): void {
  if (!request?.audio && !request?.files?.length) return
  const state = store.getState()
  const chat = chatOf(state)
  const index = chat.findLastIndex(({ role }) => role === 'user')
  leftQuestions.set(state.sessionId, { request, chat: chat.slice(0, index) })
}

/** Returns nothing if the platform has answered it meanwhile. */
function takeLeftQuestion({ sessionId }: AssistantState, chat: ChatMessage[]): OutgoingMessage | undefined {
  const left = leftQuestions.get(sessionId)
  leftQuestions.delete(sessionId)
  const known = new Set(left?.chat.map(({ id }) => id))
  return chat.some(({ id, role }) => role === 'assistant' && !known.has(id)) ? undefined : left?.request
}

/** Once the chat has connected, it offers to retry a question whose reply was lost by a reload or by leaving. */
export function reopenQuestion({ store, runtime }: AssistantContext): void {
  if (runtime.openQuestion) return
  const state = store.getState()
  const chat = chatOf(state)
  const question = chat.findLast(({ role }) => role === 'user')
  let request = takeLeftQuestion(state, chat)
  if (request && !question?.isUnanswered)
    state.addMessage(localMessage('user', request.message ?? '', { files: request.files }))
  // A reload loses the files, and without them it would be another question
  if (question?.isUnanswered && !question.files?.length) request ??= { message: question.content }
  if (request) runtime.openQuestion = { request, hasReplyBegun: true, isRepeated: false }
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
