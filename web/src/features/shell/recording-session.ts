import { recordingSession, useAppStore } from '@/core/store'
import {
  endRecording,
  isRecordingEndable,
  pauseRecording,
  resumeRecording,
} from '@/features/recording/engine'

/** Opens a new session and records it at once. One that is recorded now ends first, and is finished meanwhile. */
export function beginNewSession(openPage: () => void): void {
  endLiveRecording()
  const store = useAppStore.getState()
  store.clearRecordingSessionId()
  store.setAutoStartRecording(true)
  // Beside an empty queue there is no session page: nothing would start now, and it would start unasked later.
  store.setSidebarActiveTab('past_sessions')
  openPage()
}

/** A command that comes late must not change a session that is processed by now. */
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
