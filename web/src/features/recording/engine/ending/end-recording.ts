/*
 * Ends a recording and follows its session until it is processed. endRecording checks that ending
 * is allowed, takes the appointment and sends the last audio through sendAndEnd; then it either
 * polls in waitForNotes or tells the doctor about unsent audio. One EndMetrics object, built at
 * the start, carries the figures for telemetry through these steps. Failures while sending or
 * waiting become a session error in the store. The `ending` set keeps a session from being ended
 * twice at once, while different sessions can end side by side.
 */
import { AnalyticsEventType } from '@/core/enums'
import { withAuthRetry } from '@/core/request'
import { changeSession, recordingSessionId, sessionOf, useAppStore, type SessionContent } from '@/core/store'
import { logBlocked, telemetry } from '@/core/telemetry'
import { completeAppointmentOf, getAppointmentIdForSession } from '../appointment/appointment-scribe-sessions'
import { playAudioCue } from '../running/audio-cues'
import { setSessionError } from '../session/session-error'
import { finishRecording, tellOfUnsentAudio } from './finish-recording'
import { releaseRecording } from '../running/live-recordings'
import { expectLastAudio } from '../interrupted/local-audio-store'
import { isRecordingEndable } from '../recording-phase'
import { scribeService } from '../scribe-service'
import { refreshSessionPatient } from '../session/session-loader'
import { endSessionMixing } from '../starting/session-mixing'
import { pollUntilProcessed, PROCESSING_FAILED } from './session-poll'

/** Telemetry properties of a recording that is ending. */
interface EndMetrics {
  session_id: string
  startedAt: number
  /**
   * Whole milliseconds from the store's seconds: 12.3456 becomes 12346, which saveDuration later
   * rounds to 12 seconds.
   */
  recording_duration_ms: number
  total_chunks: number
  uploads: SessionContent['upload_progress']
}

/**
 * Sessions whose endRecording call has not settled yet, including the wait for processing;
 * `finally` takes each id out again.
 */
const ending = new Set<string>()

/**
 * Ends the recording, and settles when its session is processed or has failed; the outcome is in the store.
 * The next patient's recording can start and end meanwhile.
 */
export async function endRecording(session_id = recordingSessionId()): Promise<void> {
  const session = sessionOf(session_id)
  telemetry.log({
    name: 'end_recording_requested',
    properties: { session_id: session_id || 'none', phase: session?.phase ?? 'none' },
  })
  const blocked = (reason: string) =>
    logBlocked('end_recording', session_id, reason, session?.phase, session?.error?.code)
  if (!session_id) return blocked('no_session')
  if (ending.has(session_id)) return blocked('in_flight')
  if (!session || !isRecordingEndable(session)) return blocked('phase_not_endable')

  ending.add(session_id)
  const metrics: EndMetrics = {
    session_id,
    startedAt: Date.now(),
    recording_duration_ms: Math.round(session.session_duration * 1000),
    total_chunks: session.uploaded_chunks.length,
    uploads: session.upload_progress,
  }
  const appointmentId = takeAppointment(session_id, session)
  try {
    if (session.phase === 'error') scribeService.forceAllowMoreChunks()
    endSessionMixing(session_id)
    playAudioCue('end')
    // Clearing the error also matters after an earlier processing failure: the background loop in
    // session-poll stops once the stored code is no longer that of PROCESSING_FAILED.
    changeSession(session_id, { phase: 'processing', error: null })
    reportSummary(metrics)
    if (await sendAndEnd(metrics)) await waitForNotes(metrics, appointmentId)
    else tellOfUnsentAudio(session_id)
  } catch (error) {
    reportFailure(metrics, error)
  } finally {
    releaseRecording(session_id)
    ending.delete(session_id)
  }
}

/** Call before a new recording: one left running in another session could no longer be stopped. */
export function endOtherRecordings(sessionId?: string): void {
  // Not awaited: each call runs synchronously only up to its first await, so recordings may still
  // be being sent when this returns. Without a `sessionId`, every endable session is ended.
  for (const [id, session] of Object.entries(useAppStore.getState().sessionV2ContentById))
    if (id !== sessionId && isRecordingEndable(session)) void endRecording(id)
}

/**
 * Prefers the queued appointment over the session's own link, but only for the current recording
 * session. The id is read and cleared before endRecording first awaits, so a next recording can
 * neither pick it up nor have its own cleared.
 */
function takeAppointment(sessionId: string, session: SessionContent): string | null {
  const own = getAppointmentIdForSession(sessionId, session)
  // The store's appointment may be the next patient's by now.
  if (sessionId !== recordingSessionId()) return own
  const { queueRecordingAppointmentId, setQueueRecordingAppointmentId } = useAppStore.getState()
  setQueueRecordingAppointmentId(null)
  return queueRecordingAppointmentId ?? own
}

/**
 * True means that the session has ended and can be polled; false means a failure, or a discard
 * during finishRecording. The order of the checks counts: a 400 with `audio_upload_failed` goes to
 * finishRecording, which uploads again, while a 500 with the same code is reported as an error.
 */
