/*
 * Joins the recorder, the session protocol and the page's callbacks behind one object. Most calls
 * first settle the base URL, through discovery unless that is turned off, then hand the work to
 * the recording or session manager, and `wrapResult` turns the outcome into a result. The managers
 * share one transport and one callback registry, and a token renewed by the transport flows back
 * through `setAccessToken`. Both managers can hold a session, so the methods that default to "the
 * current one" depend on the order in which they ask.
 */
import { singleFlight } from '@common/single-flight.ts'
import { recorderFactories } from './audio'
import { CallbackRegistry, eventsOfSession, sendEvent } from './callbacks'
import type { AudioStore, RecorderFactories, WorkerConfig } from './contracts'
import { ValidationError } from './errors'
import { DiscoveryManager, type DiscoveryConfig } from './protocol/discovery-manager'
import { ProtocolHttpTransport } from './protocol/http-transport'
import { ProtocolIpcTransport, type IpcBridge } from './protocol/ipc-transport'
import type { PollOptions } from './protocol/poll'
import type {
  CreateSessionRequest,
  DiscoveryDocument,
  EndSessionRequest,
  EndSessionResponse,
  GetSessionStatusResponse,
  PatchSessionRequest,
  PatchSessionResponse,
  ProcessTemplateResponse,
  SessionRecord,
  UploadTarget,
} from './protocol/records'
import { SessionManager } from './protocol/session-manager'
import type { ProtocolTransport } from './protocol/transport'
import { isRefusal } from './protocol/with-retry'
import { RequestValidator } from './protocol/validator'
import { RecordingManager, type ExistingSessionOptions, type RecordingOptions } from './recording-manager'
import { toScribeError, wrapResult, type WithStatus, type ScribeResult } from './results'
import { requestToken } from './token-request'
import type { CallbackName, CallbackPayloads, RetryResult, StopResult, TransportMode } from './types'
import { uploadAudioFile, type UploadedFile } from './upload-audio-file'

interface ZozivoZOVConfig {
  /** Base URL of the session protocol. Its discovery document may redirect the session requests. */
  baseUrl: string
  accessToken?: string | undefined
  mode?: TransportMode | undefined
  /** Required with mode "ipc". */
  ipcTransport?: IpcBridge | undefined
  /** Whether chunks may be encoded in a shared worker. */
  useWorker?: boolean | 'auto' | undefined
  /** The URL returned by `loadWorkerScript`. */
  workerScriptUrl?: string | undefined
  debug?: boolean | undefined
  autoDiscovery?: boolean | undefined
  flavour?: string | undefined
  /** Stores recorded files until they are uploaded. Without it, a reload loses any that are still pending. */
  audioStore?: AudioStore | undefined
}

/**
 * Records consultations and implements the session protocol. Asynchronous calls return a result and never
 * throw.
 */
export class ZozivoZOV {
  readonly config: ZozivoZOVConfig
  readonly callbackRegistry = new CallbackRegistry()
  readonly validator = new RequestValidator()
  readonly transport: ProtocolTransport
  readonly discoveryManager: DiscoveryManager
  readonly sessionManager: SessionManager
  readonly recordingManager: RecordingManager
  /**
   * Set once discovery has succeeded or been skipped; only `reset` clears it.
   */
  isInitialized = false

  constructor(config: ZozivoZOVConfig, recorders: RecorderFactories = recorderFactories) {
    if (!config.baseUrl) throw new ValidationError('baseUrl is required')
    // A shallow copy: `setAccessToken` changes this object and leaves the caller's config alone.
    this.config = { ...config }
    // This must follow the config assignment, because `createTransport` reads `this.config`, and
    // precede the managers, which all receive the same transport.
    this.transport = this.createTransport()
    const { debug = false, flavour, audioStore = null } = config
    this.discoveryManager = new DiscoveryManager(this.transport, this.validator, debug)
    this.sessionManager = new SessionManager(this.transport, this.validator, debug)
    this.recordingManager = new RecordingManager({
      callbackRegistry: this.callbackRegistry,
      sessionManager: this.sessionManager,
      discoveryManager: this.discoveryManager,
      transport: this.transport,
      recorders,
      audioStore,
      config: { debug, flavour, workerConfig: this.resolveWorkerConfig() },
    })
  }

