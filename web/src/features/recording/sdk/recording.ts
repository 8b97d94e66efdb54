/*
 * Takes one recorder through start, pause, resume and stop, and turns the outcome into events and
 * a result. `start()` builds and configures the recorder; `stop()` saves its audio, retries failed
 * files once and ends the session; `leave()` only saves the audio. The files live in
 * `SessionFiles`, which outlasts the recorder, so failed uploads can still be retried after
 * `release()`. The `stopping` promise guards all of this: once set, it blocks pausing, resuming
 * and a second stop.
 */
import { messageOf } from '@common/error-text.ts'
import { sendError, sendEvent, type EventSink } from './callbacks'
import {
  longestChunkSeconds,
  type ChunkRecorder,
  type Recorder,
  type RecorderConfig,
  type RecorderFactories,
  type RecorderParts,
} from './contracts'
import { type ScribeErrorCode } from './errors'
import { identityHeaders } from './protocol/base-transport'
import type { EndSessionRequest, EndSessionResponse, SessionRecord } from './protocol/records'
import { isRefusal } from './protocol/with-retry'
import type { WithStatus } from './results'
import { recordingStorage, type SessionFiles } from './session-files'
import { lookupStorageProvider } from './storage'
import type { ErrorEventType, StopResult, UploadType } from './types'

interface RecordingParts extends RecorderParts {
  recorders: RecorderFactories
  session: SessionRecord
  files: SessionFiles
  uploadType: UploadType
  accessToken: string | undefined
  flavour: string | undefined
  endSession: (request: EndSessionRequest) => Promise<WithStatus<EndSessionResponse>>
  log: (...line: unknown[]) => void
}

/** Carries the details for reporting a failed start. */
export class StartFailure extends Error {
  readonly type: ErrorEventType
  readonly code: ScribeErrorCode
  constructor(type: ErrorEventType, code: ScribeErrorCode, cause: unknown) {
    super(messageOf(cause), { cause })
    this.type = type
    this.code = code
  }
}

/**
 * One recording, from opening the microphone to ending its session. Recordings share no state: the next
 * patient's may already run while this one is still stopping and uploading.
 *
 *     new → recording ⇄ paused → stopping → stopped
 */
export class Recording {
  readonly session: SessionRecord
  readonly sessionId: string
  readonly files: SessionFiles
  private readonly parts: RecordingParts
  private readonly events: EventSink
  private recorder: Recorder | null = null
  private _isRecording = false
  /**
   * Set by the first `stop()` or `leave()` and kept even when it rejects, so later calls get the
   * same outcome and no second attempt is made.
   */
  private stopping: Promise<WithStatus<StopResult>> | null = null

  constructor(parts: RecordingParts) {
    this.parts = parts
    this.session = parts.session
    this.sessionId = parts.session.session_id
    this.files = parts.files
    this.events = parts.events
  }

  /** True until its recorder has stopped. */
  get isRunning(): boolean {
    return this._isRecording
  }

  get isStopping(): boolean {
    return this.stopping !== null
  }

  get isPaused(): boolean {
    return this.recorder?.isPaused() ?? false
  }

  async start(deviceId: string | undefined, maxChunkSeconds: number | undefined): Promise<void> {
    // Resolved before a recorder exists, so an unsupported provider fails with nothing to release.
    const storageProvider = resolveStorageProviderName()
    const recorder = this.createRecorder()
    this.recorder = recorder
    try {
      recorder.initialize(this.session, this.recorderConfig(storageProvider))
    } catch (error) {
      this.release()
      throw new StartFailure('validation_error', 'recorder_init_failed', error)
    }
    applyDiscoveryOverrides(recorder, maxChunkSeconds)
    try {
      await recorder.start(deviceId ?? null)
    } catch (error) {
      this.release()
      throw new StartFailure('vad_error', 'vad_start_failed', error)
    }
    this._isRecording = true
  }

  announceStart(): void {
    sendEvent(this.events, 'onRecordingStateChange', 'started')
  }

  pause(): void {
    if (!this.recorder || !this._isRecording || this.stopping || this.isPaused) return
    this.recorder.pause()
    sendEvent(this.events, 'onRecordingStateChange', 'paused')
    this.parts.log('Recording paused')
  }

  resume(): void {
    if (!this.recorder || !this._isRecording || this.stopping || !this.isPaused) return
    this.recorder.resume()
    sendEvent(this.events, 'onRecordingStateChange', 'resumed')
    this.parts.log('Recording resumed')
  }

  forceAllowMoreChunks(): void {
    if (this.recorder && isChunked(this.recorder)) this.recorder.forceAllowMoreChunks()
  }

  updateAuthToken(token: string): void {
    if (this.recorder && isChunked(this.recorder)) this.recorder.updateAuthToken(token)
  }

  /** Concurrent callers share one stop. */
  stop(): Promise<WithStatus<StopResult>> {
    // Only the first caller runs `finish()`. After `leave()` this returns the promise of
    // `leave()`, which resolves to an empty result with `sessionEnded` false.
    this.stopping ??= this.finish()
    return this.stopping
  }

  /**
   * Stops in favour of another recording: the audio is still uploaded or kept, but the session stays open.
   */
  leave(): void {
    if (this.stopping) return
    this.announceForcedEnd()
    this.stopping = this.saveAudio().then(() => ({ data: emptyStop() }))
    // Without this handler a failed save would surface as an unhandled rejection. A later `stop()`
    // still gets the rejecting promise itself.
    this.stopping.catch((error: unknown) => console.error('[ZozivoZOV] Error in forceStop:', error))
  }

