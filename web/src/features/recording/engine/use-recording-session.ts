import { recordingSessionId, sessionOf } from '@/core/store'
import { useCallback, useMemo } from 'react'
import { useNavigate } from 'react-router'
import { create } from 'zustand'
import { createSession } from './create-session'
import { discardSession, stopProcessing } from './discard-session'
import { endRecording } from './end-recording'
import { loadSession } from './load-session'
import { pauseRecording, resumeRecording } from './pause-recording'
import { startRecording } from './start-recording'

/** Starts in progress. They outlive the page, which is mounted anew if the start needs a new session. */
const useStarts = create(() => 0)

/** The actions of a recording session. They never throw; their outcomes are in the store. */
export function useRecordingSession() {
  const navigate = useNavigate()
  const isStartSessionLoading = useStarts((starts) => starts > 0)

  const start = useCallback(async (sessionId: string) => {
    useStarts.setState((count) => count + 1, true)
    try {
      await startRecording(sessionId)
    } finally {
      useStarts.setState((count) => count - 1, true)
    }
  }, [])

  const navigating = useMemo(() => {
    const toNewSession = (state?: { hadPatient: boolean }) =>
      void navigate('/new-session', { replace: true, state })
    return {
      discardSession: (sessionId?: string, source?: string) => {
        const hadPatient = sessionId === recordingSessionId() && !!sessionOf(sessionId)?.patient_details
        discardSession(sessionId, () => toNewSession({ hadPatient }), source)
      },
      stopProcessing: (sessionId?: string) => stopProcessing(sessionId || recordingSessionId(), toNewSession),
    }
  }, [navigate])

  return {
    createSession,
    loadSession,
    startRecording: start,
    pauseRecording,
    resumeRecording,
    endRecording,
    ...navigating,
    isStartSessionLoading,
  }
}