  /**
   * This field is created before the constructor body assigns `config`, which works because the
   * config is read only when `init` is called.
   */
  readonly init = singleFlight(() =>
    wrapResult(async () => {
      let httpStatus: number | undefined
      // With `autoDiscovery` false nothing is fetched and `httpStatus` stays undefined. If the
      // fetch throws, the flag below is not set, so a later call tries again.
      if (!this.isInitialized && this.config.autoDiscovery !== false)
        ({ httpStatus } = await this.discoveryManager.fetchDiscovery(this.config.baseUrl))
      this.isInitialized = true
      return { data: undefined, httpStatus }
    }),
  )

  startRecording(options: RecordingOptions): Promise<ScribeResult<SessionRecord>> {
    // `findBase` is passed as a function, not awaited here, so the recording manager decides when
    // to resolve the base URL. The token is read at call time, which picks up one set after
    // construction.
    return wrapResult(() => this.recordingManager.start(this.findBase, options, this.config.accessToken))
  }

  startRecordingWithSession(session: SessionRecord, options?: ExistingSessionOptions): Promise<ScribeResult> {
    const { accessToken } = this.config
    return wrapResult(() =>
      this.recordingManager.startWithExistingSession(this.findBase, session, options, accessToken),
    )
  }

  pauseRecording(): void {
    this.recordingManager.pause()
  }

  resumeRecording(): void {
    this.recordingManager.resume()
  }

  endRecording(): Promise<ScribeResult<StopResult>> {
    return wrapResult(() => this.recordingManager.stop())
  }

  /** Defaults to the last stopped recording. */
  retryFailedUploads(sessionId?: string): Promise<ScribeResult<RetryResult>> {
    // The base URL is awaited inside the wrapper, so a failed discovery becomes a failed result
    // and no retry is begun.
    return wrapResult(async () => this.recordingManager.retryFailedUploads(await this.findBase(), sessionId))
  }

  hasFailedUploads(sessionId?: string): boolean {
    return this.recordingManager.hasFailedUploads(sessionId)
  }

  isRecording(): boolean {
    return this.recordingManager.isRecording()
  }

  isRecordingPaused(): boolean {
    return this.recordingManager.isPaused()
  }

  forceAllowMoreChunks(): void {
    this.recordingManager.forceAllowMoreChunks()
  }

  uploadAudioFile(
    file: Blob,
    fileName: string,
    upload: UploadTarget,
    options: { storageProvider?: string | undefined } = {},
  ): Promise<ScribeResult<UploadedFile>> {
    // The current session's provider applies only if `upload` is that session's own `upload_url`.
    // Objects are compared by identity, so a copy with equal fields does not match, and the
    // provider is then derived from the shape of `upload`. An explicit option takes precedence.
    const session = this.sessionManager.getCurrentSession()
    const provider =
      options.storageProvider ?? (session?.upload_url === upload ? session.storage_provider : undefined)
    return wrapResult(() => uploadAudioFile(this.transport, file, fileName, upload, provider))
  }

  createSession(body: CreateSessionRequest, version?: string): Promise<ScribeResult<SessionRecord>> {
    return this.callSessions((base) => this.sessionManager.createSession(base, body, version))
  }

