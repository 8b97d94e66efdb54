import { useEffect, useState } from 'react'
import { ErrorBoundary } from '@/core/startup'
import { recordingSessionId, useAppStore } from '@/core/store'
import { useToday, useWhenOnline } from '@/features/queue'
import { firstIdOf, renewLeftOver } from '@/features/recording/engine'
import { SessionScreen } from '../page/session-screen'

/** The session screen for a new recording, remounted whenever another session must begin. */
export function NewSessionPage() {
  const [session, setSession] = useState(0)
  const today = useToday()

  useEffect(() => {
    void import('./detect-user-region')
      .then(({ detectUserRegion }) => detectUserRegion())
      .then(useAppStore.getState().setUserRegion)
  }, [])

  useEffect(() => {
    const remount = () => setSession((count) => count + 1)
    let lastId = recordingSessionId()
    const unsubscribe = useAppStore.subscribe(() => {
      const id = recordingSessionId()
      if (id === lastId) return
      // After a mere change of its id, the doctor may already be typing the patient's name
      const isOther = lastId !== '' && firstIdOf(id) !== firstIdOf(lastId)
      lastId = id
      if (isOther) remount()
    })
    // If there is a recording session, clearing it causes the remount.
    const onStart = () => {
      if (lastId === '') remount()
    }
    window.addEventListener('scribe:start-new-session', onStart)
    return () => {
      unsubscribe()
      window.removeEventListener('scribe:start-new-session', onStart)
    }
  }, [])

  // After the subscription above, which shows the new session
  useEffect(() => void renewLeftOver(today), [today])
  useWhenOnline(() => void renewLeftOver(today))

  return (
    <ErrorBoundary>
      <SessionScreen key={session} />
    </ErrorBoundary>
  )
}
