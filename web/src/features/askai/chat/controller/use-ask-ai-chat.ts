/*
 * Joins the binding, the session's draft, attachments, dictation and media cards into one object
 * for the chat view. Each render derives the busy flags, feeds them to the dictation and progress
 * hooks, and builds the thread from messages, cards and progress. User actions go the other way:
 * handlers read the newest values through a ref, log the request, check for a block and then call
 * the binding. The binding's messages drive the thread, so a handler does not add items itself.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import { useStore } from 'zustand'
import { logAskAiEvent } from '@/core/telemetry'
import { toast, useLatest } from '@/core/ui'
import { TIRSA_COMPONENTS } from '@/features/agent'
import { useVantri, type ChatMessage, type InitialMessage } from '../../binding'
import { askAiMediaCardStore, mediaCardsOf } from '../../media-card-store'
import { focusComposer } from '../../panel/chrome/composer'
import type { OpenPreview } from '../view/use-file-preview'
import { blockReasonOf, explainBlock } from './block-reason'
import { useChatAttachments } from './chat-attachments'
import { buildThreadItems, createItemMapper, sentFileId, startersOf } from './thread-items'
import { useDictationControl } from './use-dictation-control'
import { useReplyProgress } from './use-reply-progress'

/** These are answered in a field above the composer; the others under their reply. */
const AUTH_ELICITATION_COMPONENTS: unknown[] = [
  TIRSA_COMPONENTS.MOBILE,
  TIRSA_COMPONENTS.OTP,
  TIRSA_COMPONENTS.EMAIL,
]

/** The session's cards. Those of a reply that has just finished are pinned to it. */
function usePinnedMediaCards(sessionId: string, isBusy: boolean, last: ChatMessage | undefined) {
  const cards = useStore(askAiMediaCardStore, (state) => mediaCardsOf(state, sessionId))
  // Falsy while the chat is busy, when the last message is not a reply, or when each card already
  // has an anchor; the effect then does nothing.
  const replyId = !isBusy && last?.role === 'assistant' && cards.some(({ anchorId }) => !anchorId) && last.id
  useEffect(() => {
    if (replyId) askAiMediaCardStore.getState().pin(sessionId, replyId)
  }, [sessionId, replyId])
  return cards
}

/**
 * Kept outside React so that a draft outlasts the unmounting of its chat. It lives in memory, so a
 * page reload loses it.
 */
const drafts = new Map<string, string>()

/** The unsent question. It waits in its session while the doctor is with another patient. */
function useDraft(sessionId: string) {
  // The initialiser runs on mount only, so picking up another session's draft relies on the hook
  // being mounted anew for that session.
  const [draft, setDraft] = useState(() => drafts.get(sessionId) ?? '')
  const changeDraft = useCallback(
    (text: string) => {
      drafts.set(sessionId, text)
      setDraft(text)
    },
    [sessionId],
  )
  return [draft, changeDraft] as const
}

