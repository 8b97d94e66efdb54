/*
 * Puts together the bar above a session and decides from the session's phase which recording
 * controls it offers. The phase and its flags come from the store by session id; the buttons call
 * the recording engine, which is expected to move the phase on, and the bar then renders the
 * controls of the new phase. Starting goes through start, from the patient picker as well as from
 * the start button. Discarding always takes two steps: a button opens the one dialog, and its
 * confirmation runs discard with the phase of that moment.
 */
import { useEffect, useState, type ReactNode } from 'react'
import { useLocation } from 'react-router'
import { tellDoctor } from '@/core/messages'
import { hasBeenPublished, sessionOf, useAppStore, useSession } from '@/core/store'
import { ConfirmDialog } from '@/core/ui'
import {
  tellIfWithoutPatient,
  hasJustStarted,
  useIsStarting,
  useRecordingSession,
} from '@/features/recording/engine'
import {
  DiscardButton,
  ProcessingControls,
  RecordingControls,
  SessionDurationText,
  StartControls,
  useSessionPhaseFlags,
} from '@/features/recording/ui'
import { useFavouriteLoss } from '@/features/templates'
import { SessionAudio } from '../on-demand'
import { PatientPicker } from '../patient/patient-picker'
import {
  completionLabel,
  EarlierDay,
  SessionCompletion,
  SessionFailure,
  SessionSettings,
} from './session-facts'

interface SessionHeaderProps {
  /** Empty until there is one. */
  sessionId: string
  /** The screen shows a session from the history. */
  isPastSession: boolean
  /**
   * While true, start shows a warning and leaves the engine alone.
   */
  isAnotherSessionActive: boolean
  /**
   * Shown below the start controls when the phase flags ask for it; null leaves the place empty.
   */
  microphoneSelector: ReactNode
  /**
   * Reaches the Edit button only while the phase flags allow editing; otherwise that button is not
   * rendered.
   */
  onEditPreferences?: (() => void) | undefined
  onUploadVoice?: (() => void) | undefined
  onAddTranscript?: (() => void) | undefined
}

