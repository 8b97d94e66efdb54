import { eventsOfSession, sendError, sendEvent, type CallbackRegistry } from './callbacks'
import type { AudioStore, RecorderFactories, WorkerConfig } from './contracts'
import { ScribeError } from './errors'
import { KnownSessions } from './known-sessions'
import type { DiscoveryManager } from './protocol/discovery-manager'
import type { CreateSessionRequest, PatientDetails, SessionRecord } from './protocol/records'
import type { SessionManager } from './protocol/session-manager'
import type { ProtocolTransport } from './protocol/transport'
import { Recording, StartFailure } from './recording'
import type { WithStatus } from './results'
import type { SessionFiles } from './session-files'
import type { RetryResult, StopResult, UploadType } from './types'

export interface RecordingOptions {
  templates: string[]
  uploadType?: UploadType | undefined
  communicationProtocol?: string | undefined
  model?: string | undefined
  languageHint?: string[] | undefined
  transcriptLanguage?: string | undefined
  additionalData?: Record<string, unknown> | undefined
  sessionMode?: string | undefined
  patientDetails?: PatientDetails | undefined
  sessionId?: string | undefined
  /** The microphone. */
  deviceId?: string | undefined
  /** The protocol version. */
  version?: string | undefined
}
export type ExistingSessionOptions = Pick<RecordingOptions, 'uploadType' | 'deviceId' | 'version'>

interface RecordingManagerParts {
  callbackRegistry: CallbackRegistry
  sessionManager: SessionManager
  discoveryManager: DiscoveryManager
  transport: ProtocolTransport
  recorders: RecorderFactories
  audioStore: AudioStore | null
  config: { debug: boolean; flavour: string | undefined; workerConfig: WorkerConfig }
}

/** A start in flight, until it succeeds, fails or is superseded. */
interface Start {
  sessionId: string | undefined
  /** Null until the session exists. */
  session: SessionRecord | null
}

/** From this version on, the status response includes a fresh upload target. */
const statusVersion = 'v2'

/**
 * Runs one recording at a time, while earlier ones may still be stopping and uploading. A session's missing
 * files are tracked here until they are uploaded, or the session is ended or discarded.
 */
export class RecordingManager {
  private readonly parts: RecordingManagerParts
  private readonly sessions: KnownSessions
  /** Oldest first. Each stays until its session is ended or discarded. */
  private recordings: Recording[] = []
  /** The recording that pause, resume and stop act on. */
  private current: Recording | null = null
  /** The default for calls without a session id: the latest, until its session ends or another start replaces it. */
  private active: Recording | null = null
  private starting: Start | null = null

  constructor(parts: RecordingManagerParts) {
    this.parts = parts
    this.sessions = new KnownSessions({ ...parts, log: this.log })
  }

  isRecording(): boolean {
    return this.current?.isRunning ?? false
  }

  isPaused(): boolean {
    return this.current?.isPaused ?? false
  }

  getActiveSession(): SessionRecord | null {
    return this.starting?.session ?? this.active?.session ?? null
  }

  /** The session id of the start in flight; empty while its new session has no id yet. */
  get startingSessionId(): string | undefined {
    return this.starting ? (this.starting.sessionId ?? '') : undefined
  }

  hasFailedUploads(sessionId = this.lastStopped?.sessionId): boolean {
    const files = sessionId === undefined ? null : this.sessions.get(sessionId)
    return (files?.failedNames.length ?? 0) > 0
  }

  /**
   * `findBase` resolves the sessions' base URL. It runs as part of the start, which can be superseded
   * meanwhile.
   */
  start(
    findBase: () => Promise<string>,
    options: RecordingOptions,
    accessToken?: string,
  ): Promise<WithStatus<SessionRecord>> {
    return this.claimStart({ sessionId: options.sessionId, session: null }, async (start) => {
      const baseUrl = await findBase()
      this.checkStillWanted(start)
      const created = await this.createSession(start, baseUrl, options)
      this.checkStillWanted(start)
      const session = created.data
      const { session_id: sessionId, upload_url: upload } = session
      Object.assign(start, { sessionId, session })
      sendEvent(eventsOfSession(this.parts.callbackRegistry, sessionId), 'onSessionEvent', 'created', session)
      const isNew = this.parts.sessionManager.takeUnused(sessionId)
      const files = this.sessions.find({ sessionId, baseUrl, version: options.version, upload, isNew })
      await this.record(start, { baseUrl, session, files, options, accessToken })
      this.log('Recording started:', sessionId)
      return created
    })
  }

