import { useEffect, useRef } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import { recordingSessionId, sessionOf, useAppStore, wasNeverCreated } from '@/core/store'
import { toast, useIsMounted } from '@/core/ui'
import { isBeingCreated, isSessionBusy, useRecordingSession } from '@/features/recording/engine'

type Recording = ReturnType<typeof useRecordingSession>

/**
 * Once for each page: brings the session of the address into the store, or gets the new session ready. That waits
 * for the doctor's preferences, which say how it will be recorded.
 */
export function useArrival(sessionId: string | undefined): void {
  const recording = useRecordingSession()
  const navigate = useNavigate()
  const [search, setSearch] = useSearchParams()
  const preferencesKnown = useAppStore((state) => state.userLevelPreferences.input_languages.length > 0)
  const isMounted = useIsMounted()
  const arrived = useRef(false)

  useEffect(() => {
    if (arrived.current || !(sessionId || preferencesKnown)) return
    arrived.current = true
    if (sessionId) {
      void openSession(sessionId, recording).then((exists) => {
        if (exists || !isMounted()) return
        // The read may only have failed. Without a word the doctor would take the new session for the old one.
        toast.error('This session could not be opened.', { id: 'session-not-opened' })
        void navigate('/new-session', { replace: true })
      })
      return
    }
    if (search.get('autostart') === '1') {
      if (!isSessionBusy(sessionOf(recordingSessionId()))) {
        const store = useAppStore.getState()
        store.setAutoStartRecording(true)
        store.clearRecordingSessionId()
      }
      // A reload must not start another recording.
      search.delete('autostart')
      setSearch(search, { replace: true })
    }
    void openNewSession(recording)
  }, [sessionId, preferencesKnown, recording, navigate, search, setSearch, isMounted])
}

/** False when there is no such session. */
async function openSession(sessionId: string, { loadSession }: Recording): Promise<boolean> {
  // A start that could not be carried out is forgotten with its page.
  useAppStore.getState().setAutoStartRecording(false)
  const current = recordingSessionId()
  if (current !== sessionId && wasNeverCreated(sessionOf(current))) {
    const store = useAppStore.getState()
    store.clearSessionV2Content(current)
    store.clearRecordingSessionId()
  }
  return isSessionBusy(sessionOf(sessionId)) || loadSession(sessionId)
}

async function openNewSession({ createSession, loadSession, startRecording }: Recording): Promise<void> {
  const current = recordingSessionId()
  if (!current) {
    // Whoever asks for the start later also has a page of their own made, maybe for another patient.
    const isToStart = useAppStore.getState().autoStartRecording
    const created = await createSession()
    const isForThisOne = isToStart && created === recordingSessionId()
    if (created && isForThisOne && useAppStore.getState().autoStartRecording) await startRecording(created)
    return
  }
  if (isBeingCreated(current) || isSessionBusy(sessionOf(current)) || wasNeverCreated(sessionOf(current)))
    return
  if (!(await loadSession(current))) await createSession({ force: true })
}