/** The bar above a session: its patient, its settings and the recording controls. */
export function SessionHeader(props: SessionHeaderProps) {
  const { sessionId, isPastSession, isAnotherSessionActive, microphoneSelector } = props
  const { phase, error, canStartRecording, showEditPreferences, showMicSelector } =
    useSessionPhaseFlags(sessionId)
  // If the session could not even be created there is no recording to discard, so the error
  // controls stay hidden.
  const isRecorded = error?.code !== 'create_session_failed'
  // The duration is lost in a reload, and "00:00" would suggest that the audio is too.
  const hasDuration = useSession(sessionId, (session) => Boolean(session?.session_duration))
  // They can be typed before the recording
  const hasTexts = useSession(sessionId, (session) => Boolean(session?.documents[0] ?? session?.context[0]))
  // Follows the sentence about notes and context in the dialog, and so appears only when the
  // session has such texts.
  const favouriteLoss = useFavouriteLoss(sessionId)
  // Tells an earlier visit of the patient from the one that is being recorded
  const visit = useSession(sessionId, (session) =>
    session?.phase === 'output' ? completionLabel(session.created_at) : '',
  )
  const recording = useRecordingSession()
  // Shared by the discard buttons of the recording, error and output phases.
  const [isDiscarding, setIsDiscarding] = useState(false)
  const askToDiscard = () => setIsDiscarding(true)
  const isStarting = useIsStarting(sessionId)

  // The new session doesn't take over the patient of the one before it
  const { state } = useLocation() as { state: { hadPatient?: boolean } | null }
  // Recording and paused count alike, so the value stays true through a pause and the effect below
  // does not run again on resuming. From idle to recording to paused it goes false, true, true,
  // which makes one call.
  const mayMissPatient = state?.hadPatient && (phase === 'recording' || phase === 'paused')
  useEffect(() => {
    if (mayMissPatient) tellIfWithoutPatient()
  }, [mayMissPatient])

  // Takes one of three ways. Another active session wins and only leads to a warning. With a
  // session id the recording starts at once. Without an id there is nothing to record into yet, so
  // the wish is left in the store as the auto-start flag.
  const start = () => {
    if (isAnotherSessionActive) {
      const message = 'Another recording session is active. Please end it before starting a new one.'
      useAppStore.getState().setWarningInfo({ screen: 'recording', message })
    } else if (sessionId) {
      // Not awaited, so the notice about the patient appears while the recording is still
      // starting.
      void recording.startRecording(sessionId)
      // A session with a published note may belong to a patient who has left
      if (sessionOf(sessionId)?.documents.some(hasBeenPublished))
        tellDoctor({
          sessionId,
          kind: 'warning',
          text: `The recording is for ${sessionOf(sessionId)?.patient_details?.username || 'this visit'}`,
          details: 'For another patient, end this recording and press “New Session”.',
        })
    } else useAppStore.getState().setAutoStartRecording(true)
  }
  // Reads the phase when the doctor confirms, not when the dialog was opened. A recording that was
  // ended meanwhile is in "processing" by then, so its processing is stopped and the session is
  // not discarded. From the error phase, the discard also passes on where it came from.
  const discard = () => {
    if (phase === 'processing') recording.stopProcessing(sessionId)
    else recording.discardSession(sessionId, phase === 'error' ? 'error_screen' : undefined)
  }

  // The dialog stands outside the blocks for the single phases, so it stays open when the phase
  // changes beneath it. Pause and end do nothing while hasJustStarted() is true; discard has no
  // such wait, as it asks first.
  return (
    <header className="@container/header flex min-h-27 shrink-0 flex-wrap items-start justify-between gap-x-6 gap-y-2 border-b bg-surface px-5 py-3">
      <div className="flex min-w-0 flex-1 basis-48 flex-col gap-1.5">
        <PatientPicker
          sessionId={sessionId}
          disabled={phase === 'processing'}
          onStartRecording={canStartRecording ? start : undefined}
        />
        <EarlierDay sessionId={sessionId} />
        <SessionSettings
          sessionId={sessionId}
          onEdit={showEditPreferences ? props.onEditPreferences : undefined}
        />
        {sessionId && (
          <p className="truncate text-[10px] leading-3 text-ink-faint select-text">{sessionId}</p>
        )}
      </div>
      <div
        role="group"
        aria-label="Recording"
        data-focus-fallback
        className="ml-auto flex shrink-0 flex-col items-end gap-2 rounded-md"
      >
        {canStartRecording && (
          <>
            <StartControls
              sessionId={sessionId}
              isPastSession={isPastSession}
              isAnotherSessionActive={isAnotherSessionActive}
              isStarting={isStarting}
              onStart={start}
              onUploadVoice={props.onUploadVoice}
              onAddTranscript={props.onAddTranscript}
            />
            {showMicSelector && microphoneSelector}
          </>
        )}
        {(phase === 'recording' || phase === 'paused') && (
          <RecordingControls
            sessionId={sessionId}
            isPaused={phase === 'paused'}
            onPause={() => hasJustStarted() || recording.pauseRecording()}
            onResume={recording.resumeRecording}
            onEnd={() => hasJustStarted() || void recording.endRecording()}
            onDiscard={askToDiscard}
          />
        )}
        {phase === 'processing' && <ProcessingControls onStop={() => recording.stopProcessing(sessionId)} />}
        {phase === 'error' && isRecorded && (
          <div className="flex items-center gap-3">
            <SessionFailure sessionId={sessionId} />
            {hasDuration && <SessionDurationText sessionId={sessionId} />}
            <DiscardButton onClick={askToDiscard} />
          </div>
        )}
        {phase === 'output' && (
          <>
            <div className="flex items-center gap-2">
              <SessionCompletion sessionId={sessionId} />
              <DiscardButton onClick={askToDiscard} />
            </div>
            <SessionAudio sessionId={sessionId} />
          </>
        )}
      </div>
      <ConfirmDialog
        open={isDiscarding}
        onOpenChange={setIsDiscarding}
        variant="destructive"
        title="Discard this session?"
        subject={[visit, hasTexts && `This also deletes its notes and session context. ${favouriteLoss}`]
          .filter(Boolean)
          .join('. ')}
        description="This action cannot be undone — the recording and transcript will be lost."
        confirmText="Discard this session"
        onConfirm={discard}
      />
    </header>
  )
}
