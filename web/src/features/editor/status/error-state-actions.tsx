/*
 * Offers what a user can still do after a failure: run the caller's action, download the recording
 * or copy the transcript. The action comes in as a prop, while the other two must be both
 * requested and possible, judged by the local audio and the session in the store. If none of them
 * applies, nothing is rendered.
 */
import { Check, Copy, Download, Play, RotateCcw } from 'lucide-react'
import { useEffect, useState } from 'react'
import { getPlatform } from '@/core/platform'
import { useSession } from '@/core/store'
import { Button, ButtonWrapper, toast, TooltipContent, TooltipRoot, TooltipTrigger } from '@/core/ui'
import { rawTranscript } from '@/features/note'
import { useLocalAudio } from '@/features/recording/ui'

const COPIED_MS = 2000

export interface ErrorAction {
  label: string
  /**
   * Anything but 'resume', including no icon at all, shows the retry arrow.
   */
  icon?: 'resume' | 'retry'
  onClick: () => void
  disabled?: boolean
  /**
   * Shown only while the action is disabled.
   */
  disabledTooltip?: string
  isLoading?: boolean
}

interface ErrorStateActionsProps {
  sessionId: string
  action?: ErrorAction | null
  showDownload?: boolean
  showCopyTranscript?: boolean
}

export function ErrorStateActions({
  sessionId,
  action,
  showDownload = false,
  showCopyTranscript,
}: ErrorStateActionsProps) {
  const { hasAudio, isDownloading, downloadAudio } = useLocalAudio(sessionId, showDownload)
  // Prefers the raw transcript and falls back to the session's first one. Trimming turns a
  // transcript of mere spaces into an empty string, which hides the button.
  const transcript = useSession(sessionId, (session) =>
    showCopyTranscript ? (rawTranscript(session) ?? session?.transcript[0])?.content : null,
  )?.trim()
  const canDownload = showDownload && hasAudio
  // Must stay below the hooks, which have to run in the same order on each render.
  if (!action && !canDownload && !transcript) return null
  return (
    <div className="flex flex-wrap justify-center gap-2">
      {action && <ActionButton {...action} />}
      {canDownload && (
        <ButtonWrapper variant="outline" isLoading={isDownloading} onClick={() => void downloadAudio()}>
          <Download />
          Download recording
        </ButtonWrapper>
      )}
      {transcript && <CopyTranscriptButton text={transcript} />}
    </div>
  )
}

function ActionButton({ label, icon, onClick, disabled, disabledTooltip, isLoading }: ErrorAction) {
  const button = (
    <ButtonWrapper disabled={disabled} isLoading={isLoading} onClick={() => onClick()}>
      {icon === 'resume' ? <Play /> : <RotateCcw />}
      {label}
    </ButtonWrapper>
  )
  // A disabled button gets no pointer events, so the tooltip listens on a span around it.
  if (!disabled || !disabledTooltip) return button
  return (
    <TooltipRoot>
      <TooltipTrigger>
        <span className="inline-flex">{button}</span>
      </TooltipTrigger>
      <TooltipContent>{disabledTooltip}</TooltipContent>
    </TooltipRoot>
  )
}

function CopyTranscriptButton({ text }: { text: string }) {
  // A count, so that another copy restarts the timer
  const [copies, setCopies] = useState(0)
  // The cleanup stops the old timer on another copy and on unmounting. With copies at 0 and 1.5
  // seconds, "Copied" stays until 3.5 seconds.
  useEffect(() => {
    if (!copies) return undefined
    const timer = setTimeout(() => setCopies(0), COPIED_MS)
    return () => clearTimeout(timer)
  }, [copies])

  // Handles its own failures, so the click handler can discard the promise.
  const copy = async () => {
    try {
      await getPlatform().clipboard.writeText(text)
      toast.success('Transcript copied')
      // Reached only once the clipboard has accepted the text, so a failed copy never shows the
      // check mark.
      setCopies((count) => count + 1)
    } catch (error) {
      console.error('Failed to copy transcript', error)
      toast.error('Could not copy transcript')
    }
  }
  return (
    <Button variant="outline" onClick={() => void copy()}>
      {copies ? <Check /> : <Copy />}
      {copies ? 'Copied' : 'Copy transcript'}
    </Button>
  )
}
