import { useEffect } from 'react'
import { useNavigate } from 'react-router'
import { useAppStore } from '@/core/store'
import { holdsRecordingKey, isCapturingShortcut, useLatest } from '@/core/ui'
import {
  beginNewSession,
  pauseLiveRecording,
  resumePausedRecording,
  startOrEndRecording,
} from './recording-session'
import { useSessionView } from './use-session-view'

/** With Alt, or Ctrl on a Mac: S starts or ends the recording, P pauses or resumes it, N begins the next session. */
export function useRecordingShortcuts(): void {
  const navigate = useLatest(useNavigate())
  const view = useSessionView()

  useEffect(() => {
    const actions: Record<string, () => void> = {
      s: () => startOrEndRecording(view.current),
      p: () => {
        if (!pauseLiveRecording()) resumePausedRecording()
      },
      n: () =>
        beginNewSession(() => {
          useAppStore.getState().refreshPastSessionsCallback?.()
          void navigate.current('/new-session', { replace: true })
        }),
    }
    const onKeyDown = (event: KeyboardEvent) => {
      const action = holdsRecordingKey(event) && actions[event.key.toLowerCase()]
      if (!action || isCapturingShortcut()) return
      event.preventDefault()
      // Ignore key repeats.
      if (!event.repeat) action()
    }
    window.addEventListener('keydown', onKeyDown, { capture: true })
    return () => window.removeEventListener('keydown', onKeyDown, { capture: true })
  }, [navigate, view])
}
