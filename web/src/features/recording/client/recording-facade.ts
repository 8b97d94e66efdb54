/*
 * Wraps the recording SDK for callers that expect result objects with status codes, and remembers
 * which session is current. A start first ends or clears what ran before, then asks the SDK, and
 * adopts the new session only if no later start or reset has come in between. Ending works on the
 * state object it was called with, so it can finish in the background while another session
 * becomes current. Commit and stop bypass the SDK and go straight to the service through the
 * transport, using the id of the current session.
 */
import { UploadError, type RecordingOptions, type SessionRecord, type ZozivoZOV } from '../sdk'
import type { ScribeHosts } from './hosts'
import {
  toEndResponse,
  mismatch,
  noSessionId,
  uploadFailure,
  type EndResponse,
  type RetryResponse,
  type StartResponse,
} from './recording-responses'
import {
  toCreateSessionRequest,
  toSessionRecord,
  type ExistingSessionRequest,
  type InitTransactionRequest,
  type PreRecordedAudioRequest,
} from './recording-requests'
import {
  fromScribeError,
  statusOfResult,
  statusOfSuccess,
  toErrorResponse,
  unexpectedFailure,
  type ScribeClientResponse,
} from './results'
import type { ScribeTracker } from './tracker'
import type { ScribeTransport } from './transport/transport'

/** Per-session state. Each session gets its own object, so a late response can't affect a later session. */
interface OwnSession {
  /** Empty when there is none. */
  txnID: string
  /** The session to record into; null once it has ended. */
  storedSession: SessionRecord | null
  /** The service has responded to the end request. */
  sessionEnded: boolean
  /** The files that the service listed in that response. */
  endedAudioFiles: string[]
  /** The end request, while it is in flight. */
  ending: Promise<EndResponse> | null
}

/**
 * The id is copied out of the record because it must outlive it: a successful end sets
 * storedSession to null, while txnID stays for later calls.
 */
const ownSession = (storedSession: SessionRecord | null): OwnSession => ({
  txnID: storedSession?.session_id ?? '',
  storedSession,
  sessionEnded: false,
  endedAudioFiles: [],
  ending: null,
})

/**
 * The recording calls: they drive the recording SDK and track the current session. No call throws.
 *
 * Starting while another recording runs ends that one in the background: its uploads finish and its session
 * is ended.
 */
export class ScribeRecordingFacade {
  private readonly client: ZozivoZOV
  private readonly transport: ScribeTransport
  private readonly hosts: ScribeHosts
  private readonly tracker: ScribeTracker
  /**
   * Swapped for a new object when the session changes. Methods that await keep a reference to the
   * one they began with and compare by identity, so don't reset its fields in place.
   */
  private own = ownSession(null)
  /** Replaced by every start, so that an earlier one can tell that it was superseded. */
  private latestStart = {}

  constructor(client: ZozivoZOV, transport: ScribeTransport, hosts: ScribeHosts, tracker: ScribeTracker) {
    this.client = client
    this.transport = transport
    this.hosts = hosts
    this.tracker = tracker
  }

  /** Empty when there is none. */
  get transactionId(): string {
    return this.own.txnID
  }

  /**
   * Null after a successful end, although transactionId still returns that session's id.
   */
  get currentSession(): SessionRecord | null {
    return this.own.storedSession
  }

  /**
   * Creates the session and makes it current without recording; startRecording() does that later.
   * A recording that is running for another session is already ended here, before the new session
   * exists.
   */
  async initTransaction(request: InitTransactionRequest): Promise<StartResponse> {
    try {
      // Taken before the request goes out, so that a start made while this one waits replaces the
      // token and begin() can see it.
      const start = this.prepareStart(request.txn_id)
      this.tracker.addBreadcrumb('recording', 'initTransaction', { txn_id: request.txn_id })
      const result = await this.client.createSession(toCreateSessionRequest(request), request.api_version)
      if (!result.success)
        return fromScribeError(result.error, 'txn_init_failed', 'Transaction initialization failed.')
      const txn_id = this.begin(start, result.data)
      const status_code = statusOfSuccess(result)
      this.tracker.captureEvent('Session started', { txn_id, status_code })
      return { ok: true, status_code, message: 'Transaction initialized successfully.', txn_id }
    } catch (error) {
      return unexpectedFailure(error, 'Failed to initialize transaction.', 'txn_init_failed')
    }
  }

