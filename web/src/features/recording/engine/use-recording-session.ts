/*
 * Gathers the engine's recording actions into one object for components. Most are passed on as
 * they are; discarding and stopping are wrapped, because they also need the router to lead to the
 * new-session page.
 */
import { recordingSessionId, sessionOf } from '@/core/store'
import { useMemo } from 'react'
import { useNavigate } from 'react-router'
import { createSession } from './session/create-session'
import { discardSession, stopProcessing } from './ending/discard-session'
import { endRecording } from './ending/end-recording'
import { loadSession } from './interrupted/load-session'
import { pauseRecording, resumeRecording } from './running/pause-recording'
import { startRecording } from './starting/start-recording'

/** The actions of a recording session. They never throw; their outcomes are in the store. */
export function useRecordingSession() {
  const navigate = useNavigate()
  const navigating = useMemo(() => {
    const toNewSession = (state?: { hadPatient: boolean }) =>
      void navigate('/new-session', { replace: true, state })
    return {
      discardSession: (sessionId?: string, source?: string) => {
        // Read before the discard, not in the callback: by then the session may have changed in
        // the store.
        const hadPatient = sessionId === recordingSessionId() && !!sessionOf(sessionId)?.patient_details
        discardSession(sessionId, () => toNewSession({ hadPatient }), source)
      },
      // `||` rather than `??`, so that an empty id also means the session being recorded.
      stopProcessing: (sessionId?: string) => stopProcessing(sessionId || recordingSessionId(), toNewSession),
    }
  }, [navigate])

  return {
    createSession,
    loadSession,
    startRecording,
    pauseRecording,
    resumeRecording,
    endRecording,
    ...navigating,
  }
}