/** Turns the binding's chat into what the view renders, and decides what the composer may do. */
export function useAskAiChat(
  sessionId: string,
  onNewChat: () => void,
  prefetchedInitialMessage: InitialMessage | null,
  openPreview: OpenPreview,
) {
  const binding = useVantri()
  const { messages, elicitation } = binding
  const isBusy = binding.isWaitingForResponse || binding.isStreaming
  const flags = { isBusy, isClosed: binding.needsNewSession, isConnected: binding.isConnected }
  const [draft, setDraft] = useDraft(sessionId)
  const { attach, takeFiles } = useChatAttachments(sessionId, openPreview)
  const { dictation, finishDictation } = useDictationControl(sessionId, binding, flags)
  const { progress, failedTries, markRetrying } = useReplyProgress(binding, flags)

  // The prefetched greeting fills in until the binding has its own.
  const greeting = binding.initialMessage ?? prefetchedInitialMessage
  // This memo and the next keep the item mapper, and with it the remembered items, across renders.
  // A new greeting gives new starters and an empty mapper, so that starter labels are looked up
  // again.
  const starters = useMemo(() => startersOf(greeting), [greeting])
  const toItem = useMemo(() => createItemMapper(starters), [starters])
  const last = messages.at(-1)
  const cards = usePinnedMediaCards(sessionId, isBusy, last)
  // True when the elicitation has a response that does not go to the LLM and its tool key belongs
  // to the last message. While the chat is busy, the thread then ends in a placeholder instead of
  // reviving the reply that asked, and that reply's tool status is not shown as progress.
  const isAnswering = Boolean(
    elicitation?.response_value &&
    !elicitation.send_to_llm &&
    last?.tool_keys?.includes(elicitation.tool_key),
  )
  const thread = useMemo(
    () => buildThreadItems(messages, toItem, cards, progress, isAnswering),
    [messages, toItem, cards, progress, isAnswering],
  )

  // The handlers keep their identity, so that a streamed chunk re-renders neither the composer nor finished
  // replies
  const blockReason = blockReasonOf(flags, dictation.status === 'listening' ? 'listening' : 'off')
  // Whatever changes from render to render goes in here. A handler that read such a value from its
  // closure instead would keep the one from when the handlers were last built.
  const latest = useLatest({
    binding,
    draft,
    attach,
    starters,
    blockReason,
    failedTries,
    status: dictation.status,
  })
  const handlers = useMemo(() => {
    const log = (event: string, properties?: object) => logAskAiEvent(event, sessionId, properties)
    return {
      handleSend: () => {
        const { binding, draft, attach, blockReason, status } = latest.current
        // Sending while listening ends the dictation and returns early, so typed text and attached
        // files stay where they are.
        if (status === 'listening') return finishDictation('send')
        const [message, file_count] = [draft.trim(), attach.files.length]
        log('send_requested', { length: message.length, file_count })
        // Having nothing to send outranks other reasons: a draft of spaces with no files gives
        // "empty" even when the chat is also blocked.
        const reason = message || file_count > 0 ? blockReason : 'empty'
        if (reason) {
          log('send_blocked', { reason })
          return explainBlock(reason, binding)
        }
        // Files are taken only once the other checks have passed, and before the draft is cleared.
        // If none can be taken, the text stays in the composer.
        const files = takeFiles()
        if (!files) return log('send_blocked', { reason: 'file_limit', file_count })
        setDraft('')
        void binding.sendMessage({ message, files })
      },
      handlePickStarter: (label: string) => {
        const { binding, starters, blockReason: reason } = latest.current
        log('starter_picked', { label })
        focusComposer()
        // The view hands back a label, while the agent is sent the value. A label that matches no
        // starter is logged and nothing is sent.
        const starter = starters.find((other) => other.label === label)
        if (starter && reason) log('send_blocked', { reason, source: 'starter' })
        else if (starter) void binding.sendSuggestion(starter.value)
      },
      // The platform has no way to cancel a reply other than leaving its connection
      handleStop: () => {
        log('stop_requested')
        latest.current.binding.end()
        void latest.current.binding.start()
      },
      handleRetry: () => {
        const { binding, failedTries } = latest.current
        const { authExpired, needsNewSession } = binding
        log('retry_requested', {
          failed_tries: failedTries,
          auth_expired: authExpired,
          needs_new_session: needsNewSession,
        })
        // Returns before the retry mark is set, since these two cases open a new chat instead of
        // repeating the request.
        if (authExpired || needsNewSession) return onNewChat()
        // Must come before the retry itself: the mark is the current messages array, and it has to
        // be the one from before the new reply.
        markRetrying()
        focusComposer()
        void binding.retry()
      },
      handleOpenSentFile: (id: string) => {
        log('file_preview_requested', { source: 'sent' })
        // Searches the messages for the id that the thread gave the file. The index is the one in
        // the message's full file list, as when the id was made.
        const [file] = latest.current.binding.messages.flatMap(
          (message) => message.files?.filter((_, index) => sentFileId(message, index) === id) ?? [],
        )
        // Only a File object can serve as the preview's blob; for other entries, or no match, the
        // user gets a notice.
        if (file instanceof File) return openPreview({ name: file.name, blob: file }, 'sent')
        log('file_preview_blocked', { source: 'sent', reason: 'file_missing' })
        toast.info('This file is no longer available to preview.')
      },
    }
  }, [sessionId, latest, takeFiles, setDraft, finishDictation, markRetrying, onNewChat, openPreview])

  // The elicitation is passed on only for these components and while it is not disabled; otherwise
  // the view gets null.
  const isAuthElicitation =
    AUTH_ELICITATION_COMPONENTS.includes(elicitation?.component) && !elicitation?.disabled
  // An empty or missing tool status falls through to the binding's own progress message. The sent
  // count includes voice messages that have no bubble in the thread.
  return {
    ...flags,
    ...handlers,
    thread,
    draft,
    setDraft,
    dictation,
    attach,
    progressMessage:
      (isBusy && !isAnswering && last?.role === 'assistant' && last.toolCallStatus) ||
      binding.progressMessage,
    introText: greeting?.text,
    starters: starters.map(({ label }) => label),
    authElicitation: isAuthElicitation ? elicitation : null,
    sendMessage: binding.sendMessage,
    sentCount: messages.filter(({ role }) => role === 'user').length,
  }
}
