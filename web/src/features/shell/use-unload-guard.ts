import { useEffect } from 'react'
import { addLocalDataCleaner } from '@/core/request'
import { recordingSession, storeNow, useAppStore } from '@/core/store'
import {
  cancelAtService,
  getAppointmentIdForSession,
  hasAudioOnlyInMemory,
} from '@/features/recording/engine'
import { hasUnsavedTyping } from './lost-typing'
import { addPendingUnlink } from './pending-session-unlinks'

/** Saves and uploads would be aborted with the page, also those of a session that is no longer on screen. */
function keepUnsaved(event: Event): void {
  if (hasUnsavedTyping() || hasAudioOnlyInMemory()) event.preventDefault()
}

// A doctor who is signed out can save nothing, and must not be kept on the page
addLocalDataCleaner(() => window.removeEventListener('beforeunload', keepUnsaved))

/**
 * Unsaved text and a recording can't outlive their page, so unloading asks for confirmation. If the page unloads
 * anyway, the recording is cancelled.
 */
export function useUnloadGuard(): void {
  const sessionId = useAppStore((state) => state.sessionV2Ongoing.recording_session_id)
  const phase = useAppStore((state) => recordingSession(state)?.phase)
  const isLive = phase === 'recording' || phase === 'paused'

  useEffect(() => {
    window.addEventListener('beforeunload', keepUnsaved)
    return () => window.removeEventListener('beforeunload', keepUnsaved)
  }, [])

  useEffect(() => {
    if (!isLive) return undefined
    const askToStay = (event: BeforeUnloadEvent) => event.preventDefault()
    const cancel = (event: PageTransitionEvent) => {
      // A page in the back-forward cache is restored as it was.
      if (!event.persisted) cancelSession(sessionId)
    }
    window.addEventListener('beforeunload', askToStay)
    window.addEventListener('pagehide', cancel)
    return () => {
      window.removeEventListener('beforeunload', askToStay)
      window.removeEventListener('pagehide', cancel)
    }
  }, [isLive, sessionId])
}

/** Everything here has to happen before the page is gone; only the request outlives it. */
function cancelSession(sessionId: string): void {
  void cancelAtService(sessionId, { keepAlive: true })
  const store = useAppStore.getState()
  const appointmentId = getAppointmentIdForSession(sessionId) ?? ''
  addPendingUnlink({ appointmentId, sessionId, oid: store.loggedInUserDetails?.oid ?? '' })
  store.clearSessionV2Content(sessionId)
  store.setQueueRecordingAppointmentId(null)
  store.clearRecordingSessionId()
  store.clearStore()
  storeNow()
}
