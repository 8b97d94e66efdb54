/*
 * Chooses the panel that stands in for missing results, from the session's phase and its error.
 * The live phases come first, then two errors with remedies of their own, then the general
 * failures, and last the invitation to start. The failure panels share their recovery buttons,
 * which retry processing or save the local audio. The order of the checks matters, since a session
 * can match more than one.
 */
import {
  AudioLines,
  CloudUpload,
  Download,
  FileWarning,
  Mic,
  Pause,
  Play,
  RotateCcw,
  Square,
} from 'lucide-react'
import { useAppStore, useSession } from '@/core/store'
import { Button, ButtonWrapper, LogoMark } from '@/core/ui'
import { useRecordingSession } from '@/features/recording/engine'
import { describeSessionError, useLocalAudio, useSessionPhaseFlags } from '@/features/recording/ui'
import { StatePanel } from './state-panel'
import { useErrorRecovery } from './use-error-recovery'

/** What a session shows before it has results. */
export function SessionState({ sessionId }: { sessionId: string }) {
  const { phase, error } = useSessionPhaseFlags(sessionId)
  // While the phase is recording, paused or processing, a stored error does not change the panel.
  if (phase === 'recording')
    return (
      <StatePanel
        icon={<AudioLines />}
        tone="recording"
        title="Recording in progress"
        description="The transcript will be ready once you end the session"
      />
    )
  if (phase === 'paused')
    return (
      <StatePanel
        icon={<Pause />}
        title="Recording paused"
        description="Resume when you're ready to continue"
      />
    )
  if (phase === 'processing')
    return (
      <StatePanel
        icon={<LogoMark moving />}
        tone="primary"
        title="Analysing your conversation"
        description="Generating structured output"
      />
    )
  // These two codes are checked before the general error phase, which would otherwise offer Try
  // again instead of a new session or the choice to go on.
  if (error?.code === 'create_session_failed') return <CreationFailed sessionId={sessionId} />
  if (error?.code === 'chunk_limit_reached') return <StillThere sessionId={sessionId} />
  if (phase === 'error') return <SessionFailed sessionId={sessionId} />
  // The output phase gets here when there is nothing to show, or from the transcript tab when
  // there are notes but no transcript.
  if (phase === 'output') return <NoTranscript sessionId={sessionId} />
  return (
    <StatePanel
      icon={<Mic />}
      tone="primary"
      title="Ready to transcribe"
      description="Hit Start transcribing when your patient arrives. The transcript will appear here automatically."
    />
  )
}

function SessionFailed({ sessionId }: { sessionId: string }) {
  const error = useSession(sessionId, (session) => session?.error)
  const { title, description, iconVariant, steps } = describeSessionError(error)
  // The variant decides both icon and tone: an upload problem is a warning with a cloud, and any
  // other error is shown as danger.
  const isUpload = iconVariant === 'upload'
  return (
    <StatePanel
      icon={isUpload ? <CloudUpload /> : <FileWarning />}
      tone={isUpload ? 'warning' : 'danger'}
      title={title}
      description={description}
      steps={steps}
    >
      <RecoveryActions sessionId={sessionId} />
    </StatePanel>
  )
}

const NoTranscript = ({ sessionId }: { sessionId: string }) => (
  <StatePanel
    icon={<FileWarning />}
    tone="warning"
    title="We could not process this session"
    description="Your recording is safe, but hasn't been processed yet. Please try again."
  >
    <RecoveryActions sessionId={sessionId} />
  </StatePanel>
)

/**
 * Used for an error as well as for an output without a transcript. Downloading is offered only if
 * this device has the session's audio, and the button shows its progress meanwhile.
 */
function RecoveryActions({ sessionId }: { sessionId: string }) {
  const { handleTryAgain } = useErrorRecovery(sessionId)
  const { hasAudio, isDownloading, downloadAudio } = useLocalAudio(sessionId)
  return (
    <>
      <Button onClick={() => void handleTryAgain()}>
        <RotateCcw />
        Try again
      </Button>
      {hasAudio && (
        <ButtonWrapper variant="outline" isLoading={isDownloading} onClick={() => void downloadAudio()}>
          <Download />
          Download recording
        </ButtonWrapper>
      )}
    </>
  )
}

/**
 * Shown for `chunk_limit_reached`. Instead of a retry the doctor decides: ending goes through the
 * recording engine, continuing through the error recovery.
 */
function StillThere({ sessionId }: { sessionId: string }) {
  const { endRecording } = useRecordingSession()
  const { handleContinueRecording } = useErrorRecovery(sessionId)
  const error = useSession(sessionId, (session) => session?.error)
  const { title, description } = describeSessionError(error)
  return (
    <StatePanel icon={<Mic />} tone="warning" title={title} description={description}>
      <Button onClick={() => void endRecording(sessionId)}>
        <Square className="size-3.5 fill-current" />
        End session
      </Button>
      <Button variant="outline" onClick={handleContinueRecording}>
        <Play />
        Continue session
      </Button>
    </StatePanel>
  )
}

function CreationFailed({ sessionId }: { sessionId: string }) {
  // Selects just the message, which may be missing; the description is then empty.
  const message = useSession(sessionId, (session) => session?.error?.message)
  const startAgain = () => {
    // Reads the store at the moment of the click, so the component needs no subscription for these
    // actions. The content goes first, while the id still points to the session; clearing the id
    // then leaves a page without an id of its own with no session to show.
    const store = useAppStore.getState()
    store.clearSessionV2Content(sessionId)
    // The page begins anew when its session is gone.
    store.clearRecordingSessionId()
  }
  return (
    <StatePanel
      icon={<FileWarning />}
      tone="danger"
      title="Failed to create session"
      description={message ?? ''}
    >
      <Button onClick={startAgain}>Start new session</Button>
    </StatePanel>
  )
}