  startWithExistingSession(
    findBase: () => Promise<string>,
    session: SessionRecord,
    options: ExistingSessionOptions = {},
    accessToken?: string,
  ): Promise<WithStatus<undefined>> {
    const { session_id: sessionId, upload_url: upload } = session
    return this.claimStart({ sessionId, session }, async (start) => {
      const baseUrl = await findBase()
      // New files are numbered after those of an earlier recording of this session.
      await this.stopped(sessionId)
      this.checkStillWanted(start)
      this.checkOpen(sessionId)
      const isNew = this.parts.sessionManager.takeUnused(sessionId)
      const files = this.sessions.find({ sessionId, baseUrl, version: options.version, upload, isNew })
      await files.recover()
      this.checkStillWanted(start)
      this.checkOpen(sessionId)
      await this.record(start, { baseUrl, session, files, options, accessToken })
      this.log('Recording started with existing session:', sessionId)
      return { data: undefined }
    })
  }

  pause(): void {
    this.current?.pause()
  }

  resume(): void {
    this.current?.resume()
  }

  forceAllowMoreChunks(): void {
    this.current?.forceAllowMoreChunks()
  }

  async stop(): Promise<WithStatus<StopResult>> {
    const recording = this.current
    if (!recording) return { data: { failedUploads: [], totalFiles: 0, sessionEnded: false } }
    try {
      const result = await recording.stop()
      if (result.data.sessionEnded) this.finalizeAfterExternalEndSession(recording.sessionId)
      return result
    } finally {
      if (this.current === recording) this.current = null
    }
  }

  /** Defaults to the last stopped recording. `baseUrl` is needed for sessions from before a reload. */
  async retryFailedUploads(baseUrl: string, sessionId?: string): Promise<WithStatus<RetryResult>> {
    const id = sessionId ?? (this.lastStopped ?? this.current)?.sessionId
    const nothing = { data: { retried: 0, succeeded: 0, stillFailed: [] } }
    if (id === undefined) return nothing
    if (this.isRecorded(id)) throw new ScribeError('Cannot retry uploads while recording is active.')
    await this.stopped(id)
    if (this.sessions.howClosed(id) === 'discarded') return nothing
    const files = this.sessions.find({ sessionId: id, baseUrl, version: statusVersion, upload: null })
    await files.recover()
    return { data: await files.retry() }
  }

  /**
   * Stops for the next recording without waiting and without ending the session. The audio so far is still
   * uploaded, and failed files are kept for a retry.
   */
  forceStop(): void {
    this.starting = null
    this.current?.leave()
    this.current = this.active = null
  }

  /** Drops a session and its audio. Recordings of other sessions continue. */
  discardSession(sessionId: string | undefined): void {
    if (this.starting && (!sessionId || this.starting.sessionId === sessionId)) this.starting = null
    if (!sessionId) return
    for (const recording of this.recordingsOf(sessionId)) recording.discard()
    this.sessions.discard(sessionId)
    this.drop(sessionId)
  }

  /** Waits for the session's uploads in flight. Returns its file count if all files are uploaded. */
  async prepareExternalEndSession(sessionId: string): Promise<number | null> {
    if (this.isRecorded(sessionId))
      throw new ScribeError('The session is still being recorded. End the recording first.')
    this.sessions.close(sessionId)
    const files = this.sessions.get(sessionId)
    await this.stopped(sessionId)
    return files?.failedNames.length === 0 ? files.count || null : null
  }

  /** Call after the service has refused to end the session: the next retry sends what it lacks. */
  checkFilesAgain(sessionId: string): void {
    this.sessions.get(sessionId)?.checkAgain()
  }

  /** Call after the session was ended by a separate end-session call. */
  finalizeAfterExternalEndSession(sessionId: string): void {
    this.sessions.end(sessionId)
    this.drop(sessionId)
  }

  /** Waits for recordings that are still uploading, then clears all state. */
  async reset(): Promise<void> {
    this.starting = null
    await Promise.allSettled([this.stop(), ...this.recordings.map((recording) => recording.stop())])
    this.recordings = []
    this.active = null
    this.sessions.clear()
  }

