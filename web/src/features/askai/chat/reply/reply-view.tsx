/*
 * Lays out one reply according to its status. A thinking reply is replaced by a notice, while the
 * other states stack the text, a slow or retry notice, and then either the failure banner or the
 * children. The parts are chosen from the reply's fields alone, with no state kept here.
 */
import type { ReactNode } from 'react'
import { cn } from '@/core/ui'
import { AskAiThinkingStatus } from '../../panel/chrome/thinking-status'
import { AskAiAnswer } from './answer'
import { AskAiFailureBanner, AskAiRetryingPill, AskAiSlowNotice } from './reply-status'
import type { AskAiReply, ReferenceDetails } from './types'

interface AskAiReplyViewProps {
  reply: AskAiReply
  details?: ReferenceDetails
  animate?: boolean
  onRetry: () => void
  /** Shown once the reply is done. */
  children?: ReactNode
}

export function AskAiReplyView({ reply, details, animate = false, onRetry, children }: AskAiReplyViewProps) {
  const { text, status, references, isSlow, isRetrying, failureKind, failedTries } = reply
  // A thinking reply that is being retried goes on to the layout below, where its retry pill is.
  // If it is also slow, the slow notice takes the pill's place.
  if (status === 'thinking' && !isRetrying) return isSlow ? <AskAiSlowNotice /> : <AskAiThinkingStatus />
  // A finished reply with no text and no children leaves this element empty, and it is then hidden
  // so that it takes up no gap.
  return (
    <div className="group/reply flex flex-col gap-2 empty:hidden">
      {text && (
        <div className={cn('transition-opacity duration-300', isRetrying && 'opacity-45')}>
          <AskAiAnswer text={text} references={references} details={details} animate={animate} />
        </div>
      )}
      {isSlow ? <AskAiSlowNotice /> : isRetrying && <AskAiRetryingPill />}
      {status === 'interrupted' && (
        <AskAiFailureBanner
          hasText={text !== ''}
          failureKind={failureKind}
          failedTries={failedTries}
          onRetry={onRetry}
        />
      )}
      {status === 'done' && children}
    </div>
  )
}