  /**
   * Records into the session that is already current, so it has no need of begin(). It is refused
   * before any session is set and after a successful end, which clears storedSession.
   */
  async startRecording(deviceId?: string): Promise<StartResponse> {
    const { own } = this
    if (!own.storedSession) return mismatch('Transaction not initialized. Call initTransaction() first.')
    try {
      // The token isn't used here, but the call still supersedes a start in flight, whose late
      // response would otherwise replace this session.
      this.prepareStart(own.txnID)
      const options = { uploadType: 'chunked', ...(deviceId && { deviceId }) } as const
      const result = await this.client.startRecordingWithSession(own.storedSession, options)
      if (!result.success)
        return fromScribeError(result.error, 'start_recording_failed', 'Failed to start recording.')
      return { ok: true, status_code: 200, message: 'Recording started successfully.', txn_id: own.txnID }
    } catch (error) {
      return unexpectedFailure(error, 'Failed to start recording.')
    }
  }

  /** Creates the session and records into it. */
  async startRecordingV2(options: RecordingOptions): Promise<StartResponse> {
    try {
      const start = this.prepareStart(options.sessionId)
      this.tracker.addBreadcrumb('recording', 'startRecordingV2', { sessionId: options.sessionId })
      const result = await this.client.startRecording(options)
      if (!result.success)
        return fromScribeError(result.error, 'txn_init_failed', 'Failed to start recording.')
      const txn_id = this.begin(start, result.data)
      const status_code = statusOfSuccess(result)
      this.tracker.captureEvent('Session started (v2)', { txn_id, status_code })
      return { ok: true, status_code, message: 'Recording started successfully.', txn_id }
    } catch (error) {
      return unexpectedFailure(error, 'Failed to start recording.')
    }
  }

  async startRecordingForExistingSession(request: ExistingSessionRequest): Promise<StartResponse> {
    try {
      // Converted before prepareStart(), because an invalid created_at such as NaN makes
      // toISOString() throw. The request then fails without ending a recording that is running.
      const session = toSessionRecord(request)
      const start = this.prepareStart(session.session_id)
      const { microphoneID, version } = request
      const result = await this.client.startRecordingWithSession(session, {
        uploadType: 'chunked',
        ...(microphoneID && { deviceId: microphoneID }),
        ...(version && { version }),
      })
      const failed = 'Failed to start recording for existing session.'
      if (!result.success) return fromScribeError(result.error, 'start_recording_failed', failed)
      const txn_id = this.begin(start, session)
      return { ok: true, status_code: 200, message: 'Recording started for existing session.', txn_id }
    } catch (error) {
      return unexpectedFailure(error, 'Failed to start recording for existing session.')
    }
  }

  pauseRecording(): ScribeClientResponse<{ is_paused: boolean }> {
    try {
      this.client.pauseRecording()
      // The state is read back from the SDK and not assumed from the call having returned.
      return {
        ok: true,
        status_code: 200,
        message: 'Recording paused.',
        is_paused: this.client.isRecordingPaused(),
      }
    } catch (error) {
      return unexpectedFailure(error, 'Failed to pause recording.')
    }
  }

  /** Fails if the recording stays paused, since nothing would be recorded. */
  resumeRecording(): ScribeClientResponse<{ is_paused: boolean }> {
    try {
      this.client.resumeRecording()
      if (this.client.isRecordingPaused()) throw new Error('The recording is still paused.')
      return { ok: true, status_code: 200, message: 'Recording resumed.', is_paused: false }
    } catch (error) {
      return {
        ...unexpectedFailure(error, 'Failed to resume recording.'),
        is_paused: this.client.isRecordingPaused(),
      }
    }
  }

  /** Lifts the length limit of the running recording. */
  forceAllowMoreChunks(): void {
    this.client.forceAllowMoreChunks()
  }

