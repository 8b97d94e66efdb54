import { recordingSession, useAppStore } from '@/core/store'
import {
  endRecording,
  isRecordingEndable,
  pauseRecording,
  resumeRecording,
} from '@/features/recording/engine'

/** Opens a new session and starts recording it. A live recording is ended and processed in the background. */
export function beginNewSession(openPage: () => void): void {
  endLiveRecording()
  const store = useAppStore.getState()
  store.clearRecordingSessionId()
  store.setAutoStartRecording(true)
  // An empty Queue tab hides the session screen, so the recording would only start later, unexpectedly.
  store.setSidebarActiveTab('past_sessions')
  openPage()
}

/** A late command must not change a session that has been processed by now. */
export function pauseLiveRecording(): boolean {
  const isRecording = recordingSession(useAppStore.getState())?.phase === 'recording'
  if (isRecording) pauseRecording()
  return isRecording
}

export function resumePausedRecording(): void {
  if (recordingSession(useAppStore.getState())?.phase === 'paused') resumeRecording()
}

export function endLiveRecording(): boolean {
  const isLive = isRecordingEndable(recordingSession(useAppStore.getState()))
  if (isLive) void endRecording()
  return isLive
}
