/** Starts, resumes and ends the agent session. */
import type { AgentSessionRecord } from '@/features/agent'
import { toInitialMessage } from '../chat-helpers'
import { endReply, keepLeftQuestion, markCutOff, reopenQuestion } from '../messages/open-question'
import { endAfterLastClip } from '../messages/voice-messages'
import {
  closeChat,
  errorStatusOf,
  isAgentConnected,
  liveSessionOf,
  logFailure,
  notify,
  recoveryReasonOf,
  reportAssistantError,
  resetRetryState,
  setConnectionStatus,
  toErrorInfo,
  type AssistantContext,
  type StartOptions,
} from '../runtime'
import { chatOf } from '../store/assistant-store'
import { unwireAgentEvents, wireAgentEvents } from './agent-events'
import { fetchSessionMessages, loadTranscript } from './stored-chats'

/** Whether a start has been superseded: by another start, by `end`, or by the controller's disposal. */
type IsStale = () => boolean

/** Also ends any reply or dictation in progress. */
function endAgentSession(ctx: AssistantContext): void {
  if (ctx.runtime.disposed) keepLeftQuestion(ctx, ctx.runtime.openQuestion?.request)
  ctx.runtime.hasLiveSession = false
  ctx.runtime.runningTools.clear()
  unwireAgentEvents(ctx)
  if (ctx.runtime.disposed && ctx.runtime.isClipDue) endAfterLastClip(ctx)
  else ctx.sdk.endSession()
  ctx.runtime.isClipDue = false
  markCutOff(ctx)
  endReply(ctx)
  ctx.store.setState({ recordingStatus: 'idle', recordingStream: null })
}

export function end(ctx: AssistantContext, reason = 'end'): void {
  ctx.runtime.pendingStart = null
  endAgentSession(ctx)
  setConnectionStatus(ctx, 'not_connected')
  notify(ctx, 'onSessionEnd', { reason })
}

/** Concurrent starts share one, unless the second asks for another chat. Never rejects. */
export async function start(ctx: AssistantContext, options: StartOptions = {}): Promise<void> {
  const { runtime } = ctx
  const { force, sessionId } = options
  const pending = runtime.pendingStart
  if (runtime.disposed) return
  if (pending && (!force || pending.options.force) && (!sessionId || sessionId === pending.options.sessionId))
    return pending.done

  const attempt: NonNullable<typeof pending> = (runtime.pendingStart = { options })
  attempt.done = runStart(ctx, options, () => runtime.pendingStart !== attempt)
    .catch((error: unknown) => logFailure('start failed', error))
    .finally(() => {
      if (runtime.pendingStart === attempt) runtime.pendingStart = null
    })
  return attempt.done
}

export const startNewChat = (ctx: AssistantContext) => start(ctx, { force: true })

/** The platform rejected this chat. Only one new chat is tried, or this could create sessions forever. */
export function replaceRefusedChat(ctx: AssistantContext): void {
  if (ctx.runtime.isReplacingRefusedChat) {
    ctx.runtime.pendingStart = null
    endAgentSession(ctx)
    return closeChat(ctx)
  }
  ctx.runtime.isReplacingRefusedChat = true
  // The start that was refused may still be winding down, and must not be shared
  ctx.runtime.pendingStart = null
  void startNewChat(ctx)
}

/** The agent client replaces a signed-in user's vanished session by itself. The chat then moves to the new one. */
export function adoptSession(ctx: AssistantContext): void {
  const session = liveSessionOf(ctx)
  const state = ctx.store.getState()
  if (!session || session.session_id === state.sessionId) return
  const chat = chatOf(state)
  state.setMessages(chat, session.session_id)
  applySession(ctx, session)
  // The doctor still sees the chat, and relies on what was said there
  const question = chat.findIndex(({ isUnanswered }) => isUnanswered)
  const answered = question < 0 ? chat : chat.slice(0, question)
  ctx.sdk.seedConversation(
    answered.filter(({ content }) => content).map(({ role, content }) => ({ role, text: content })),
  )
}

async function runStart(
  ctx: AssistantContext,
  { force, sessionId }: StartOptions,
  isStale: IsStale,
): Promise<void> {
  const { store, runtime } = ctx
  setConnectionStatus(ctx, 'connecting')
  if (runtime.requestedSessionId && !force && !sessionId)
    return loadStoredChat(ctx, runtime.requestedSessionId, isStale)
  runtime.requestedSessionId = undefined

  if (force) {
    endAgentSession(ctx)
    store.getState().clearSession()
    resetRetryState(ctx)
  } else if (sessionId && sessionId !== store.getState().sessionId) {
    endAgentSession(ctx)
    runtime.initialPrompts = []
    await loadTranscript(ctx, sessionId)
    if (isStale()) return
    store.setState({ sessionId })
  }
  await startAgentSession(ctx, isStale)
}

async function loadStoredChat(ctx: AssistantContext, sessionId: string, isStale: IsStale): Promise<void> {
  const { store, runtime } = ctx
  runtime.connectStartedAt = performance.now()
  const outcome = await fetchSessionMessages(ctx, sessionId)
  if (isStale()) return
  if (outcome.status === 'failed' && !recoveryReasonOf(outcome.error)) {
    // Keep the requested session id, so that a retry loads it again
    setConnectionStatus(ctx, 'not_connected')
    return reportAssistantError(ctx, toErrorInfo("Couldn't load this chat", outcome.error), {
      canRetry: true,
    })
  }
  runtime.requestedSessionId = undefined
  if (outcome.status === 'failed') return ctx.actions.handleSdkError(outcome.error)

  if (runtime.hasLiveSession) endAgentSession(ctx)
  runtime.initialPrompts = []
  resetRetryState(ctx)
  if (outcome.status === 'found') store.setState({ sessionId })
  else store.getState().clearSession()
  await startAgentSession(ctx, isStale)
}

/** Resumes the store's current session, or creates one. */
async function startAgentSession(ctx: AssistantContext, isStale: IsStale): Promise<void> {
  const session_id = ctx.store.getState().sessionId
  ctx.runtime.connectStartedAt = performance.now()
  wireAgentEvents(ctx)
  reopenQuestion(ctx)
  try {
    const session = await ctx.sdk.startSession(session_id ? { session_id } : undefined)
    if (isStale()) return
    ctx.runtime.hasLiveSession = true
    applySession(ctx, session)
  } catch (error) {
    if (isStale()) return
    logFailure('Error starting session', error)
    // The agent client has reported it too, and a recovery reason was acted on there
    if (recoveryReasonOf(error)) return
    if (errorStatusOf(error) === 404) closeChat(ctx)
    else reportAssistantError(ctx, toErrorInfo('Connection Lost!', error), { canRetry: true })
  }
}

function applySession(ctx: AssistantContext, session: AgentSessionRecord): void {
  const { store, runtime } = ctx
  const { session_id: sessionId, user_id } = session
  const initialMessage = toInitialMessage(session.initial_message)
  if (sessionId !== store.getState().sessionId) runtime.initialPrompts = []
  store.setState({
    sessionId,
    ...(user_id && { userId: user_id }),
    ...(initialMessage && { initialMessage }),
  })
  if (initialMessage) store.getState().setSessionInitialMessage(sessionId, initialMessage)
  if (isAgentConnected(ctx)) setConnectionStatus(ctx, 'connected')
  notify(ctx, 'onSessionStart', session)
  if (session.error?.msg) notify(ctx, 'onToast', session.error.msg)
}