  updateAuthToken(token: string): void {
    this.parts.transport.setAuthToken(token)
    for (const recording of this.recordings) recording.updateAuthToken(token)
  }

  private get lastStopped(): Recording | undefined {
    return this.recordings.findLast((recording) => recording.isStopping)
  }

  /** True from the moment its start begins until its stop is requested. */
  private isRecorded(sessionId: string): boolean {
    if (this.starting?.sessionId === sessionId) return true
    return this.current?.sessionId === sessionId && !this.current.isStopping
  }

  private checkOpen(sessionId: string): void {
    const closed = this.sessions.howClosed(sessionId)
    if (closed) throw new ScribeError(`The session was ${closed} and takes no more audio. Start a new one.`)
  }

  private recordingsOf(sessionId: string): Recording[] {
    return this.recordings.filter((recording) => recording.sessionId === sessionId)
  }

  private async stopped(sessionId: string): Promise<void> {
    await Promise.allSettled(this.recordingsOf(sessionId).map((recording) => recording.stop()))
  }

  /** A recording that is still running is kept, so that its microphone can be stopped. */
  private drop(sessionId: string): void {
    const isDone = (recording: Recording) => recording.sessionId === sessionId && !recording.isRunning
    this.recordings = this.recordings.filter((recording) => !isDone(recording))
    if (this.current && isDone(this.current)) this.current = null
    if (this.active && isDone(this.active)) this.active = null
  }

  private async claimStart<T>(start: Start, work: (start: Start) => Promise<T>): Promise<T> {
    if (this.starting || (this.current && !this.current.isStopping))
      throw new ScribeError('Recording is already in progress. Stop the current recording first.')
    this.starting = start
    try {
      return await work(start)
    } catch (error) {
      if (!(error instanceof StartFailure)) throw error
      if (this.starting === start) this.dispatchStartError(error)
      throw error.cause
    } finally {
      if (this.starting === start) this.starting = null
    }
  }

  private dispatchStartError({ type, code, message }: StartFailure): void {
    sendError(this.parts.callbackRegistry, type, code, message)
  }

  private checkStillWanted(start: Start): void {
    if (this.starting !== start)
      throw new ScribeError('Recording start was superseded by a concurrent operation.')
  }

  private async createSession(start: Start, baseUrl: string, options: RecordingOptions) {
    try {
      return await this.parts.sessionManager.createSession(baseUrl, toRequest(options), options.version)
    } catch (error) {
      throw new StartFailure('transport_error', 'session_creation_failed', error)
    }
  }

  private async record(
    start: Start,
    target: {
      baseUrl: string
      session: SessionRecord
      files: SessionFiles
      options: ExistingSessionOptions
      accessToken: string | undefined
    },
  ): Promise<void> {
    const { baseUrl, session, files, options, accessToken } = target
    const { callbackRegistry, sessionManager, discoveryManager, transport, recorders, config } = this.parts
    const recording = new Recording({
      events: eventsOfSession(callbackRegistry, session.session_id),
      transport,
      workerConfig: config.workerConfig,
      recorders,
      session,
      files,
      uploadType: options.uploadType ?? 'chunked',
      accessToken,
      flavour: config.flavour,
      endSession: (request) => {
        this.sessions.close(session.session_id)
        return sessionManager.endSession(baseUrl, request, session.session_id)
      },
      log: this.log,
    })
    const { max_chunk_duration_seconds: longestChunk } =
      discoveryManager.getDiscoveryDocument()?.capabilities ?? {}
    await recording.start(options.deviceId, longestChunk)
    if (this.starting !== start) recording.release()
    this.checkStillWanted(start)
    this.recordings.push(recording)
    this.current = this.active = recording
    recording.announceStart()
  }

  private readonly log = (...line: unknown[]): void => {
    if (this.parts.config.debug) console.log(`[ZozivoZOV] ${String(line[0])}`, ...line.slice(1))
  }
}

function toRequest(options: RecordingOptions): CreateSessionRequest {
  return {
    templates: options.templates,
    upload_type: options.uploadType ?? 'chunked',
    communication_protocol: options.communicationProtocol ?? 'http',
    model: options.model,
    language_hint: options.languageHint,
    transcript_language: options.transcriptLanguage,
    additional_data: options.additionalData,
    session_mode: options.sessionMode,
    patient_details: options.patientDetails,
    session_id: options.sessionId,
  }
}