  /** Drops the audio that is not uploaded, and aborts uploads in flight. The session is not ended. */
  discard(): void {
    // Must abort first: a `saveAudio()` still waiting for the recorder then finds the signal
    // aborted and hands no files over, and `finish()` leaves the session open.
    this.files.discard()
    // A stop in progress reports the end itself, `finish()` in its finally block and `leave()` up
    // front, so 'ended' is not sent twice.
    if (this._isRecording && !this.stopping) this.announceForcedEnd()
    this.release()
  }

  /** Releases the microphone and everything else of a recorder that is not needed any more. */
  release(): void {
    // A reset that throws is only logged, so the fields below are cleared in any case and
    // `start()` can still throw its own `StartFailure`.
    try {
      this.recorder?.reset()
    } catch (error) {
      console.error('[ZozivoZOV] Error in forceStop:', error)
    }
    this.recorder = null
    this._isRecording = false
  }

  private async finish(): Promise<WithStatus<StopResult>> {
    const result = emptyStop()
    let httpStatus: number | undefined
    try {
      await this.saveAudio()
      // Whatever still fails is read from `failedNames` afterwards. With 5 files, 2 failures and 1
      // recovery, the result has `totalFiles` 5, one failed name and `sessionEnded` false.
      if (this.files.failedNames.length > 0) await this.retryOnce()
      result.failedUploads = this.files.failedNames
      result.totalFiles = this.files.count
      // Both checks are needed: `discard()` empties the list of failed files, so the list alone
      // would then look like a complete upload.
      if (result.failedUploads.length === 0 && !this.files.signal.aborted) {
        const ended = await this.finalizeSession()
        result.sessionEnded = true
        result.endSessionResponse = ended.data
        httpStatus = ended.httpStatus
      }
      const { totalFiles, failedUploads, sessionEnded } = result
      this.parts.log('Recording stopped:', { totalFiles, failedUploads: failedUploads.length, sessionEnded })
      return { data: result, httpStatus }
    } finally {
      // Runs on failure too: if ending the session throws, listeners still get 'ended', with the
      // file counts filled in and `sessionEnded` false.
      sendEvent(this.events, 'onRecordingStateChange', 'ended', result)
    }
  }

  /** Stops the recorder, which uploads what it still has, and takes over the files that were not uploaded. */
  private async saveAudio(): Promise<void> {
    // Keeps its own reference, because `discard()` may set `this.recorder` to null while `stop()`
    // is awaited.
    const { recorder } = this
    if (!recorder) return
    let totalFiles = 0
    try {
      totalFiles = (await recorder.stop()).totalFiles
    } finally {
      // Runs even if `stop()` throws; `totalFiles` is then 0, but the failed files are still taken
      // over. They are read before `release()` resets the recorder.
      if (!this.files.signal.aborted)
        this.files.preserveRetryContext(totalFiles, recorder.getFailedBlobData())
      this.release()
    }
  }

  private async retryOnce(): Promise<void> {
    try {
      await this.files.retry()
    } catch (error) {
      if (this.files.signal.aborted) return
      console.error('[ZozivoZOV] Internal retry pass failed:', error)
      sendError(
        this.events,
        'transport_error',
        'internal_retry_failed',
        messageOf(error, 'Retry pass failed'),
      )
    }
  }

  private async finalizeSession(): Promise<WithStatus<EndSessionResponse>> {
    const { count } = this.files
    try {
      // Reached only when no file is missing, so both numbers are the same: 3 files give 3 sent
      // and 3 uploaded.
      const response = await this.parts.endSession({ audio_files_sent: count, audio_files_uploaded: count })
      sendEvent(this.events, 'onSessionEvent', 'ended', response.data)
      return response
    } catch (error) {
      console.error('[ZozivoZOV] Failed to end session:', error)
      // After a refusal the next `recover()` compares the service's files with the count again
      // instead of returning at once.
      if (isRefusal(error)) this.files.checkAgain()
      const message = messageOf(error, 'Failed to end session')
      sendError(this.events, 'transport_error', 'session_end_failed', message)
      throw error
    }
  }

  private announceForcedEnd(): void {
    sendEvent(this.events, 'onRecordingStateChange', 'ended', { failedUploads: [], totalFiles: 0 })
  }

  private createRecorder(): Recorder {
    const { recorders, uploadType } = this.parts
    return (uploadType === 'single' ? recorders.single : recorders.chunked)(this.parts)
  }

  private recorderConfig(storageProvider: string): RecorderConfig {
    const { session, files, accessToken, flavour } = this.parts
    // `earlierFiles` counts the session's previous recordings; `saveAudio()` later adds this
    // recorder's own total, so 3 earlier and 2 new files make 5.
    return {
      accessToken,
      upload: session.upload_url,
      storageProvider,
      uploadHeaders: identityHeaders(accessToken, flavour),
      sessionId: session.session_id,
      earlierFiles: files.count,
      refreshUploadUrl: files.fetchFreshUploadUrl,
      keepFile: files.keepFile,
      signal: files.signal,
    }
  }
}

function resolveStorageProviderName(): string {
  try {
    return lookupStorageProvider(recordingStorage).name
  } catch (error) {
    throw new StartFailure('validation_error', 'unsupported_storage_provider', error)
  }
}

function applyDiscoveryOverrides(recorder: Recorder, maxChunkSeconds: number | undefined): void {
  // Zero and undefined keep the recorder's own length; a value above `longestChunkSeconds` is cut
  // down to it.
  if (isChunked(recorder) && maxChunkSeconds)
    recorder.updateChunkLengths({ maxChunkLength: Math.min(maxChunkSeconds, longestChunkSeconds) })
}

const emptyStop = (): StopResult => ({ failedUploads: [], totalFiles: 0, sessionEnded: false })
const isChunked = (recorder: Recorder): recorder is ChunkRecorder => 'updateChunkLengths' in recorder
