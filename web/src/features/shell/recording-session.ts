import { startOfDay } from '@common/local-day.ts'
import { parseServiceTime } from '@common/service-time.ts'
import { withTimeLimit } from '@common/time-limit.ts'
import { SessionPhase } from '@/core/enums'
import {
  hasBeenPublished,
  isBlankSession,
  recordingSession,
  recordingSessionId,
  sessionOf,
  useAppStore,
  type SessionContent,
} from '@/core/store'
import { isCaretInTab } from '@/core/ui'
import {
  endRecording,
  hasJustStarted,
  hasSameSettings,
  isRecordingEndable,
  loadSessionDetails,
  pauseRecording,
  resumeRecording,
  sessionsWithUpload,
  startRecording,
} from '@/features/recording/engine'
import { appointmentIdOf } from './queue/recorded-appointment'

/** The session page that is open, and how to get to the page of the current session. */
export interface SessionView {
  openSessionId: string | null
  openNewSessionPage: () => void
}

/**
 * The session that a start refers to, if it can be started: the one on screen, never one that was prepared earlier for
 * another patient. Without a session on screen it is the current one.
 */
function idleSessionInView({ openSessionId }: SessionView): string | null {
  const id = openSessionId ?? recordingSessionId()
  const session = sessionOf(id)
  return session?.phase === 'idle' && !session.ui.loading ? id : null
}

function startInView(sessionId: string, { openSessionId, openNewSessionPage }: SessionView): void {
  // The doctor must see whose session records
  if (openSessionId === null) {
    const { sidebarActiveTab, queueCount, setSidebarActiveTab } = useAppStore.getState()
    if (sidebarActiveTab === 'my_queue' && queueCount === 0) setSidebarActiveTab('past_sessions')
    openNewSessionPage()
  }
  void startRecording(sessionId)
}

export function startOrEndRecording(view: SessionView): void {
  if (hasJustStarted() || endLiveRecording(view)) return
  const idle = idleSessionInView(view)
  if (idle) startInView(idle, view)
}

/** Starts the session in view if the doctor has prepared it. Returns false if there is none. */
export function startPreparedSession(view: SessionView): boolean {
  const idle = idleSessionInView(view)
  if (!idle || sessionsWithUpload.has(idle) || !isPrepared(sessionOf(idle)!)) return false
  startInView(idle, view)
  return true
}

/** The same for the session of a queue patient, which need not be in view: its context belongs to this recording. */
export function startPreparedAppointment(appointmentId: string, patientOid: string): boolean {
  const store = useAppStore.getState()
  const prepared = Object.entries(store.sessionV2ContentById).filter(
    ([, session]) =>
      appointmentIdOf(session) === appointmentId &&
      // Whoever was booked without being registered may have been added in the session
      (!patientOid || session.patient_details?.oid === patientOid) &&
      session.phase === 'idle',
  )
  // The start moves what was prepared on an earlier day into a session of today
  const [id] = prepared.find(([, session]) => isPrepared(session)) ?? prepared[0] ?? []
  if (!id || sessionsWithUpload.has(id)) return false
  endLiveRecording()
  store.setRecordingSessionId(id)
  store.setNewSessionId(id)
  store.setSidebarActiveTab('past_sessions')
  store.setQueueRecordingAppointmentId(appointmentId)
  void startRecording(id)
  return true
}

/** The newest sessions of the patients in the tray, by appointment. */
export const traySessions = new Map<string, string>()

/**
 * A nurse may have prepared the visit on another computer: what is typed there belongs to its recording. Resolves to false
 * if another recording has begun meanwhile.
 */
export async function loadFromElsewhere(sessionId: string): Promise<boolean> {
  const before = recordingSessionId()
  await withTimeLimit(5000, () => loadSessionDetails(sessionId)).catch(() => null)
  return recordingSessionId() === before || !isRecordingEndable(recordingSession(useAppStore.getState()))
}

/**
 * Whoever was prepared yesterday evening is not the first patient of the morning. And once a typed note has been published,
 * its patient has left, also if a word in it is being corrected.
 */
function isPrepared(session: SessionContent): boolean {
  const createdAt = parseServiceTime(session.created_at) ?? new Date()
  if (createdAt < startOfDay() || session.documents.some(hasBeenPublished)) return false
  const { session_config: settings } = session
  const hasOwnSettings = settings && !hasSameSettings(settings, useAppStore.getState().userLevelPreferences)
  // After a restart, nobody has read the text yet
  const mayHaveContext = session.context.some(({ content }) => content === null)
  return hasOwnSettings || mayHaveContext || !isBlankSession(session)
}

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

/**
 * The session's phase for the host. At its length limit a recording is in an error phase, but it still waits for the
 * doctor to continue or end it: a host that thought otherwise would start the next one.
 */
export const reportedPhase = (session: SessionContent | undefined): SessionPhase | undefined =>
  session?.phase === 'error' && isRecordingEndable(session) ? SessionPhase.RECORDING : session?.phase

/** Give the view if the doctor stays in it. */
export function endLiveRecording(view?: SessionView): boolean {
  const isLive = isRecordingEndable(recordingSession(useAppStore.getState()))
  if (isLive) void endRecording()
  if (isLive && view) leaveEarlierVisit(view)
  return isLive
}

/**
 * A visit of the same patient that was looked up during the recording would pass for its notes. So would the last patient's
 * if neither session has a patient.
 */
function leaveEarlierVisit({ openSessionId, openNewSessionPage }: SessionView): void {
  const open = sessionOf(openSessionId ?? '')
  if (!open || openSessionId === recordingSessionId()) return
  const oid = open.patient_details?.oid
  if (oid !== recordingSession(useAppStore.getState())?.patient_details?.oid) return
  // Whoever is at work in the last patient's page, or adding their name, would go on in this one's: they look the same
  if (isCaretInTab() || (!oid && document.querySelector('[role=dialog]'))) return
  openNewSessionPage()
}
