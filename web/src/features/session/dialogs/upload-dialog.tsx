import { useState } from 'react'
import { AnalyticsEvent, AnalyticsEventType } from '@/core/enums'
import { useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { Button, ButtonWrapper, Dialog, DialogContent, GlobalWarningBanner, Textarea } from '@/core/ui'
import { UploadVoiceStep } from './upload-voice-step'
import { processAudio, processTranscript, WARNING_SCREENS } from './uploads'

const STEPS = {
  voice: {
    title: 'Upload voice recording',
    description: 'Upload an audio file from a previous consultation.',
  },
  transcript: { title: 'Add transcript', description: 'Paste your consultation transcript below.' },
}

export type UploadStep = keyof typeof STEPS

interface UploadDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  initialStep?: UploadStep
  sessionId: string
}

/**
 * Creates notes from an audio file or a pasted transcript. The file and the text are kept while it is closed.
 */
export function UploadDialog({
  open,
  onOpenChange,
  initialStep: step = 'voice',
  sessionId,
}: UploadDialogProps) {
  const [audioFile, setAudioFile] = useState<File | null>(null)
  const [transcriptionText, setTranscriptionText] = useState('')
  const [isLoading, setIsLoading] = useState(false)
  const hasWarning = useAppStore((state) => state.warningScreen === WARNING_SCREENS[step])
  const clearWarningInfo = useAppStore((state) => state.clearWarningInfo)
  const isReady = step === 'voice' ? audioFile !== null : transcriptionText.trim() !== ''

  const close = () => {
    clearWarningInfo()
    onOpenChange(false)
  }

  function send(): Promise<boolean> {
    if (step === 'transcript' || !audioFile) return processTranscript(sessionId, transcriptionText)
    telemetry.track({ name: AnalyticsEvent.SCRIBEWEB_NEW_SESSION, type: AnalyticsEventType.UPLOAD_RECORDING })
    return processAudio(sessionId, audioFile)
  }

  async function generateNotes(): Promise<void> {
    clearWarningInfo()
    setIsLoading(true)
    const isAccepted = await send()
    setIsLoading(false)
    // After a failure it reopens if it was closed meanwhile: nothing else shows the warning.
    onOpenChange(!isAccepted)
  }

  const footer = (
    <>
      <Button variant="outline" disabled={isLoading} onClick={close}>
        Back
      </Button>
      <ButtonWrapper disabled={!isReady} isLoading={isLoading} onClick={() => void generateNotes()}>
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
              clearWarningInfo()
              setAudioFile(file)
            }}
            isLoading={isLoading}
            hasFailed={hasWarning}
          />
        ) : (
          <Textarea
            aria-label="Transcript"
            placeholder="Paste the transcript here..."
            value={transcriptionText}
            onChange={(event) => setTranscriptionText(event.target.value)}
            disabled={isLoading}
            className="h-64 resize-none"
          />
        )}
        {hasWarning && <GlobalWarningBanner />}
      </DialogContent>
    </Dialog>
  )
}
