/*
 * Derives the state of the latest reply from the binding's errors, the busy and closed flags, the
 * network status and a timer. A failure or a closed chat wins over busy, and an idle chat without
 * either gives null. The retry mark and the failure count live here because the binding's current
 * values alone do not tell a first failure from a repeated one.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import { useLatest, useOnlineStatus } from '@/core/ui'
import { TirsaErrorCode } from '@/features/agent'
import type { ChatMessage, Vantri } from '../../binding'
import type { ChatFlags } from './block-reason'
import type { ReplyProgress } from './thread-items'

const SLOW_AFTER_MS = 8000

function useIsSlow(isBusy: boolean): boolean {
  const [isSlow, setIsSlow] = useState(false)
  useEffect(() => {
    if (!isBusy) return undefined
    const timer = setTimeout(() => setIsSlow(true), SLOW_AFTER_MS)
    return () => {
      clearTimeout(timer)
      setIsSlow(false)
    }
  }, [isBusy])
  // In the render where the chat stops being busy, the state is still true, as the cleanup resets
  // it only afterwards. The check hides that.
  return isBusy && isSlow
}

/** Counts the errors since a reply last began. */
function useFailedTries(hasError: boolean, lastReplyId: string | undefined): number {
  const [seen, setSeen] = useState({ hasError: false, lastReplyId, count: 0 })
  // Setting state while rendering makes React render again at once; this early return is what ends
  // the loop.
  if (seen.hasError === hasError && seen.lastReplyId === lastReplyId) return seen.count
  // Only a change from no error to error counts. After one failure, clearing the error keeps 1 and
  // the next error makes 2; a new reply id starts again from 0, or from 1 if an error comes with
  // it.
  const count = (seen.lastReplyId === lastReplyId ? seen.count : 0) + (hasError && !seen.hasError ? 1 : 0)
  setSeen({ hasError, lastReplyId, count })
  return count
}

/** Whether the latest reply is in progress, slow, being retried or interrupted. */
export function useReplyProgress({ messages, error, authExpired }: Vantri, { isBusy, isClosed }: ChatFlags) {
  const hasError = error !== null || authExpired
  const isOnline = useOnlineStatus()
  const isSlow = useIsSlow(isBusy)
  const failedTries = useFailedTries(hasError, messages.findLast(({ role }) => role === 'assistant')?.id)

  // A retry lasts until the chat changes, which is when the new reply begins
  const [retriedChat, setRetriedChat] = useState<ChatMessage[]>()
  const isRetrying = retriedChat === messages
  const latestMessages = useLatest(messages)
  const markRetrying = useCallback(() => setRetriedChat(latestMessages.current), [latestMessages])

  const progress = useMemo((): ReplyProgress => {
    const reason = error?.code === TirsaErrorCode.FILE ? 'upload' : 'stalled'
    // Closed outranks offline, and offline outranks the error's own kind.
    const failureKind = isClosed ? 'closed' : isOnline ? reason : 'offline'
    if (hasError || isClosed) return { status: 'interrupted', failureKind, failedTries }
    return isBusy ? { status: 'busy', isSlow, isRetrying } : null
  }, [hasError, error?.code, isClosed, isOnline, failedTries, isBusy, isSlow, isRetrying])
  return { progress, failedTries, markRetrying }
}