  /**
   * Ends a session at the caller's request, in a fixed order: the recording manager prepares its
   * files, the service is asked, and only after success are the local state finalised and `ended`
   * sent.
   */
  endSession(body: EndSessionRequest, sessionId?: string): Promise<ScribeResult<EndSessionResponse>> {
    return this.callSessions(async (base) => {
      const id = sessionId ?? this.getCurrentSession()?.session_id
      // The caller may only have counted the files since a reload.
      const count = id ? await this.recordingManager.prepareExternalEndSession(id) : null
      // A count from the recording manager replaces both of the caller's figures: with 12, sent
      // and uploaded both become 12. A null or 0 count leaves the body as given.
      const request = count ? { ...body, audio_files_sent: count, audio_files_uploaded: count } : body
      const result = await this.sessionManager.endSession(base, request, id).catch((error: unknown) => {
        // Only a refusal makes the recording manager check the files again. The error is rethrown
        // in every case, so the finalising and the `ended` event below are skipped and the caller
        // gets a failed result.
        if (id && isRefusal(error)) this.recordingManager.checkFilesAgain(id)
        throw error
      })
      // When neither the caller nor the managers knew an id, the one in the response is used.
      const endedId = id ?? result.data.session_id
      this.recordingManager.finalizeAfterExternalEndSession(endedId)
      sendEvent(eventsOfSession(this.callbackRegistry, endedId), 'onSessionEvent', 'ended', result.data)
      return result
    })
  }

  getSessionStatus(
    sessionId?: string,
    options: { templateId?: string; version?: string; poll?: PollOptions } = {},
  ): Promise<ScribeResult<GetSessionStatusResponse>> {
    const { templateId, version, poll } = options
    // With `poll` set, the result arrives when polling finishes; without it, a single status
    // request is made.
    return this.callSessions((base) =>
      poll
        ? this.sessionManager.pollForCompletion(base, sessionId, poll, templateId, version)
        : this.sessionManager.getSessionStatus(base, sessionId, templateId, version),
    )
  }

  getCurrentSession(): SessionRecord | null {
    // The recording manager's session comes first; the session manager's is the fallback when no
    // recording is active.
    return this.recordingManager.getActiveSession() ?? this.sessionManager.getCurrentSession()
  }

  updateSession(
    patch: PatchSessionRequest,
    sessionId?: string,
    options?: { keepAlive?: boolean },
  ): Promise<ScribeResult<PatchSessionResponse>> {
    return this.callSessions((base) => this.sessionManager.patchSession(base, patch, sessionId, options))
  }

  processTemplate(templateId: string, sessionId?: string): Promise<ScribeResult<ProcessTemplateResponse>> {
    return this.callSessions((base) => this.sessionManager.processTemplate(base, templateId, sessionId))
  }

  /** Local audio is dropped whatever the service responds. Another session's recording continues. */
  cancelSession(
    sessionId?: string,
    options?: { keepAlive?: boolean },
  ): Promise<ScribeResult<PatchSessionResponse>> {
    // During a start, default to the starting session, not the previous patient's, which may still be
    // uploading.
    const id = sessionId ?? this.recordingManager.startingSessionId ?? this.getCurrentSession()?.session_id
    // The method is not async, so the discard, the clearing and the event below all happen before
    // it returns, without waiting for the network.
    this.recordingManager.discardSession(id)
    // Another session may be current when an older one is cancelled by id; that one must stay.
    if (this.sessionManager.getCurrentSession()?.session_id === id) this.sessionManager.clearCurrentSession()
    // Without an id there is no session to tag the event with, so it goes through the plain
    // registry with `sessionId: null`.
    const events = id ? eventsOfSession(this.callbackRegistry, id) : this.callbackRegistry
    sendEvent(events, 'onSessionEvent', 'discarded', { sessionId: id || null, reason: 'cancelled' })
    // The id is passed explicitly because the current session may just have been cleared, and the
    // session manager could no longer supply it. A failed request is reported in the result but
    // does not bring the local audio back.
    return this.updateSession({ user_status: 'cancelled', processing_status: 'cancelled' }, id, options)
  }

  getDiscoveryConfig(): ScribeResult<DiscoveryConfig> {
    // This call is synchronous, so it builds the result itself instead of using `wrapResult`,
    // which returns a promise.
    try {
      return { success: true, data: this.discoveryManager.getResolvedConfig() }
    } catch (error) {
      return { success: false, error: toScribeError(error) }
    }
  }

  getDiscoveryDocument(): DiscoveryDocument | null {
    return this.discoveryManager.getDiscoveryDocument()
  }

