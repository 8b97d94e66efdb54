/*
 * Lays out the header, the results and the floating message for one session. The given id wins;
 * otherwise the ongoing recording's id from the store is shown, and with neither only the header
 * and message remain.
 */
import { useEffect } from 'react'
import { AnalyticsEvent } from '@/core/enums'
import { useAppStore, useSession } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { isRecordingEndable } from '@/features/recording/engine'
import { MicrophoneSelector } from '@/features/recording/ui'
import { SessionHeader } from './header/session-header'
import { SessionMessage } from './session-message'
import { SessionView } from './session-view'
import { useArrival } from './use-arrival'

/** A session with its recording and its results. Without an id it is the one that is about to be recorded. */
export function SessionScreen({ sessionId }: { sessionId?: string | undefined }) {
  useEffect(() => telemetry.track({ name: AnalyticsEvent.SCRIBEWEB_HOME }), [])
  useArrival(sessionId)
  const recordingId = useAppStore((state) => state.sessionV2Ongoing.recording_session_id)
  // Looks at the recording session even if another one is shown, so that the header can tell that
  // a recording runs elsewhere. Without a given id both are the same and the flag is false.
  const isRecording = useSession(recordingId, (session) => isRecordingEndable(session))
  // This id is also the view's key, so switching sessions mounts a new view instead of carrying
  // local state over.
  const shownId = sessionId ?? recordingId

  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      <SessionHeader
        sessionId={shownId}
        isPastSession={Boolean(sessionId)}
        isAnotherSessionActive={isRecording && shownId !== recordingId}
        microphoneSelector={<MicrophoneSelector isMicrophoneSelectorEnabled />}
      />
      {shownId && <SessionView key={shownId} sessionId={shownId} />}
      <SessionMessage />
    </div>
  )
}
