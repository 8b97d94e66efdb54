import { useEffect } from 'react'
import { holdsRecordingKey, isCapturingShortcut } from '@/core/input'
import { useAppStore } from '@/core/store'
import {
  beginNewSession,
  pauseLiveRecording,
  resumePausedRecording,
  startOrEndRecording,
} from './recording-session'
import { useOpenPage } from './sidebar/open-page'

/** With Alt, or Ctrl on a Mac: S starts or ends the recording, P pauses or resumes it, N begins the next session. */
export function useRecordingShortcuts(): void {
  const openPage = useOpenPage()

  useEffect(() => {
    const openNewSession = () => openPage('/new-session')
    const actions: Record<string, () => void> = {
      s: () => startOrEndRecording(openNewSession),
      p: () => {
        if (!pauseLiveRecording()) resumePausedRecording()
      },
      n: () => {
        beginNewSession(openNewSession)
        useAppStore.getState().refreshPastSessionsCallback?.()
      },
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
  }, [openPage])
}
