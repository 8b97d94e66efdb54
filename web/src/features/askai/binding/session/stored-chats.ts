/** Loads a past chat from the platform into the store. */
import type { StoredChatMessage } from '@/features/agent'
import { answerKeyOf, formatMessageTime, questionText, toolKeyOf } from '../chat-helpers'
import { errorStatusOf, logFailure, recoveryReasonOf, type AssistantContext } from '../runtime'
import { chatOf } from '../store/assistant-store'
import type { ChatMessage, ElicitationEntry } from '../store/types'

/** A smaller timestamp is in seconds. */
const FIRST_TIME_IN_MS = 1e12
const GONE_STATUSES = new Set([401, 403, 404])

/** The page's last question, unless the platform has a reply that the page had not seen when it was asked. */
function unansweredIn(known: ChatMessage[], stored: ChatMessage[]): ChatMessage | undefined {
  // With known messages q1, a1 and an unanswered q2, the index is 2 and the seen ids are q1 and
  // a1. A stored a2 is new, so q2 counts as answered; if only a1 is stored, q2 is returned.
  // Without an open question the index is -1, and the result is undefined either way.
  const index = known.findLastIndex(({ isUnanswered }) => isUnanswered)
  const seen = new Set(known.slice(0, Math.max(index, 0)).map(({ id }) => id))
  return stored.some(({ id, role }) => role === 'assistant' && !seen.has(id)) ? undefined : known[index]
}

export function applyStoredMessages(
  { store }: Pick<AssistantContext, 'store'>,
  sessionId: string,
  stored: StoredChatMessage[],
): ChatMessage[] {
  const entries: Record<string, ElicitationEntry> = {}
  const chat = stored.flatMap(({ id, content, role, timestamp: time, elicitations = [] }) => {
    // For example, 1,700,000,000 is below 1e12 and is multiplied by 1000, while 1,700,000,000,000
    // is used as it is. A missing or zero time gives no timestamp.
    const timestamp = time ? formatMessageTime(time < FIRST_TIME_IN_MS ? time * 1000 : time) : undefined
    const common = { timestamp, isStored: true }
    const message: ChatMessage = {
      id,
      content: content ?? '',
      role: role === 'user' ? role : 'assistant',
      ...common,
    }
    const answers: ChatMessage[] = []
    for (const { tool_id, component, input, answer } of elicitations ?? []) {
      if (!tool_id || !component) continue
      const key = toolKeyOf(id, tool_id)
      // Past questions are restored as inactive and disabled. The message keeps only the key, and
      // the entry under that key holds the data.
      entries[key] = { tool_id, messageId: id, component, input, answer, active: false, disabled: true }
      message.tool_keys = [...(message.tool_keys ?? []), key]
      message.isResponseFromTool = true
      message.content ||= questionText(input)
      // An answer becomes a user message of its own, placed directly after the message that asked.
      if (answer) answers.push({ id: answerKeyOf(id, tool_id), content: answer, role: 'user', ...common })
    }
    return [message, ...answers]
  })
  const unanswered = unansweredIn(chatOf(store.getState(), sessionId), chat)
  if (unanswered) {
    // The platform may already hold the same question under another id, so it is matched by its
    // text. The page's copy replaces it, because that one carries the unanswered mark.
    if (chat.at(-1)?.content === unanswered.content) chat.pop()
    chat.push(unanswered)
  }
  store.setState(({ elicitationState }) => ({ elicitationState: { ...elicitationState, ...entries } }))
  store.getState().setMessages(chat, sessionId)
  return chat
}

async function load(ctx: AssistantContext, sessionId: string): Promise<StoredChatMessage[]> {
  ctx.store.setState({ isLoadingSessionMessages: true })
  try {
    const stored = await ctx.sdk.getSessionMessages(sessionId)
    // Throwing keeps a late response from being written into the store of a disposed chat. The
    // loading flag is still reset.
    if (ctx.runtime.disposed) throw new Error('disposed')
    return stored
  } finally {
    ctx.store.setState({ isLoadingSessionMessages: false })
  }
}

type FetchOutcome = { status: 'found' | 'gone' } | { status: 'failed'; error: unknown }

/** "gone" means that the chat no longer exists for this user; any other failure may be transient. */
export async function fetchSessionMessages(ctx: AssistantContext, sessionId: string): Promise<FetchOutcome> {
  try {
    applyStoredMessages(ctx, sessionId, await load(ctx, sessionId))
    return { status: 'found' }
  } catch (error) {
    // An error with a recovery reason is never "gone", even with status 401 or 403. An error
    // without a status counts as 0, which is not in the set, so it is reported as failed.
    const isGone = !recoveryReasonOf(error) && GONE_STATUSES.has(errorStatusOf(error) ?? 0)
    return isGone ? { status: 'gone' } : { status: 'failed', error }
  }
}

/** The chat from the store, else from the platform. Returns an empty list on failure. */
export async function loadTranscript(ctx: AssistantContext, sessionId: string): Promise<ChatMessage[]> {
  const { transcriptRequests } = ctx.runtime
  const known = chatOf(ctx.store.getState(), sessionId)
  if (known.length > 0) return known
  // Calls that overlap share one request for each session. It is forgotten once it settles, so a
  // later call can try again after a failure.
  const request =
    transcriptRequests.get(sessionId) ??
    load(ctx, sessionId)
      .then((stored) => (stored.length > 0 ? applyStoredMessages(ctx, sessionId, stored) : []))
      .catch((error: unknown) => {
        logFailure('Error fetching session messages', error)
        return []
      })
      .finally(() => transcriptRequests.delete(sessionId))
  transcriptRequests.set(sessionId, request)
  return request
}
