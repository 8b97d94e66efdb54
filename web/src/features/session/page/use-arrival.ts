import { useEffect, useRef } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import { onPageReturn } from '@/core/page-return'
import { recordingSessionId, sessionOf, useAppStore, wasNeverCreated } from '@/core/store'
import { toast, useIsMounted } from '@/core/ui'
import {
  isBeingCreated,
  isSessionBusy,
  readForPage,
  resumeInterruptedRecording,
  useRecordingSession,
} from '@/features/recording/engine'

type Recording = ReturnType<typeof useRecordingSession>

/**
 * Once per page: loads the session in the URL into the store, or prepares the new session. The latter waits
 * for the doctor's preferences, which determine how it is recorded.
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
        // The read may just have failed. Without a message the doctor would mistake the new session for the
        // old one.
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

/** Another computer may have changed the session, such as its patient, while the doctor was away from this one. */
export function useReadOnReturn(sessionId: string): void {
  useEffect(() => {
    const onReturn = () => {
      const session = sessionOf(sessionId)
      // The service's state would take the place of a failure, and of its "Try again"
      if (!session?.created_at || isSessionBusy(session) || session.phase === 'error') return
      readForPage(sessionId)
        .then(() => {
          const { phase, transcript } = sessionOf(sessionId) ?? {}
          // Another computer may just have ended it, and wait for its notes
          if (phase === 'output' && !transcript?.length) void resumeInterruptedRecording(sessionId)
        })
        .catch(() => {})
    }
    // Changes that were made here less than a minute ago may still be on their way to the service
    return onPageReturn(onReturn, true)
  }, [sessionId])
}

/** False when there is no such session. */
async function openSession(sessionId: string, { loadSession }: Recording): Promise<boolean> {
  // The page drops an auto-start that could not run, but may be left before its code has loaded
  if (window.location.pathname !== '/new-session') useAppStore.getState().setAutoStartRecording(false)
  const current = recordingSessionId()
  if (current !== sessionId && wasNeverCreated(sessionOf(current))) {
    const store = useAppStore.getState()
    store.clearSessionV2Content(current)
    store.clearRecordingSessionId()
  }
  // Tried twice, since a failure opens another session's page
  return isSessionBusy(sessionOf(sessionId)) || (await loadSession(sessionId)) || loadSession(sessionId)
}

async function openNewSession({ createSession, loadSession, startRecording }: Recording): Promise<void> {
  const current = recordingSessionId()
  if (!current) {
    const creation = createSession()
    // There is none yet if another one is just being created
    const created = recordingSessionId() || (await creation)
    // A request for another patient has its own page, and leaves this session first.
    if (created && created === recordingSessionId() && useAppStore.getState().autoStartRecording)
      await startRecording(created)
    return
  }
  if (isBeingCreated(current) || isSessionBusy(sessionOf(current)) || wasNeverCreated(sessionOf(current)))
    return
  if (!(await loadSession(current))) await createSession({ force: true })
}
