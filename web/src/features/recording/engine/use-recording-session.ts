import { recordingSessionId } from '@/core/store'
import { useCallback, useMemo, useState } from 'react'
import { useNavigate } from 'react-router'
import { createSession } from './create-session'
import { discardSession, stopProcessing } from './discard-session'
import { endRecording } from './end-recording'
import { loadSession } from './load-session'
import { pauseRecording, resumeRecording } from './pause-recording'
import { startRecording } from './start-recording'

/** The actions of a recording session. They never throw; their outcomes are in the store. */
export function useRecordingSession() {
  const navigate = useNavigate()
  const [starts, setStarts] = useState(0)
  const isStartSessionLoading = starts > 0

  const start = useCallback(async (sessionId: string) => {
    setStarts((count) => count + 1)
    try {
      await startRecording(sessionId)
    } finally {
      setStarts((count) => count - 1)
    }
  }, [])

  const navigating = useMemo(() => {
    const toNewSession = () => void navigate('/new-session', { replace: true })
    return {
      discardSession: (sessionId?: string, source?: string) =>
        discardSession(sessionId, toNewSession, source),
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
