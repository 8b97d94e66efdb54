import { useEffect } from 'react'
import { useNavigate } from 'react-router'
import { recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { useLatest } from '@/core/ui'
import { startRecording } from '@/features/recording/engine'
import {
  beginNewSession,
  endLiveRecording,
  pauseLiveRecording,
  resumePausedRecording,
} from './recording-session'

/** With Alt, or Ctrl on a Mac: S starts or ends the recording, P pauses or resumes it, N begins the next session. */
export function useRecordingShortcuts(): void {
  const navigate = useLatest(useNavigate())

  useEffect(() => {
    const actions: Record<string, () => void> = {
      s: startOrEnd,
      p: () => {
        if (!pauseLiveRecording()) resumePausedRecording()
      },
      n: () =>
        beginNewSession(() => {
          useAppStore.getState().refreshPastSessionsCallback?.()
          void navigate.current('/new-session', { replace: true })
        }),
    }
    const isMac = navigator.platform.toUpperCase().includes('MAC')
    const onKeyDown = (event: KeyboardEvent) => {
      const action = (isMac ? event.ctrlKey : event.altKey) && actions[event.key.toLowerCase()]
      if (!action) return
      event.preventDefault()
      // Ignore key repeats.
      if (!event.repeat) action()
    }
    window.addEventListener('keydown', onKeyDown, { capture: true })
    return () => window.removeEventListener('keydown', onKeyDown, { capture: true })
  }, [navigate])
}

function startOrEnd(): void {
  if (endLiveRecording()) return
  const shown =
    window.location.pathname === '/session' && new URLSearchParams(window.location.search).get('id')
  const idle = [recordingSessionId(), shown || ''].find((id) => sessionOf(id)?.phase === 'idle')
  if (idle) void startRecording(idle)
}
