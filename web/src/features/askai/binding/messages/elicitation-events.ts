/*
 * Turns a tool call event into an elicitation entry, a chat message and notifications. onToolCall
 * keys the entry by message and tool, and nextEntry combines the event with the earlier entry
 * under that key. Progress opens the entry for an answer, while success and failure disable it.
 * The store is updated before the callbacks are notified, and an outcome is forwarded to the agent
 * last.
 */
import {
  TIRSA_COMPONENTS,
  TIRSA_EICITATION_STATUS as STATUS,
  type AgentEvent,
  type ToolCallPayload,
} from '@/features/agent'
import { isCardComponent, questionText, toolKeyOf } from '../chat-helpers'
import { notify, type AssistantContext } from '../runtime'
import { chatOf } from '../store/assistant-store'
import type { ChatMessage, ElicitationEntry } from '../store/types'
import { fieldsWithoutValue, pickDefined } from './elicitation-answer'
import { mergeElicitationInput } from './elicitation-input'
import { endReply, noteReplyPart } from './open-question'
import { sendMessage, TOOL_CALL_FAILED } from './send-message'

type Details = NonNullable<ToolCallPayload['details']> & { component: string }
type Identity = Pick<ElicitationEntry, 'tool_id' | 'messageId'>

function openFields({ component, input = {}, _meta = {} }: Details, earlier?: ElicitationEntry) {
  const { required = [], properties } = _meta.schema ?? {}
  const { pattern, minLength, maxLength, type, description } = properties?.[component] ?? {}
  // Values add up over updates, and a name missing from the new input does not erase an earlier
  // one. With required ['mobile', 'otp'], earlier { mobile: '9' } and an empty input, mobile stays
  // '9' and only otp ends up in toolSelectionNames.
  const server_input = { ...earlier?.server_input, ...pickDefined(required, (name) => input[name]) }
  // The code is requested again: the previous one was wrong, and must not count as the answer
  if (component === TIRSA_COMPONENTS.OTP)
    for (const name of earlier?.otpFields ?? []) delete server_input[name]
  return {
    pattern,
    minLength,
    maxLength,
    type,
    description,
    required,
    server_input,
    toolSelectionNames: fieldsWithoutValue(required, server_input),
    mcp_meta_fields: _meta.mcp_meta_fields?.length ? _meta.mcp_meta_fields : undefined,
    disp_toast_msg: _meta.disp_toast_msg,
    orientation: _meta.orientation,
    hide_show_more: earlier?.hide_show_more,
    otpFields: earlier?.otpFields,
  }
}

function nextEntry(identity: Identity, details: Details, earlier?: ElicitationEntry): ElicitationEntry {
  const { component, status = '', _meta = {} } = details
  const base = { ...identity, tool_result: _meta.tool_result }
  const shown = { ...base, component, input: mergeElicitationInput(earlier?.input, details.input, component) }
  switch (status) {
    case STATUS.PROGRESS:
      // The earlier entry is not spread here, so a response_value or send_to_llm from a previous
      // round is dropped when the question opens again.
      return { ...shown, ...openFields(details, earlier), active: true, disabled: false }
    case STATUS.SUCCESS:
      // A card stays active after success, and send_to_llm is what lets onToolCall forward its
      // result all the same.
      return { ...earlier, ...shown, active: isCardComponent(component), disabled: true, send_to_llm: true }
    case STATUS.FAILURE: {
      const response_value = { label: _meta.disp_message || TOOL_CALL_FAILED }
      // base has no component or input, so those of the earlier entry stay in place.
      return { ...earlier, ...base, active: false, disabled: true, response_value }
    }
    default:
      return { ...shown, active: false, disabled: false }
  }
}

function attachToMessage(
  { store }: AssistantContext,
  id: string,
  key: string,
  { input, _meta }: Details,
): void {
  const chat = chatOf(store.getState())
  // Without a match the index is -1 and chat[-1] is undefined, so a new message is made from the
  // question and appended below.
  const found = chat.findLastIndex((message) => message.id === id)
  const message: ChatMessage = chat[found] ?? {
    id,
    role: 'assistant',
    content: questionText(input),
    isStored: true,
  }
  // One tool can report several times on the same message, so the Set keeps its key from being
  // listed twice.
  const updated = {
    ...message,
    tool_keys: [...new Set([...(message.tool_keys ?? []), key])],
    isResponseFromTool: true,
    userHint: _meta?.user_hint ?? message.userHint,
  }
  store.getState().setMessages(found < 0 ? [...chat, updated] : chat.with(found, updated))
}

/** The agent asks the user for input, or reports the outcome of an answer. */
export function onToolCall(ctx: AssistantContext, { data, messageId }: AgentEvent<ToolCallPayload>): void {
  if (!messageId || !data.tool_id || !data.details?.component)
    return console.warn('[assistant]: Tool escalation event missing messageId or data')
  const details = data.details as Details
  const { status, _meta = {} } = details
  const tool_key = toolKeyOf(messageId, data.tool_id)
  const earlier = ctx.store.getState().elicitationState[tool_key]
  const entry = nextEntry({ tool_id: data.tool_id, messageId }, details, earlier)

  // This must come before attachToMessage: for a repeated question it cuts the chat back to the
  // last user message, which would remove a message attached earlier.
  noteReplyPart(ctx)
  // It is the user's turn now, so silence is no longer a failure
  if (entry.active) endReply(ctx)
  ctx.runtime.hadStreamBreak = true
  ctx.store.getState().upsertElicitationState(tool_key, entry)
  attachToMessage(ctx, messageId, tool_key, details)

  if (_meta.disp_toast_msg) notify(ctx, 'onToast', _meta.disp_toast_msg)
  // earlier was read before the upsert, so further progress updates to an active entry do not
  // announce it again.
  if (status === STATUS.PROGRESS && !earlier?.active) notify(ctx, 'onElicitation', { ...entry, tool_key })
  if (status === STATUS.SUCCESS || status === STATUS.FAILURE)
    notify(ctx, 'onElicitationResolved', { ...entry, tool_key })

  const { disp_message: message, tool_result } = _meta
  const hasOutcome = message || Object.keys(tool_result ?? {}).length > 0
  // A progress entry is active without send_to_llm, so its text is not forwarded while the user
  // still has to answer.
  if (hasOutcome && (!entry.active || entry.send_to_llm))
    void sendMessage(ctx, { message, tool_result, toolCalled: true, tool_key }, { autoForward: true })
}
