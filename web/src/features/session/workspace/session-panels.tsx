/*
 * Shows the session-wide panels that take the place of a tab's content or stand beside it: an
 * animation while notes are made, and the error with its way out. The error is read from the store
 * and turned into texts by `describeSessionError`. The chunk limit gets a warning with two buttons
 * of its own; other errors go to the common error panel with the action that the caller chose.
 */
import { Play, Square } from 'lucide-react'
import { useSession } from '@/core/store'
import { Button } from '@/core/ui'
import {
  AnalysingAnimation,
  ErrorStatePanel,
  StatusPanel,
  StillThereIllustration,
  type ErrorAction,
} from '@/features/editor/status'
import { describeSessionError } from '@/features/recording/ui'
import { useErrorRecovery } from './use-error-recovery'

export function ProcessingPanel() {
  return (
    <section data-no-print className="m-auto flex flex-col items-center text-center">
      <h2 className="text-lg font-semibold">Analysing your conversation</h2>
      <p className="mt-1 mb-6 text-ink-soft">Generating structured output</p>
      <AnalysingAnimation />
    </section>
  )
}

/** Why the session is in its error phase, and how to recover. */
export function SessionErrorPanel({ sessionId, action }: { sessionId: string; action: ErrorAction | null }) {
  const error = useSession(sessionId, (session) => session?.error)
  const { handleEndRecording, handleContinueRecording } = useErrorRecovery(sessionId)
  const state = describeSessionError(error)

  // Reaching the limit leaves a choice between going on and ending, so `action` is not used here.
  // Both handlers check again, when clicked, that the recorder still holds this session.
  if (error?.code === 'chunk_limit_reached')
    return (
      <StatusPanel
        variant="warning"
        title={state.title}
        description={state.description}
        illustration={<StillThereIllustration />}
        actions={
          <ChunkLimitActions
            onEndRecording={() => void handleEndRecording()}
            onContinueRecording={handleContinueRecording}
          />
        }
      />
    )
  // Nothing was recorded yet, so there is no transcript to speak of.
  const creationTexts = error?.code === 'create_session_failed' && {
    title: 'Failed to create session',
    description: error.message,
  }
  // For other errors `creationTexts` is false, and spreading false adds nothing. For a failed
  // creation it comes last, so its title and description replace those of `state`.
  return <ErrorStatePanel sessionId={sessionId} state={{ ...state, ...creationTexts }} action={action} />
}

function ChunkLimitActions(props: { onEndRecording: () => void; onContinueRecording: () => void }) {
  return (
    <div className="flex flex-wrap justify-center gap-2">
      <Button onClick={props.onEndRecording}>
        <Square className="size-3.5 fill-current" />
        End session
      </Button>
      <Button variant="outline" onClick={props.onContinueRecording}>
        <Play />
        Continue session
      </Button>
    </div>
  )
}
