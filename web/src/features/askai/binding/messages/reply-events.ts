/** How the parts of a reply change the chat. */
import type { AgentEvent, ClientToolEvent } from '@/features/agent'
import { localMessage } from '../chat-helpers'
import {
  isAgentConnected,
  notify,
  resetRetryState,
  setConnectionStatus,
  type AssistantContext,
} from '../runtime'
import { chatOf } from '../store/assistant-store'
import type { ChatMessage } from '../store/types'
import { armStreamIdleTimer, awaitReply, endReply, isBusy, keepWaiting, noteReplyPart } from './open-question'

type TextEvent = AgentEvent<{ text: string }>

/**
 * Replies are recognized by the event's message id, and the guard also rules out `undefined`, so
 * the result of `at(-1)` can be passed in unchecked.
 */
const isReply = (message: ChatMessage | undefined, id: string): message is ChatMessage =>
  message?.role === 'assistant' && message.id === id

/**
 * The chat must not be empty: the index would then be -1 and `with` would throw a RangeError.
 * `with` returns a copy, so the store receives a new array.
 */
function patchLastMessage({ store }: AssistantContext, patch: Partial<ChatMessage>): void {
  const chat = chatOf(store.getState())
  store.getState().setMessages(chat.with(chat.length - 1, { ...chat.at(-1)!, ...patch }))
}

export function onMessageChunk(ctx: AssistantContext, { data: { text }, messageId }: TextEvent): void {
  const { store, runtime } = ctx
  if (!text || !messageId) return console.warn('[assistant]: Condition failed - missing text or messageId')
  noteReplyPart(ctx)
  // Runs only when the chat is not streaming yet, so a shown error and the retry count are reset
  // once rather than on each chunk.
  if (!store.getState().isStreaming) {
    store.setState({ isWaitingForResponse: false, isStreaming: true })
    resetRetryState(ctx)
  }
  armStreamIdleTimer(ctx)
  if (isAgentConnected(ctx)) setConnectionStatus(ctx, 'connected')

  const last = chatOf(store.getState()).at(-1)
  if (isReply(last, messageId)) {
    // After a break, "Let me check." and "Found it" become two paragraphs, but "Let me check.\n"
    // or " Found it" is joined as it stands. Empty content yields no last character, so a message
    // that so far held only a tool status gets no leading blank line.
    const startsParagraph = runtime.hadStreamBreak && /\S/.test(last.content.slice(-1)) && /^\S/.test(text)
    patchLastMessage(ctx, { content: last.content + (startsParagraph ? '\n\n' : '') + text })
  } else store.getState().addMessage(localMessage('assistant', text, { id: messageId }))
  runtime.hadStreamBreak = false
}

export function onEndOfStream(ctx: AssistantContext): void {
  endReply(ctx)
  const last = chatOf(ctx.store.getState()).at(-1)
  // A reply that added no assistant message leaves the user's message last, and then nothing is
  // announced.
  if (last?.role === 'assistant') notify(ctx, 'onMessage', last)
}

/** From now on the transcript replaces the voice message, including on a retry. */
export function onAudioTranscript(ctx: AssistantContext, { data: { text } }: TextEvent): void {
  const message = localMessage('user', text, { isUnanswered: true })
  awaitReply(ctx, { message: text })
  ctx.store.getState().addMessage(message)
  ctx.store.setState({ recordingStatus: 'idle', progressMessage: null })
  notify(ctx, 'onMessage', message)
}

/** The agent is working on something other than text. */
function onWork(ctx: AssistantContext, { hasEnded = false } = {}): void {
  ctx.runtime.hadStreamBreak = true
  // The end of a tool can come after the end of its reply, and must not make the chat busy again
  if (hasEnded && !isBusy(ctx)) return
  noteReplyPart(ctx)
  keepWaiting(ctx)
}

export function onProgressMessage(ctx: AssistantContext, { data }: TextEvent): void {
  onWork(ctx)
  ctx.store.setState({ progressMessage: data.text })
}

export function onServerTool(
  ctx: AssistantContext,
  event: AgentEvent<{ name?: string }>,
  hasEnded: boolean,
): void {
  const { name } = event.data
  onWork(ctx, { hasEnded })
  // The status goes only on the last message, and only if it belongs to this reply. Unlike a
  // client tool, a server tool that starts before any text creates no message.
  if (name && isReply(chatOf(ctx.store.getState()).at(-1), event.messageId))
    patchLastMessage(ctx, { toolCallStatus: hasEnded ? 'Tool call completed.' : `Calling tool: ${name}...` })
}

function statusLineOf(event: ClientToolEvent): string {
  const title = event.title ?? event.name
  if (event.type === 'call') return `${title}…`
  // With the title "Upload", step 2 of 5 reads "Upload (2/5)". The event's own message replaces
  // the title, and an undefined total drops the count.
  if (event.type === 'progress')
    return `${event.message ?? title}${event.total === undefined ? '' : ` (${event.progress}/${event.total})`}`
  const failed = 'error' in event.result || event.result.isError
  return `${failed ? "Couldn't complete" : 'Done'}: ${title}`
}

export function onClientToolEvent(
  ctx: AssistantContext,
  { data, messageId }: AgentEvent<ClientToolEvent>,
): void {
  const { store, runtime } = ctx
  if (data.type === 'call') runtime.runningTools.add(data.requestId)
  if (data.type === 'result') runtime.runningTools.delete(data.requestId)
  // Progress counts as ended here too, so only a new call can make an idle chat busy.
  onWork(ctx, { hasEnded: data.type !== 'call' })
  if (!messageId) return
  const toolCallStatus = statusLineOf(data)
  // Searches the whole chat, because a tool may report after newer messages were added. Only a
  // call creates the missing message; progress or a result without one is dropped.
  if (chatOf(store.getState()).some((message) => isReply(message, messageId)))
    store.getState().updateMessage(messageId, { toolCallStatus })
  else if (data.type === 'call')
    store.getState().addMessage(localMessage('assistant', '', { id: messageId, toolCallStatus }))
}