  /** With an id, ends only that session's recording: the next patient's may be running by now. */
  async endRecording(sessionId?: string): Promise<EndResponse> {
    // Captured once: prepareStart() calls this without awaiting it, and this.own may belong to the
    // next session by the time the end completes.
    const { own } = this
    const nothingToEnd = mismatch('No active recording to end. Call startRecording() first.')
    // An id other than the current one is refused before the SDK is asked, since the SDK's
    // endRecording() takes no id and would stop whatever is running.
    if (sessionId && sessionId !== own.txnID) return nothingToEnd
    this.tracker.addBreadcrumb('recording', 'endRecording', { txn_id: own.txnID })
    // Calls that overlap share one end request through this promise. It is cleared once settled,
    // so later calls are answered from sessionEnded and endedAudioFiles instead.
    if (this.client.isRecording()) own.ending ??= this.end(own).finally(() => (own.ending = null))
    // Checked whether or not the SDK still reports a recording, so a caller who ends a session
    // that prepareStart() is already ending waits for that same result.
    if (own.ending) return own.ending
    // Reached when nothing is recording and no end is in flight. A session that was only
    // initialized stops here, even while the previous session's files are still uploading.
    if (!own.sessionEnded) return nothingToEnd
    return {
      ok: true,
      status_code: 200,
      message: 'Recording already ended.',
      total_audio_files: own.endedAudioFiles,
    }
  }

  /** Retries a session's missing uploads. Defaults to the recording that stopped last. */
  async retryUploadRecording(sessionId?: string): Promise<RetryResponse> {
    try {
      const result = await this.client.retryFailedUploads(sessionId)
      // Files can be left over in two ways: a successful retry may list some in stillFailed, or
      // the retry may fail with an UploadError that names them. Both must be looked at before
      // result.success, or a partly successful retry would be reported as complete.
      const failed = result.success
        ? result.data.stillFailed
        : result.error instanceof UploadError && result.error.failedFiles
      if (failed && failed.length)
        return uploadFailure(`${failed.length} audio file(s) failed to upload.`, failed)
      if (!result.success) return fromScribeError(result.error, 'audio_upload_failed', 'Retry upload failed.')
      const { retried, succeeded } = result.data
      return { ok: true, status_code: 200, message: `Retried ${retried} files. ${succeeded} succeeded.` }
    } catch (error) {
      return unexpectedFailure(error, 'Failed to retry upload.')
    }
  }

  /** Discards a session and its audio. Defaults to the current session. */
  async cancelSession(sessionId?: string, options?: Parameters<ZozivoZOV['cancelSession']>[1]) {
    // An empty string counts as no id and falls back to the current session.
    const id = sessionId || this.own.txnID
    if (!id) return noSessionId()
    const cancelled = this.client.cancelSession(id, options)
    // Done before the await: a start that completes while the cancel request is in flight sets its
    // own state, which a reset afterwards would wipe. Cancelling any other session leaves the
    // current one in place.
    if (id === this.own.txnID) this.own = ownSession(null)
    const result = await cancelled
    return { ...result, status_code: statusOfResult(result) }
  }

  async getSessionStatus(sessionId?: string, options?: Parameters<ZozivoZOV['getSessionStatus']>[1]) {
    const id = sessionId || this.own.txnID
    if (!id) return noSessionId()
    const result = await this.client.getSessionStatus(id, options)
    return { ...result, status_code: statusOfResult(result) }
  }

  /**
   * Independent of the current session: the upload target comes with the request, and no recording
   * state is read or changed.
   */
  async processPreRecordedAudio(request: PreRecordedAudioRequest): Promise<ScribeClientResponse> {
    const { upload, audioFile, audioFileName = 'audio_1.mp3', storage_provider } = request
    try {
      const options = storage_provider ? { storageProvider: storage_provider } : {}
      const result = await this.client.uploadAudioFile(audioFile, audioFileName, upload, options)
      if (!result.success) return fromScribeError(result.error, 'audio_upload_failed', 'Audio upload failed.')
      return { ok: true, status_code: statusOfSuccess(result), message: 'Audio file uploaded successfully.' }
    } catch (error) {
      return unexpectedFailure(error, 'Failed to upload audio file.')
    }
  }

