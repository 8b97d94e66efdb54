import { useEffect, useState } from 'react'
import { ErrorBoundary } from '@/core/startup'
import { recordingSessionId, useAppStore } from '@/core/store'
import { SessionScreen } from '../page/session-screen'
import { detectUserRegion } from './detect-user-region'

/** The session screen for a new recording, made anew whenever another session must begin. */
export function NewSessionPage() {
  const [session, setSession] = useState(0)

  useEffect(() => {
    void detectUserRegion().then(useAppStore.getState().setUserRegion)
  }, [])

  useEffect(() => {
    const beginAnew = () => setSession((count) => count + 1)
    let lastId = recordingSessionId()
    const unsubscribe = useAppStore.subscribe(() => {
      const id = recordingSessionId()
      if (id === lastId) return
      const hadSession = lastId !== ''
      lastId = id
      if (hadSession) beginAnew()
    })
    // With a session in place, clearing it is what begins anew.
    const onStart = () => {
      if (lastId === '') beginAnew()
    }
    window.addEventListener('scribe:start-new-session', onStart)
    return () => {
      unsubscribe()
      window.removeEventListener('scribe:start-new-session', onStart)
    }
  }, [])

  return (
    <ErrorBoundary>
      <SessionScreen key={session} />
    </ErrorBoundary>
  )
}
