/*
 * Holds the notices that accompany a reply: a rotating text for a slow one, a pill for a retry and
 * a banner for a failure. The first two use the status role, while the banner uses alert so that
 * screen readers announce it at once. The banner has a single button and callback for all
 * failures; what the button says depends on the failure, but what it does is up to the caller.
 */
import { Plus, RotateCw, TriangleAlert, WifiOff } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Button, cn, Spinner } from '@/core/ui'
import type { AskAiReply } from './types'

const SLOW_TEXTS = ['Still working…', 'This is taking longer than usual…', 'Still waiting for Ask AI…']
const SLOW_TEXT_MS = 2600

export function AskAiSlowNotice() {
  const [step, setStep] = useState(0)
  useEffect(() => {
    // The updater form reads the current step, so the interval can be set up once. The steps run
    // 0, 1, 2 and then 0 again.
    const timer = setInterval(() => setStep((step) => (step + 1) % SLOW_TEXTS.length), SLOW_TEXT_MS)
    return () => clearInterval(timer)
  }, [])
  // Keying the text by step mounts a new span for each text, which restarts the fade; without the
  // key it would play only once.
  return (
    <div role="status" className="flex items-center gap-2 py-1 text-ink-soft">
      <Spinner className="size-3.5" />
      <span key={step} className="ask-ai-fade">
        {SLOW_TEXTS[step]}
      </span>
    </div>
  )
}

export function AskAiRetryingPill() {
  return (
    <div
      role="status"
      className="ask-ai-fade flex items-center gap-1.5 self-start rounded-full bg-warning-soft px-2.5 py-1 text-xs text-warning-strong"
    >
      <Spinner className="size-3" />
      Retrying…
    </div>
  )
}

export const CHAT_CLOSED_TEXT = 'This chat is closed, please start a new session.'

const TONES = {
  neutral: 'bg-sunken text-ink-soft',
  warning: 'border-warning-line bg-warning-soft text-warning-strong',
  danger: 'border-danger-line bg-danger-soft text-danger-strong',
}

type Failure = Pick<AskAiReply, 'failureKind' | 'failedTries'> & { hasText: boolean }

/**
 * The checks run from most to least specific, and the first match wins: an offline chat with three
 * failed tries still gets the offline message. Each result starts from the usual warning look and
 * overrides only what differs.
 */
function describeFailure({ failureKind, failedTries, hasText }: Failure) {
  const usual = { Icon: TriangleAlert, action: 'Retry', ActionIcon: RotateCw, tone: TONES.warning }
  if (failureKind === 'closed')
    return { ...usual, message: CHAT_CLOSED_TEXT, action: 'New chat', ActionIcon: Plus }
  if (failureKind === 'offline') {
    const message = 'You’re offline. Ask AI will retry when you’re back.'
    return { ...usual, message, Icon: WifiOff, action: 'Retry now', tone: TONES.neutral }
  }
  if (failureKind === 'upload')
    return { ...usual, message: 'A file couldn’t be uploaded, so nothing was sent.' }
  // The first failure falls through to the milder message below; from the second on, the tone
  // becomes danger.
  if (failedTries >= 2)
    return { ...usual, message: 'Still can’t reach Ask AI. Try again in a moment.', tone: TONES.danger }
  // Text that has already arrived stays on screen, so the message tells a reply that was cut short
  // from one that never began.
  return { ...usual, message: hasText ? 'Response interrupted' : 'Ask AI didn’t respond' }
}

export function AskAiFailureBanner({ onRetry, ...failure }: Failure & { onRetry: () => void }) {
  const { Icon, message, action, ActionIcon, tone } = describeFailure(failure)
  return (
    <div
      role="alert"
      className={cn('ask-ai-fade flex items-center gap-2 rounded-lg border p-1.5 pl-3 text-[13px]', tone)}
    >
      <Icon aria-hidden className="size-4 shrink-0" />
      <span className="flex-1">{message}</span>
      <Button variant="outline" size="sm" className="gap-1.5" onClick={onRetry}>
        <ActionIcon className="size-3.5" />
        {action}
      </Button>
    </div>
  )
}
