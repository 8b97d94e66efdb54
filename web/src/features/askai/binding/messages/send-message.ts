/*
 * Turns text, files, a voice clip or the answer to an elicitation into a request to the agent, and
 * echoes it in the chat. `sendMessage` rejects empty input and then picks a route:
 * `answerElicitation` calls the tool directly, while `sendPlain` sends a message and closes or
 * declines open elicitations. A failed tool call falls back to a message that carries the error.
 * Both routes read and patch the store's `elicitationState`. `sendSuggestion` may answer locally,
 * and then leaves that exchange in `runtime.initialPrompts` for the next request.
 */
import { sleep } from '@common/sleep.ts'
import { TIRSA_COMPONENTS, type AudioChunk, type OutgoingMessage } from '@/features/agent'
import { friendlyErrorMessage, isCardComponent, localMessage } from '../chat-helpers'
import { isAgentConnected, logFailure, notify, setConnectionStatus, type AssistantContext } from '../runtime'
import { chatOf, greetingOf } from '../store/assistant-store'
import type { ChatMessage, ElicitationEntry, Fields } from '../store/types'
import { openFieldsOf, toolParamsOf, type ElicitationAnswer } from './elicitation-answer'
import { awaitReply, keepWaiting } from './open-question'

export interface SendInput extends ElicitationAnswer {
  files?: File[]
  audio?: AudioChunk
  /** The input answers the elicitation under `tool_key`. */
  toolCalled?: boolean
  tool_key?: string
  tool_declined?: boolean
  tool_result?: Fields
}

export const TOOL_CALL_FAILED = 'Tool call failed'
const CANNED_ANSWER_DELAY_MS = 1000
const CLOSED = { active: false, disabled: true }

const entryOf = ({ store }: AssistantContext, key = '') => store.getState().elicitationState[key]

/**
 * An unknown key is ignored, so callers need not check it. The merge is shallow: a nested object
 * such as `server_input` is replaced whole unless the caller spreads the old one.
 */
function patchEntry(ctx: AssistantContext, key = '', patch: Partial<ElicitationEntry>): void {
  const entry = entryOf(ctx, key)
  if (entry) ctx.store.getState().upsertElicitationState(key, { ...entry, ...patch })
}

function isEmpty({ store }: AssistantContext, input: SendInput): boolean {
  const { toolCalled, files, message, audio, selectedComponent, tool_result } = input
  if (toolCalled || files?.length || message?.trim() || audio?.audio || selectedComponent || tool_result)
    return false
  // Blank input is still accepted while an elicitation is active, since sending it can close or
  // decline that elicitation.
  return !Object.values(store.getState().elicitationState).some(({ active }) => active)
}

/**
 * A card's `tool_result`, files, a clip or a refusal cannot travel as tool parameters here, so
 * such input takes the message route even when `toolCalled` is set.
 */
function answersByToolCall(entry: ElicitationEntry, input: SendInput): boolean {
  const awaitsAnswer = entry.active && !(isCardComponent(entry.component) && input.tool_result)
  return (
    awaitsAnswer && Boolean(input.toolCalled) && !input.files?.length && !input.audio && !input.tool_declined
  )
}

function pillLabelOf(entry: ElicitationEntry | undefined, { selectedComponent }: SendInput): string {
  const label = entry?.component === TIRSA_COMPONENTS.PILL && selectedComponent?.['label']
  return typeof label === 'string' ? label : ''
}

/** What the agent must be told because it was only shown locally: the greeting, and a canned answer. */
function initialPromptsOf({ store, runtime }: AssistantContext): OutgoingMessage['initial_prompts'] {
  const { length } = chatOf(store.getState())
  // Callers must ask before the new question is added to the chat. After a canned answer the chat
  // holds two messages, the pick and the answer, so the prompt is still sent; once the chat is
  // longer it is not repeated.
  if (length <= 2 && runtime.initialPrompts.length === 1) return runtime.initialPrompts
  const text = greetingOf(store.getState())?.text
  return length === 0 && text ? [{ role: 'assistant', text }] : undefined
}

function addAndNotify(ctx: AssistantContext, message: ChatMessage): void {
  ctx.store.getState().addMessage(message)
  notify(ctx, 'onMessage', message)
}

/** Shows the user's message first, so that a send that fails at once shows as a failure of that message. */
function echoAndSend(
  ctx: AssistantContext,
  request: OutgoingMessage,
  content: string,
  clip?: AudioChunk,
): void {
  const state = ctx.store.getState()
  const { files = [] } = request
  // A request with nothing to show, such as a bare `tool_result`, is sent without a new message
  // and without `awaitReply`.
  if (content || files.length > 0 || clip) {
    // The greeting becomes a real message only now, ahead of the first question, so that it stays
    // above it.
    const greeting = chatOf(state).length === 0 && greetingOf(state)?.text
    if (greeting) state.addMessage(localMessage('assistant', greeting, { id: 'initial-bot-message' }))
    // Without its Base64 text: four minutes of dictation would fill the session storage
    const audio = clip && { format: clip.format, duration: clip.duration, timestamp: clip.timestamp }
    awaitReply(ctx, request)
    addAndNotify(ctx, localMessage('user', content, { files, audio, isUnanswered: content !== '' }))
  }
  ctx.sdk.sendMessage(request)
}

async function callToolChecked(
  ctx: AssistantContext,
  entry: ElicitationEntry,
  params: Fields,
): Promise<void> {
  // Throwing here sends a lost connection through the same fallback as a tool that fails.
  if (!isAgentConnected(ctx)) throw new Error('Not connected to the server')
  await ctx.sdk.callTool(entry.tool_id, entry.messageId, params)
}

