/*
 * Copies a reply to the clipboard as plain text, without markdown or reference markers. Each click
 * is logged first, then ends either in a short "Copied" state or in a logged failure with a toast.
 */
import { Check, Copy } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useClipboard } from '@/core/platform/react'
import { logAskAiEvent } from '@/core/telemetry'
import { cn, toast } from '@/core/ui'
import { AskAiIconButton, LabelTooltip } from '../../panel/chrome/controls'
import { stripReferenceMarkup } from '../reply/answer-text'

interface CopyReplyButtonProps {
  text: string
  messageId: string
  sessionId: string
  /** Otherwise it shows on hover and focus only. */
  isAlwaysVisible: boolean
}

const COPIED_MS = 2000

export function CopyReplyButton({ text, messageId, sessionId, isAlwaysVisible }: CopyReplyButtonProps) {
  const clipboard = useClipboard()
  const [isCopied, setIsCopied] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Stops a pending reset when the button unmounts.
  useEffect(() => () => clearTimeout(timer.current), [])

  const log = (event: string, more?: object) =>
    logAskAiEvent(event, sessionId, { message_id: messageId, ...more })
  const fail = (event: string, more: object) => {
    log(event, more)
    toast.error('Could not copy response')
  }
  const copy = () => {
    log('copy_reply_requested')
    // There may be no clipboard to write to; the doctor then gets the same toast as for a failed
    // write.
    if (!clipboard) return fail('copy_reply_blocked', { reason: 'clipboard_unavailable' })
    clipboard.writeText(stripReferenceMarkup(text)).then(
      () => {
        setIsCopied(true)
        // A second copy starts the two seconds again. With copies at 0 and 1.5 seconds the label
        // resets at 3.5, not at 2.
        clearTimeout(timer.current)
        timer.current = setTimeout(() => setIsCopied(false), COPIED_MS)
      },
      (error: unknown) => fail('copy_reply_failed', { error: String(error) }),
    )
  }

  const label = isCopied ? 'Copied' : 'Copy'
  // Right after a copy the button stays visible without hover, so that the check mark is seen.
  const isShownOnHover = !isAlwaysVisible && !isCopied
  return (
    <LabelTooltip label={label}>
      <AskAiIconButton
        size="sm"
        aria-label={`${label} response`}
        className={cn(
          '-mt-1.5 -ml-1.5',
          isShownOnHover && 'opacity-0 group-hover/reply:opacity-100 focus-visible:opacity-100',
        )}
        onClick={copy}
      >
        {isCopied ? <Check className="size-3.5" /> : <Copy className="size-3.5" />}
      </AskAiIconButton>
    </LabelTooltip>
  )
}
