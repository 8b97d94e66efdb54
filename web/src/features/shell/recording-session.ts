import { SessionPhase } from '@/core/enums'
import { isCaretInTab } from '@/core/input'
import {
  recordingSession,
  recordingSessionId,
  sessionOf,
  sessionOnScreen,
  useAppStore,
  type SessionContent,
} from '@/core/store'
import {
  chooseSession,
  endRecording,
  hasJustStarted,
  isRecordingEndable,
  pauseRecording,
  recordNewSession,
  resumeRecording,
  startRecording,
} from '@/features/recording/engine'

type OpenNewSessionPage = () => void

/** By a shortcut, the widget or a menu. `hadFocus` is whether the window was in front when it was pressed. */
export function startByShortcut(hadFocus: boolean, openPage: OpenNewSessionPage): void {
  const chosen = chooseSession({ by: 'shortcut', sessionId: hadFocus ? sessionOnScreen() : '' })
  if (chosen) void startRecording(chosen.sessionId)
  else beginNewSession(openPage)
}

/** Opens a new session and records it. A live recording is ended and processed in the background. */
export function beginNewSession(openPage: OpenNewSessionPage): void {
  endLiveRecording()
  void recordNewSession(null)
  openPage()
}

/** A second press this soon after the end was meant for that end, not for a new recording. */
const SECOND_PRESS_MS = 1500
let endedAt = -Infinity

export function startOrEndRecording(openPage: OpenNewSessionPage): void {
  if (hasJustStarted()) return
  if (endLiveRecording(openPage)) endedAt = performance.now()
  else if (performance.now() - endedAt > SECOND_PRESS_MS) startByShortcut(true, openPage)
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

/**
 * The session's phase for the host. At its length limit a recording is in an error phase, but it still waits for the
 * doctor to continue or end it: a host that thought otherwise would start the next one.
 */
export const reportedPhase = (session: SessionContent | undefined): SessionPhase | undefined =>
  session?.phase === 'error' && isRecordingEndable(session) ? SessionPhase.RECORDING : session?.phase

/** With `openPage`, the page of the ended recording is shown if the open one would pass for it. */
export function endLiveRecording(openPage?: OpenNewSessionPage): boolean {
  const isLive = isRecordingEndable(recordingSession(useAppStore.getState()))
  if (isLive) void endRecording()
  if (isLive && openPage) leaveEarlierVisit(openPage)
  return isLive
}

/** A page with the same patient, or also without one, would pass for the page of the recording that has ended. */
function leaveEarlierVisit(openPage: OpenNewSessionPage): void {
  const openId = sessionOnScreen()
  const open = sessionOf(openId)
  if (!open || openId === recordingSessionId()) return
  const oid = open.patient_details?.oid
  if (oid !== recordingSession(useAppStore.getState())?.patient_details?.oid) return
  // The two pages look the same, so nobody who is typing is moved to the other
  if (isCaretInTab() || (!oid && document.querySelector('[role=dialog]'))) return
  openPage()
}