/** When the call works, nothing is added to the chat here: its outcome arrives as an event. */
async function answerElicitation(
  ctx: AssistantContext,
  entry: ElicitationEntry,
  input: SendInput,
): Promise<void> {
  const params = toolParamsOf(entry, input)
  // Without parameters there is nothing to answer with, and the elicitation stays open.
  if (Object.keys(params).length === 0) return
  const { sessionId } = ctx.store.getState()
  const pillLabel = pillLabelOf(entry, input)
  // The answer is stored before the call, on top of earlier input. The entry is not closed here;
  // in this function only a failure does that.
  patchEntry(ctx, input.tool_key, {
    server_input: { ...entry.server_input, ...params },
    response_value: { label: pillLabel || input.message || '' },
    ...(entry.component === TIRSA_COMPONENTS.OTP && {
      otpFields: [...openFieldsOf(entry), 'mcp_meta_fields'],
    }),
  })
  // The chat is busy from the pick on: the outcome starts a reply, which would cut off the one to another question
  ctx.runtime.runningTools.add(entry.tool_id)
  keepWaiting(ctx)
  try {
    await callToolChecked(ctx, entry, params)
  } catch (error) {
    logFailure('error calling tool', error)
    // The user may have switched chats during the call, and the failure must not appear in the
    // other one.
    if (ctx.runtime.disposed || ctx.store.getState().sessionId !== sessionId) return
    patchEntry(ctx, input.tool_key, CLOSED)
    // Earlier results are kept and the error is added. The echoed message shows the picked pill's
    // label, or "Tool call failed" if there is none.
    const tool_result = { ...entry.tool_result, error: `${TOOL_CALL_FAILED}: ${friendlyErrorMessage(error)}` }
    echoAndSend(ctx, { tool_result }, pillLabel || TOOL_CALL_FAILED)
  } finally {
    ctx.runtime.runningTools.delete(entry.tool_id)
  }
}

/** Sending any other message while the last reply's elicitations are open declines them. */
function sendPlain(ctx: AssistantContext, input: SendInput, autoForward: boolean): void {
  const { message = '', files, audio, tool_key } = input
  const entry = entryOf(ctx, tool_key)
  // Forwarding a result automatically is not a choice by the user, so it leaves the other open
  // elicitations alone.
  const openKeys = (!autoForward && chatOf(ctx.store.getState()).at(-1)?.tool_keys) || []
  // Must be worked out before the loop below closes the entries, or none would be active and
  // nothing would be declined.
  const declines = input.tool_declined || openKeys.some((key) => entryOf(ctx, key)?.active)
  const request: OutgoingMessage = {
    message,
    files,
    audio,
    initial_prompts: initialPromptsOf(ctx),
    tool_result: input.tool_result ?? entry?.tool_result,
    ...(declines && { tool_declined: true, tool_id: entry?.tool_id }),
  }
  const label = pillLabelOf(entry, input) || message
  for (const key of openKeys) patchEntry(ctx, key, CLOSED)
  // An answer recorded earlier survives a send without text: with "Yes" stored and an empty label,
  // "Yes" stays. A new label replaces it.
  patchEntry(ctx, tool_key, {
    ...CLOSED,
    ...((label || !entry?.response_value) && { response_value: { label } }),
  })
  // The chat shows the pill's label, while the agent receives the original message.
  echoAndSend(ctx, request, label, audio)
}

/**
 * Never rejects. `autoForward` marks an elicitation's result that the binding itself forwards to the agent.
 */
export async function sendMessage(
  ctx: AssistantContext,
  textOrInput: string | SendInput,
  { autoForward = false } = {},
): Promise<void> {
  const input = typeof textOrInput === 'string' ? { message: textOrInput } : textOrInput
  if (isEmpty(ctx, input)) return console.warn('[assistant]: rejected sendMessage')
  // Comes after the empty check, so a rejected send leaves the shown error and its retry in place.
  ctx.store.setState({ error: null, canRetry: false })
  if (isAgentConnected(ctx)) setConnectionStatus(ctx, 'connected')
  try {
    const entry = entryOf(ctx, input.tool_key)
    if (entry && answersByToolCall(entry, input)) await answerElicitation(ctx, entry, input)
    else sendPlain(ctx, input, autoForward)
  } catch (error) {
    logFailure('Failed to sendMessage', error)
  }
}

/** The user picked one of the greeting's suggestions. */
export async function sendSuggestion(ctx: AssistantContext, value: string): Promise<void> {
  const { store, runtime } = ctx
  const { sessionId } = store.getState()
  const greeting = greetingOf(store.getState())
  if (!greeting?.suggestions.length || !value) return
  const response = greeting.suggestions.find((suggestion) => suggestion.value === value)?.response ?? ''
  // Set even without a canned answer: the agent then gets the greeting as context along with the
  // picked value.
  runtime.initialPrompts = [{ role: 'assistant', text: `${greeting.text} ${response}` }]
  if (!response) return sendMessage(ctx, value)

  addAndNotify(ctx, localMessage('user', value))
  store.setState({ isWaitingForResponse: true })
  await sleep(CANNED_ANSWER_DELAY_MS)
  // A real question asked during the delay, another chat or disposal drops the canned answer. The
  // waiting flag is then left alone, as it may belong to that question.
  if (runtime.disposed || runtime.openQuestion || store.getState().sessionId !== sessionId) return
  store.setState({ isWaitingForResponse: false })
  addAndNotify(ctx, localMessage('assistant', response))
}

export function clearElicitation(ctx: AssistantContext, tool_key: string, reason?: string): Promise<void> {
  // `tool_declined` rules out the tool call, so this goes through `sendPlain`, which closes the
  // entry and names its tool to the agent.
  return sendMessage(ctx, { message: reason || 'User aborted elicitation', tool_declined: true, tool_key })
}