async function sendAndEnd({ session_id }: EndMetrics): Promise<boolean> {
  const result = await expectLastAudio(session_id, () =>
    withAuthRetry(() => scribeService.endRecording(session_id), 'end recording'),
  )
  // Released before the branches below, because finishRecording goes through whenNotRecorded for
  // the same session.
  releaseRecording(session_id)
  const { ok, status_code, error_code, message, failed_files } = result
  telemetry.log({
    name: 'scribeweb_new_session',
    type: AnalyticsEventType.END_RECORDING,
    properties: { session_id, status_code, error_code },
  })
  // The recorder has already stopped, for example in a first attempt with an expired token.
  if (error_code === 'txn_status_mismatch') return finishRecording(session_id)
  // The service lacks files that seemed to have arrived.
  if (status_code >= 400 && status_code < 500) return finishRecording(session_id)
  if (error_code === 'audio_upload_failed') {
    setSessionError(session_id, {
      code: 'upload_failed',
      message: 'Some audio chunks failed to upload.',
      ...(failed_files && { failed_files }),
    })
    return false
  }
  if (!ok) {
    setSessionError(session_id, {
      code: 'end_recording_failed',
      api_code: error_code,
      message: message || 'Failed to end recording.',
    })
    return false
  }
  return true
}

async function waitForNotes(metrics: EndMetrics, appointmentId: string | null): Promise<void> {
  const { session_id, startedAt, recording_duration_ms, total_chunks } = metrics
  telemetry.log({
    name: 'processing_started',
    properties: { session_id, recording_duration_ms, total_chunks },
  })
  // Runs beside the poll and swallows its errors: a duration that can't be saved must neither fail
  // the session nor delay its notes.
  saveDuration(metrics).catch(() => {})

  const outcome = await pollUntilProcessed(session_id, 'output', { transcriptFirst: true })
  const duration_ms = Date.now() - startedAt
  if (outcome === 'success') {
    telemetry.log({
      name: 'processing_completed',
      properties: { session_id, duration_ms, recording_duration_ms },
    })
    // The doctor may have replaced the patient, and with them the appointment
    completeAppointmentOf(session_id, getAppointmentIdForSession(session_id) ?? appointmentId)
    return
  }
  const network_online = navigator.onLine
  const { message } = PROCESSING_FAILED
  telemetry.log({
    name: 'processing_failed',
    properties: { session_id, message, duration_ms, recording_duration_ms, network_online },
  })
  telemetry.error(new Error('Processing failed'), {
    domain: 'processing',
    component: 'polling',
    extra: { session_id, duration_ms, network_online },
  })
  // The code must stay that of PROCESSING_FAILED: after a timeout the poll has started a loop that
  // asks again every 30 seconds, and it gives up if the session carries another error or none.
  setSessionError(session_id, PROCESSING_FAILED)
}

async function saveDuration({ session_id, recording_duration_ms }: EndMetrics): Promise<void> {
  // The patch replaces all of `additional_data`, which another computer may have changed
  await refreshSessionPatient(session_id)
  // Built after the refresh so that the spread holds the latest fields; only `audio_duration` is
  // replaced, in whole seconds.
  const additional_data = {
    ...sessionOf(session_id)?.additional_data,
    audio_duration: Math.round(recording_duration_ms / 1000),
  }
  await withAuthRetry(
    () => scribeService.patchSessionStatus({ additional_data }, session_id),
    'patch audio duration',
  )
}

const LONG_RECORDING_MS = 1_800_000
const HIGH_MEMORY_MB = 500

/**
 * Called before the last audio is sent, so chunks still on their way count as pending: 12 in total
 * with 10 successes gives 2.
 */
function reportSummary({ session_id, recording_duration_ms, total_chunks, uploads }: EndMetrics): void {
  const log = (name: string, properties: object) =>
    telemetry.log({ name, properties: { session_id, recording_duration_ms, ...properties } })
  const heap_used_mb = usedHeapMb()
  log('chunk_upload_summary', {
    total_chunks,
    successful_uploads: uploads.success,
    pending_or_failed: uploads.total - uploads.success,
  })
  log('memory_snapshot', { heap_used_mb })
  // Both limits are exclusive: exactly 500 MB or exactly 30 minutes logs no extra event.
  if (heap_used_mb > HIGH_MEMORY_MB) log('high_memory_usage', { heap_used_mb })
  if (recording_duration_ms > LONG_RECORDING_MS) log('long_session_ended', { heap_used_mb, total_chunks })
}

/** 0 if the browser does not report it. */
function usedHeapMb(): number {
  const { memory } = performance as Performance & { memory?: { usedJSHeapSize: number } }
  return Math.round((memory?.usedJSHeapSize ?? 0) / 2 ** 20)
}

/**
 * Takes only thrown errors, such as a rejected request; answers that report a failure get their
 * session error in sendAndEnd or finishRecording.
 */
function reportFailure(
  { session_id, total_chunks, recording_duration_ms, uploads }: EndMetrics,
  error: unknown,
) {
  const network_online = navigator.onLine
  const message = 'Failed to end recording. Please try again.'
  const metrics = { session_id, total_chunks, recording_duration_ms, network_online }
  const failed_chunks = uploads.total - uploads.success
  telemetry.log({ name: 'session_end_failed', properties: { ...metrics, message, failed_chunks } })
  telemetry.error(error, {
    domain: 'recording',
    component: 'voice_api',
    tags: { error_code: 'session_end_failed' },
    extra: metrics,
  })
  console.error('endRecording failed:', error)
  setSessionError(session_id, { code: 'internal_server_error', message })
}
