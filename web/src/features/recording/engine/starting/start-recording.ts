import { parseServiceTime, toEpochSeconds } from '@common/service-time.ts'
import { withTimeLimit } from '@common/time-limit.ts'
import { AnalyticsEventType } from '@/core/enums'
import { tellDoctor } from '@/core/messages'
import { withAuthRetry } from '@/core/request'
import {
  changeSession,
  isOnlyAnotherSessionOnScreen,
  recordingSessionId,
  sessionOf,
  useAppStore,
} from '@/core/store'
import { logBlocked, setTelemetrySession, telemetry } from '@/core/telemetry'
import { START_FAILED, tellNotStarted } from './not-started'
import { getAppointmentIdForSession } from '../appointment/appointment-scribe-sessions'
import { playAudioCue } from '../running/audio-cues'
import { chosenMicrophone } from './chosen-microphone'
import { recordOnceCreated, whenCreated } from '../session/create-session'
import { endOtherRecordings, endRecording } from '../ending/end-recording'
import { holdRecording, releaseRecording } from '../running/live-recordings'
import { checkMicrophone } from './microphone-permission'
import { microphoneProblem } from './microphone-problem'
import { isSessionBusy, wasNeverRecorded } from '../recording-phase'
import { noteWhileRecording } from '../interrupted/recording-note'
import { giveAppointmentBack, releaseUnrecordedAppointment } from '../appointment/release-appointment'
import { renewSession, usageElsewhere } from './renew-session'
import { scribeService } from '../scribe-service'
import { loadSessionDetails } from '../session/session-loader'
import { takeOverUnsavedDefaults } from '../session/session-settings'
import { needsRenewal } from './session-to-record'
import { chooseSession, sessionsBeingDeleted, sessionsWithUpload, whileStarting } from './starting'
import { endSessionMixing, startSessionMixing, warnMicrophoneOnly } from './session-mixing'

const SUPERSEDED = 'The recording has not started, as you have opened another session.'

interface Start {
  /** True if the doctor has switched to another session since this start was requested. */
  isSuperseded: () => boolean
  done: Promise<void>
}

let startInFlight: Start | null = null

let startedAt = -Infinity
/** "End session" appears where "Start transcribing" was: a second press of that must not end the recording. */
export const hasJustStarted = () => performance.now() - startedAt < 1000

/**
 * Starts recording into a session that exists on the server; the outcome is in the store. The previous
 * recording may still be uploading: the recorder keeps the two apart, and waits until the microphone is free.
 */
export const startRecording = (sessionId: string) =>
  whileStarting(() => startUnlessRunning(sessionId), sessionId)

async function startUnlessRunning(sessionId: string): Promise<void> {
  telemetry.log({ name: 'start_recording_requested', properties: { session_id: sessionId || 'none' } })
  // This start satisfies any pending auto-start; a later page must not start recording by itself.
  useAppStore.getState().setAutoStartRecording(false)
  const ownIds = new Set([recordingSessionId(), sessionId])
  // A start for a session that the doctor has left is superseded: wait for it to finish.
  while (startInFlight?.isSuperseded()) await startInFlight.done
  const session = sessionOf(sessionId)
  const isRunning = startInFlight !== null || isSessionBusy(session)
  if (isRunning || !session) {
    logBlocked('start_recording', sessionId, isRunning ? 'in_flight' : 'no_session', session?.phase)
    return
  }
  if (sessionsWithUpload.has(sessionId))
    return failStart(
      sessionId,
      'This session already has an audio file or a transcript. Start a new session to record.',
    )
  if (sessionsBeingDeleted.has(sessionId))
    return failStart(sessionId, 'This session is being deleted. Start a new one.')
  const isSuperseded = () => !ownIds.has(recordingSessionId())
  const done = start(sessionId, ownIds, isSuperseded).finally(() => (startInFlight = null))
  startInFlight = { isSuperseded, done }
  await done
}

async function start(sessionId: string, ownIds: Set<string>, isSuperseded: () => boolean): Promise<void> {
  let session_id: string | null = null
  try {
    recordOnceCreated(sessionId)
    const [created, isAllowed] = await Promise.all([whenCreated(sessionId), checkMicrophone('start_session')])
    session_id = created
    if (!session_id) return
    ownIds.add(session_id)
    if (!isAllowed) {
      telemetry.log({ name: 'mic_permission_denied', properties: { session_id } })
      tellNotStarted(session_id, 'The microphone cannot be used. Allow it, and start again.')
    } else if (!isSuperseded()) {
      const usage = await usageElsewhereIfQuick(session_id)
      if (usage === 'used') return await refuseUsed(session_id, isSuperseded)
      if (usage === 'cancelled' || chooseSession({ by: 'button', sessionId: session_id })?.needsRenewal)
        session_id = await renewSession(session_id, ownIds, usage === 'cancelled')
      if (!session_id) {
        // Only the new session's page shows the failure itself
        if (isOnlyAnotherSessionOnScreen(recordingSessionId())) failStart(sessionId, START_FAILED)
        return
      }
      ownIds.add(session_id)
      await record(session_id, isSuperseded)
    } else failStart(session_id, SUPERSEDED)
  } catch (error) {
    console.error('startRecording error:', error)
    failStart(session_id ?? sessionId, START_FAILED)
  }
  releaseUnrecordedAppointment(session_id ?? sessionId)
}

