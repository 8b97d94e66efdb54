/*
 * Chooses the panel that explains an empty note. A failure stored in the record comes first, then
 * a run that failed in this page, then a record still in progress, and what remains is reported as
 * a run that produced nothing. Each case pairs a fixed state, with its title and progress steps,
 * with a description from the record where one is used.
 */
import type { SessionDocument } from '@/core/store'
import { isTranscriptNotReadyError } from '@/features/note'
import {
  ErrorStatePanel,
  noteGenerationFailedState,
  type ErrorAction,
  type ErrorState,
  type ProcessingStep,
} from '../status'

const steps = (transcript: ProcessingStep['state'], notes: ProcessingStep['state']): ProcessingStep[] => [
  { label: 'Recording', state: 'done' },
  { label: 'Transcript', state: transcript },
  { label: 'Notes', state: notes },
]

const transcriptNotReadyState: ErrorState = {
  title: "Your transcript isn't ready yet",
  description:
    'This note needs a processed transcript. Process the session from the Transcript tab, then generate the note again.',
  iconVariant: 'processing',
  steps: steps('failed', 'pending'),
  showDownload: true,
}

const unfinishedState: ErrorState = {
  title: 'Your notes did not finish generating',
  description: 'Your recording and transcript are safe. Please resume note generation.',
  iconVariant: 'notes',
  steps: steps('done', 'failed'),
  showDownload: false,
}

/**
 * Takes the steps and the hidden download from the unfinished state, so a change there shows here
 * too.
 */
const nothingGeneratedState: ErrorState = {
  ...unfinishedState,
  title: 'We could not generate your notes',
  description:
    'No relevant content for this output type was generated from the processed recording for this template.',
  iconVariant: 'notes-empty',
}

interface MissingNotePanelProps {
  sessionId: string
  record: SessionDocument
  /** Undefined unless a run of the note has failed in this page. */
  runError?: string
  action?: ErrorAction | null
}

/** Says why a note that should have been generated has no text. */
export function MissingNotePanel({ sessionId, record, runError, action }: MissingNotePanelProps) {
  // Undefined when the list is empty, hence the optional reads below. An empty message falls
  // through to the next choice.
  const [error] = record.errors
  const panel = { sessionId, action }
  if (record.status === 'failure') {
    return (
      <ErrorStatePanel
        {...panel}
        state={noteGenerationFailedState}
        description={error?.message || error?.code}
      />
    )
  }
  // An empty string is still a failed run, so this must not become a truthiness test. It is
  // checked before "in-progress", as the record may still have that status after the run has
  // failed.
  if (runError !== undefined) {
    const state = isTranscriptNotReadyError(runError) ? transcriptNotReadyState : noteGenerationFailedState
    return <ErrorStatePanel {...panel} state={state} />
  }
  if (record.status === 'in-progress')
    return <ErrorStatePanel {...panel} state={unfinishedState} variant="in-progress" />
  // The action is left out here, unlike in the panels above.
  return (
    <ErrorStatePanel
      sessionId={sessionId}
      state={nothingGeneratedState}
      description={error?.message || record.warnings[0]?.message}
      variant="warning"
    />
  )
}