  refreshDiscovery(): Promise<ScribeResult<DiscoveryConfig>> {
    return wrapResult(() => this.discoveryManager.fetchDiscovery(this.config.baseUrl, true))
  }

  registerCallback<Name extends CallbackName>(
    name: Name,
    handler: (payload: CallbackPayloads[Name]) => void,
  ): void {
    this.callbackRegistry.register(name, handler)
  }

  removeCallback<Name extends CallbackName>(
    name: Name,
    handler: (payload: CallbackPayloads[Name]) => void,
  ): void {
    this.callbackRegistry.remove(name, handler)
  }

  setAccessToken(token: string): void {
    // The config keeps the token for recordings started later; the recording manager is told
    // separately, for the work it already has.
    this.config.accessToken = token
    this.recordingManager.updateAuthToken(token)
  }

  /**
   * Prepares for the next recording. One that is still running is stopped; its audio is still uploaded or
   * kept.
   */
  clearRecordingState(): void {
    // Unlike `reset`, this keeps the callbacks, the discovery result and the transport, so the
    // next recording can start without setting them up again.
    this.recordingManager.forceStop()
    this.sessionManager.clearCurrentSession()
  }

  async reset(): Promise<void> {
    // The recording manager is awaited first, while the callbacks and the transport still exist
    // for whatever it has to finish. Handlers must be registered again afterwards.
    await this.recordingManager.reset()
    this.sessionManager.clearCurrentSession()
    this.discoveryManager.clearCache()
    this.callbackRegistry.removeAll()
    this.transport.destroy()
    // Makes the next call run `init` again, which the cleared discovery cache requires.
    this.isInitialized = false
  }

  /**
   * Until discovery has succeeded, calls wait for it, and try it again if the page was loaded without a connection. Later
   * ones are sent at once, even during unload.
   */
  private callSessions<T>(call: (base: string) => Promise<WithStatus<T>>): Promise<ScribeResult<T>> {
    return wrapResult(async () => {
      // The result of `init` is deliberately left unchecked: if discovery fails, the request still
      // goes out, to the configured `baseUrl` when no document is held. `findBase` is stricter and
      // throws.
      if (!this.isInitialized) await this.init()
      return call(this.getEffectiveBaseUrl())
    })
  }

  /**
   * An arrow function, because it is handed to the recording manager as a bare function and must
   * keep its `this`. The error thrown here becomes a failed result in the `wrapResult` of the
   * public method.
   */
  private readonly findBase = async (): Promise<string> => {
    const ready = await this.init()
    if (!ready.success) throw ready.error
    return this.getEffectiveBaseUrl()
  }

  private getEffectiveBaseUrl(): string {
    // Evaluated for each call, so a refreshed discovery document takes effect on the next request.
    return this.discoveryManager.getDiscoveryDocument()?.endpoints.base_url ?? this.config.baseUrl
  }

  private createTransport(): ProtocolTransport {
    const { accessToken, flavour, debug, mode, ipcTransport } = this.config
    // Going through `setAccessToken` updates the config and the recording manager as well as
    // answering the transport. The transport receives null if no handler is registered or none
    // replies before the timeout.
    const onUnauthorized = () => requestToken(this.callbackRegistry, (token) => this.setAccessToken(token))
    const options = { accessToken, flavour, debug, onUnauthorized }
    if (mode !== 'ipc') return new ProtocolHttpTransport(options)
    // Thrown from within the constructor, so an "ipc" setup without a bridge fails at once rather
    // than on the first request.
    if (!ipcTransport) throw new ValidationError('ipcTransport (IpcBridge) is required when mode is "ipc"')
    return new ProtocolIpcTransport({ ...options, bridge: ipcTransport })
  }

  private resolveWorkerConfig(): WorkerConfig {
    const { mode, useWorker, workerScriptUrl } = this.config
    // Only an explicit `false` rules the worker out; `undefined` and 'auto' both allow it. Mode
    // "ipc" forces the main thread even with `useWorker: true`.
    if (mode === 'ipc' || useWorker === false) return { forceMainThread: true }
    return { forceMainThread: false, workerScriptUrl }
  }
}