/** Null also if the service takes long: a slow network must not hold the recording up. */
async function usageElsewhereIfQuick(sessionId: string) {
  const session = sessionOf(sessionId)
  // A session that was recorded here counts as used, but may be recorded again
  if (!wasNeverRecorded(session) || needsRenewal(session)) return null
  // If this computer's clock is behind, a session from the future may be old
  const ageMs = Math.abs(Date.now() - (parseServiceTime(session.created_at)?.getTime() ?? Infinity))
  if (ageMs < 60_000) return null
  return withTimeLimit(1000, () => usageElsewhere(sessionId)).catch(() => null)
}

/** Two recordings would overwrite each other's audio. */
async function refuseUsed(sessionId: string, isSuperseded: () => boolean): Promise<void> {
  if (isSuperseded()) return
  failStart(sessionId, 'This session was used on another computer. Start a new one.')
  releaseUnrecordedAppointment(sessionId)
  // The page offers the start no longer.
  await loadSessionDetails(sessionId).catch(() => null)
}

async function record(sessionId: string, isSuperseded: () => boolean): Promise<void> {
  const session = sessionOf(sessionId)
  if (!session) return
  if (isSuperseded()) return failStart(sessionId, SUPERSEDED)
  endOtherRecordings(sessionId)
  const mixing = await startSessionMixing(sessionId)
  holdRecording(sessionId)
  const result = await withAuthRetry(
    () =>
      scribeService.startRecordingForExistingSession({
        txn_id: sessionId,
        created_at: toEpochSeconds(session.created_at) ?? Math.floor(Date.now() / 1000),
        microphoneID: chosenMicrophone()?.deviceId,
        expires_at: session.expires_at,
        upload_url: session.upload_url,
        version: 'v2',
      }),
    'start recording for existing session',
  )
  if (!result.ok) {
    endSessionMixing(sessionId)
    failStart(sessionId, (await microphoneProblem()) ?? result.message)
    return
  }
  if (isSuperseded()) {
    giveAppointmentBack(sessionId)
    // The doctor has moved on to another patient: mark this recording as started, then end it normally.
    markAsRecording(sessionId)
    void endRecording(sessionId)
    return
  }
  showAsRecording(sessionId, mixing.failed)
  void takeOverUnsavedDefaults(sessionId)
  if (mixing.failed) warnMicrophoneOnly(sessionId)
  telemetry.log({
    name: 'scribeweb_new_session',
    type: AnalyticsEventType.START_RECORDING,
    properties: {
      session_id: sessionId,
      system_audio_enabled: mixing.wanted,
      system_audio_mixing_failed: mixing.failed,
    },
  })
  withAuthRetry(
    () => scribeService.patchSessionStatus({ user_status: 'recording_started' }, sessionId),
    'patch recording_started',
  ).catch(() => {})
  playAudioCue('start')
}

function showAsRecording(sessionId: string, mixingFailed: boolean): void {
  const store = useAppStore.getState()
  store.setRecordingSessionId(sessionId)
  setTelemetrySession(sessionId)
  if (!mixingFailed) store.setSessionSystemAudioOverride(null)
  // A card's appointment may still be waiting for its own session.
  if (getAppointmentIdForSession(sessionId) !== store.queueRecordingAppointmentId)
    store.setQueueRecordingAppointmentId(null)
  markAsRecording(sessionId)
  const noteStart = () => void (startedAt = performance.now())
  noteStart()
  // Counted from when the screen shows it. A hidden page gets no frame.
  if (!document.hidden) requestAnimationFrame(() => setTimeout(noteStart))
}

function markAsRecording(sessionId: string): void {
  changeSession(sessionId, {
    phase: 'recording',
    session_duration: 0,
    audio_amplitudes: [],
    uploaded_chunks: [],
    upload_progress: { success: 0, total: 0 },
    error: null,
    // Mirrors the patch to the service. After a reload it marks the recording as interrupted.
    user_status: 'recording_started',
  })
  noteWhileRecording(sessionId)
  void import('../running/sleep-warning').then(({ warnOfSleep }) => warnOfSleep(sessionId))
}

function failStart(sessionId: string, reason: string | undefined): void {
  endSessionMixing(sessionId)
  releaseRecording(sessionId)
  // The session may have been discarded during its start
  if (!sessionOf(sessionId)) return
  // The other session is recording: after "not started", another press of the shortcut would end it.
  if (reason === SUPERSEDED) tellDoctor({ sessionId, text: SUPERSEDED })
  else tellNotStarted(sessionId, reason || START_FAILED)
}
