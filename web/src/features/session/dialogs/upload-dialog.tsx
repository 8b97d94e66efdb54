/*
 * Sends an audio file or a pasted transcript off to be turned into notes, with initialStep
 * choosing which of the two is shown. The input lives in the draft store under the session, so it
 * survives closing and unmounting. generateNotes marks the draft as sending and awaits send, then
 * either clears the draft and closes, or stores the failure in the draft. A failure appears inside
 * the dialog while that is on screen, and through tellDoctor otherwise.
 */
import { useEffect, useState } from 'react'
import { NO_INTERNET } from '@/core/app-constants'
import { AnalyticsEvent, AnalyticsEventType } from '@/core/enums'
import { tellDoctor } from '@/core/messages'
import { keepPageDuring } from '@/core/request'
import { telemetry } from '@/core/telemetry'
import {
  Button,
  ButtonWrapper,
  Dialog,
  DialogContent,
  Notice,
  Textarea,
  toast,
  useIsMounted,
  useLatest,
} from '@/core/ui'
import { changeUploadDraft, clearUploadDraft, useUploadDraft, type UploadStep } from './upload-drafts'
import { UploadVoiceStep } from './upload-voice-step'
import { processAudio, processTranscript } from './uploads'

const STEPS: Record<UploadStep, { title: string; description: string }> = {
  voice: {
    title: 'Upload voice recording',
    description: 'Upload an audio file from a previous consultation.',
  },
  transcript: { title: 'Add transcript', description: 'Paste your consultation transcript below.' },
}

const KEPT = {
  voice: 'The file is kept in the session. Choose "Upload voice recording" there to try again.',
  transcript: 'The text is kept in the session. Choose "Generate from transcript" there to try again.',
}

interface UploadDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  initialStep?: UploadStep
  sessionId: string
}

/**
 * Creates notes from an audio file or a pasted transcript. The file and the text are kept until their notes are being
 * made.
 */
export function UploadDialog({
  open,
  onOpenChange,
  initialStep: step = 'voice',
  sessionId,
}: UploadDialogProps) {
  // The service may replace the session's id while the dialog is open.
  const [draftId] = useState(sessionId)
  const { audioFile, transcript, isSending, failure } = useUploadDraft(draftId)
  const change = (fields: Parameters<typeof changeUploadDraft>[1]) => changeUploadDraft(draftId, fields)
  // A failure carries the step it came from, so a refused transcript does not show up when the
  // same session is opened for a voice file.
  const problem = failure?.step === step ? failure.message : null
  const isReady = step === 'voice' ? audioFile !== null : transcript.trim() !== ''
  // Shared by tellDoctor and toast.dismiss, so that a new attempt removes the message of the one
  // before.
  const toastId = `upload-${draftId}`
  // generateNotes finishes long after the render that started it, so it needs the current value of
  // open and not the one it closed over.
  const isOpen = useLatest(open)
  const isMounted = useIsMounted()

  // The effect depends on this flag and not on the text, so further typing keeps one hold; only
  // the change between blank and filled starts or ends it.
  const hasText = open && transcript.trim() !== ''
  useEffect(() => {
    if (!hasText) return undefined
    // It may exist nowhere else, so a quit asks first
    let end = () => {}
    // The promise stays pending as long as there is text, and the cleanup resolves it to let the
    // page go.
    void keepPageDuring(() => new Promise<void>((resolve) => (end = resolve)))
    return () => end()
  }, [hasText])

  // Drops the failure but keeps the file and the text. A request that is already running is not
  // stopped.
  const close = () => {
    change({ failure: null })
    onOpenChange(false)
  }

  // Sends under the current sessionId, although the draft stays under draftId. In the voice step
  // the button is disabled without a file, so the test of audioFile serves to narrow its type for
  // processAudio.
  function send(): Promise<string | null> {
    if (step === 'transcript' || !audioFile) return processTranscript(sessionId, transcript)
    telemetry.track({ name: AnalyticsEvent.SCRIBEWEB_NEW_SESSION, type: AnalyticsEventType.UPLOAD_RECORDING })
    return processAudio(sessionId, audioFile)
  }

  async function generateNotes(): Promise<void> {
    // Kept in the draft, so a dialog reopened for this session during the request still shows it
    // as sending, with its buttons disabled.
    change({ isSending: true, failure: null })
    toast.dismiss(toastId)
    const reason = await keepPageDuring(send)
    if (!reason) {
      clearUploadDraft(draftId)
      return onOpenChange(false)
    }
    // Without a connection the reason from the request says little, so the offline message
    // replaces it.
    const message = navigator.onLine ? reason : NO_INTERNET
    change({ isSending: false, failure: { step, message } })
    // Both checks are needed: after an unmount the ref still holds the last value of open. When
    // both hold, the notice in the dialog already shows the failure.
    if (isMounted() && isOpen.current) return
    tellDoctor({ sessionId, text: message, details: KEPT[step], needsDoctor: true, id: toastId })
  }

  const footer = (
    <>
      <Button variant="outline" disabled={isSending} onClick={close}>
        Back
      </Button>
      <ButtonWrapper disabled={!isReady} isLoading={isSending} onClick={() => void generateNotes()}>
        Generate notes
      </ButtonWrapper>
    </>
  )
  return (
    <Dialog open={open} onOpenChange={close}>
      <DialogContent {...STEPS[step]} footer={footer} className="flex flex-col gap-3">
        {step === 'voice' ? (
          <UploadVoiceStep
            file={audioFile}
            onFileChange={(file) => {
              change({ audioFile: file, failure: null })
            }}
            isLoading={isSending}
            hasFailed={problem !== null}
          />
        ) : (
          <Textarea
            aria-label="Transcript"
            placeholder="Paste the transcript here..."
            value={transcript}
            onChange={(event) => change({ transcript: event.target.value })}
            disabled={isSending}
            className="h-64 resize-none"
          />
        )}
        {problem && <Notice tone="danger" title={problem} />}
      </DialogContent>
    </Dialog>
  )
}