  commitTransactionCall(): Promise<ScribeClientResponse> {
    return this.callTransaction('commit', 'Transaction committed successfully.')
  }

  stopTransactionCall(): Promise<ScribeClientResponse> {
    return this.callTransaction('stop', 'Transaction stopped.')
  }

  /**
   * Replacing the token first keeps a start in flight from being adopted later. The identity check
   * after the await does the reverse job: a session that became current during the reset is kept.
   */
  async reset(): Promise<void> {
    const { own } = this
    this.latestStart = {}
    await this.client.reset()
    if (this.own === own) this.own = ownSession(null)
  }

  /**
   * Tokens are empty objects compared by identity. If start A is followed by start B, latestStart
   * holds B's token, so A's late response leaves the current session and the tracker's id
   * untouched. A's caller still gets A's id.
   */
  private begin(start: object, session: SessionRecord): string {
    if (start === this.latestStart) {
      this.own = ownSession(session)
      this.tracker.setTransactionId(session.session_id)
    }
    return session.session_id
  }

  /**
   * Writes only to the state it is given, never to this.own, which may have moved on. Failures
   * come back as error results, so the background call in prepareStart() needs no handler for
   * them.
   */
  private async end(own: OwnSession): Promise<EndResponse> {
    const txn_id = own.txnID
    try {
      const result = await this.client.endRecording()
      if (!result.success) {
        this.tracker.captureEvent('Session end failed', { txn_id, error: result.error.message })
        return fromScribeError(result.error, 'end_recording_failed', 'Failed to end recording.')
      }
      const { totalFiles, failedUploads, sessionEnded } = result.data
      this.tracker.captureEvent('Session ended', {
        txn_id,
        total_files: totalFiles,
        failed_files: failedUploads.length,
        session_ended: sessionEnded,
      })
      const response = toEndResponse(result.data, result.httpStatus)
      // With failed uploads or an unfinalized session, the state is not marked as ended and
      // storedSession is kept.
      if (!response.ok) return response
      own.storedSession = null
      own.sessionEnded = true
      own.endedAudioFiles = response.total_audio_files ?? []
      return response
    } catch (error) {
      return unexpectedFailure(error, 'Failed to end recording.')
    }
  }

  /**
   * Call before a start; supersedes any start in flight. The previous patient's recording ends in the
   * background, and its failures go to the SDK's event handlers. If this same session is already recording,
   * it continues and the SDK refuses the second start.
   */
  private prepareStart(nextId?: string): object {
    // A start without an id never matches the running session, so that recording is ended like any
    // other session's.
    const isRecording = this.client.isRecording()
    if (!isRecording || this.client.getCurrentSession()?.session_id !== nextId) {
      // Order matters: the SDK leaves a stopping recording alone, but abandons any other without ending its
      // session.
      if (isRecording) void this.endRecording()
      // No await is needed above: endRecording() runs synchronously up to its call into the SDK,
      // so the stop has already been requested when the state is cleared.
      this.client.clearRecordingState()
    }
    this.latestStart = {}
    return this.latestStart
  }

  private async callTransaction(action: 'commit' | 'stop', success: string): Promise<ScribeClientResponse> {
    // The id outlives the end of the recording, so a session can be committed after
    // endRecording(). After reset() or after cancelling the current session it is gone, and the
    // call returns a mismatch.
    const { txnID } = this.own
    if (!txnID) return mismatch('Transaction not initialized.')
    // Encoding keeps the id a single path segment: "a/b" is sent as "a%2Fb".
    const url = `${this.hosts.voiceV2}/transaction/${action}/${encodeURIComponent(txnID)}`
    try {
      const body = { audio_files: [] }
      const { status, data } = await this.transport.request({ method: 'POST', url, body })
      // The service's own message wins; the given text is used when the response has none or an
      // empty one.
      return {
        ok: true,
        status_code: status,
        message: (data as { message?: string } | null)?.message || success,
      }
    } catch (error) {
      return toErrorResponse(error, `Failed to ${action} transaction,`)
    }
  }
}
