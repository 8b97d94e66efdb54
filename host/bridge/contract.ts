/**
 * Every message between a page and the host. The bridge script, the host's handlers and the page's adapters take their
 * types from here: a new channel is a line in one of the four tables, a member of its bridge object and one handler.
 */

// ---- payloads

export interface TokenSnapshot {
  /**
   * Null stands for no token. If the synchronous read fails while the bridge loads, the page gets
   * a snapshot with both fields null, so null does not prove that the doctor is logged out.
   */
  authToken: string | null
  refreshToken: string | null
}

/**
 * Both login and refresh resolve to this. The two tokens are required, while the other fields are
 * null, not absent, when there is no value.
 */
export interface OidcTokens {
  accessToken: string
  refreshToken: string
  tokenType: string | null
  expiresIn: number | null
  scope: string | null
  idToken: string | null
}

/**
 * A failed refresh can be returned as a value, so callers must look at `refreshed` and not rely on
 * a rejection. The inherited tokens may be null.
 */
export interface ConnectRefreshResult extends TokenSnapshot {
  refreshed: boolean
  /**
   * Lets a caller tell an unreachable network from a refused refresh, which call for different
   * reactions.
   */
  isNetworkError: boolean
}

/**
 * Shared by the microphone and system audio queries. "not_asked" and "unknown" are separate from a
 * refusal, so testing for "denied" alone does not establish that access is granted.
 */
export type PermissionState = 'granted' | 'denied' | 'not_asked' | 'unknown'

/**
 * Check `granted` first: the error fields exist only on the refusal, and the compiler enforces
 * this.
 */
export type SystemAudioStart = { granted: true } | { granted: false; error: string; errorType: string }

/**
 * If the page's handler fails, the bridge answers with "not-started" and an empty session id, so
 * the host still gets a reply.
 */
export interface ScribeStatus {
  /**
   * A plain string, so the compiler does not catch a misspelt status.
   */
  processingStatus: string
  sessionId: string
}

/**
 * Each word is the push channel's name without its prefix: "scribe:stop" is confirmed as "stop".
 * Renaming one side requires renaming the other.
 */
export type CommandWord = 'start' | 'pause' | 'resume' | 'stop'

/** The page confirms that it has run a command. */
export type CommandAck = (word: CommandWord) => void

/**
 * A later setup replaces an earlier one that no handler has seen yet, so each payload has to be
 * complete in itself.
 */
export interface SetupPayload {
  accessToken: string | null
  refreshToken?: string
}

/**
 * `AppointmentStartRequest` has `oid` and `name` where this has `patientOid` and `patientName`, so
 * one cannot be passed as the other without mapping the fields.
 */
export interface TrayAppointment {
  appointmentId: string
  patientOid: string
  patientName: string
  /**
   * May be a number or text, so arithmetic on it needs a conversion first.
   */
  age: string | number | null
  gender: string | null
  mobile: string | null
  time: string
  status: string
  fullDate: string
  section: 'Ongoing' | 'Booked'
}

export interface AppointmentStartRequest {
  appointmentId: string
  oid: string
  name: string
  age: string | number | null
  gender: string | null
  mobile: string | null
}

/**
 * Plain data in place of a `Request`, which cannot be cloned across IPC. The body is text, so
 * binary content does not fit in it.
 */
export interface NetworkRequest {
  /** Absolute. */
  url: string
  /** Upper-case. */
  method: string
  /**
   * Holds one value per name, so repeated headers have to be joined before they are put here.
   */
  headers: Record<string, string>
  /** Sent only when it is not null and the method is neither GET nor HEAD. */
  body: string | null
  /** Whether a 401 response refreshes the tokens once and retries the request. */
  retry: boolean
  /** The base URL of the API host that refreshes the tokens; empty when `retry` is false. */
  nalvoHost: string
}

/**
 * Plain data for the same reason as the request. A status such as 404 fits here as an ordinary
 * value, so callers need to check `ok` as they would after `fetch`.
 */
export interface NetworkResponse {
  status: number
  statusText: string
  ok: boolean
  headers: Record<string, string>
  body: string
}

export interface DotnetRuntimeStatus {
  isAvailable: boolean
  installUrl: string
  requiredMajorVersion: number
  checkedAtIso: string
  detectedRuntimeVersion: string | null
  message: string | null
}

/**
 * A push of "disconnected" also discards a QR code that the bridge was keeping for a late
 * subscriber.
 */
export type WhatsAppStatus = 'connecting' | 'connected' | 'disconnected'

/**
 * The file travels as raw bytes, which IPC can clone directly, so no text encoding is needed.
 */
export interface WhatsAppDocument {
  phoneNumber: string
  pdfBuffer: Uint8Array
  fileName: string
  caption?: string
}

export interface ShownNotification {
  title: string
  body: string
  silent?: boolean
  icon?: string
  /**
   * Has to survive cloning between processes: plain values work, functions do not. A click
   * delivers data of this same type to the page.
   */
  data?: NotificationData
  /** Shows it only if another program uses the microphone during this recording, as for a call. */
  onlyInCall?: boolean | undefined
}

export type NotificationData = Record<string, unknown>

export type NotificationPromptAction = 'allow' | 'deny' | 'neverAsk'

/**
 * Carries the file's whole content, not a path, so a large file is held in memory on both sides.
 */
export interface PickedFile {
  name: string
  type: string
  size: number
  data: Uint8Array
}

/**
 * The channel requires these options, but `fileApi.openFile` lets the page omit them, so the
 * bridge has to fill in a value.
 */
interface OpenFileOptions {
  type: 'audio' | 'document'
  multiple?: boolean
}

/**
 * Updates take any subset of the fields and return the full set, so a page can replace its copy
 * with the result.
 */
export interface NotificationPrefs {
  joinVideoConferencingAndStartTranscribing: boolean
  meetingIsBeingRecorded: boolean
  meetingIsSummarized: boolean
}

export interface ShortcutPrefs {
  enabled: boolean
  /** The accelerator as the user sees it, such as "Alt + S". */
  shortcut: string
}

/**
 * The snake_case names are part of the message format, unlike the camelCase used by the other
 * preferences.
 */
export interface WhatsAppAutoSendPrefs {
  send_via_linked_device: boolean
  /** A whole number from 1 to 5. */
  auto_send_rate_limit: number
  allow_partner_emr_auto_send: boolean
}

export interface SystemAudioPrefs {
  enabled: boolean
}

export type NoiseSuppression = 'none' | 'medium' | 'high'

export type LoginPanelState = { type: 'waiting' } | { type: 'error'; message: string }

// ---- sessions that the native helper records on macOS

export interface NativeSessionRequest {
  /** "sc-" and 28 lower-case hexadecimal digits. */
  localSessionId: string
  workspaceId: string
  userOid: string
  /**
   * Untyped here, so a mistake in its fields is not caught when the page is compiled.
   */
  createPayload: Record<string, unknown>
  clientId?: string
  deviceLabel?: string
}

/**
 * Merges the data into the success case: with `{ chunkCount; durationMs }` a success is `{ ok:
 * true, chunkCount, durationMs }`. With the default `unknown`, the intersection leaves just `{ ok:
 * true }`.
 */
export type HostResult<Data = unknown> = ({ ok: true } & Data) | HostFailure

/**
 * Returned rather than thrown, because a thrown error reaches the page as its message alone and
 * `code` would be lost.
 */
export interface HostFailure {
  ok: false
  code: string
  message: string
}

/**
 * Describes one session completely, so the newest status can replace the previous one. The bridge
 * keeps the latest per `localSessionId` for late subscribers.
 */
export interface SessionSyncStatus {
  localSessionId: string
  /**
   * Null while no backend id is known; `localSessionId` is the one to use as a key.
   */
  backendSessionId: string | null
  state:
    | 'synced'
    | 'failed'
    | 'auth_required'
    | 'offline'
    | 'creating'
    | 'waiting'
    | 'uploading'
    | 'ending'
    | 'idle'
  sessionSync: string | null
  chunksTotal: number
  /**
   * Compare with `chunksTotal` for progress: 3 of 4 means one chunk is still to be sent.
   * `LocalSession` calls the same kind of count `chunksSynced`.
   */
  chunksUploaded: number
  online: boolean
  ended: boolean
  lastError: { code: string; message: string } | null
}

/**
 * Covers the idle case too, where there may be no session: the id and `sync` can both be null.
 */
export interface NativeSessionState {
  localSessionId: string | null
  state: 'recording' | 'paused' | 'idle'
  chunkCount: number
  durationMs: number
  sync: SessionSyncStatus | null
}

/**
 * Describes a stored session and its chunks without the audio itself, which is fetched separately
 * by session id.
 */
export interface LocalSession {
  localSessionId: string
  sessionStatus: string
  startTime: number | null
  endTime: number | null
  workspaceId: string
  userOid: string
  syncStatus: string
  /**
   * Has the fixed set of values that live status pushes use, or null. `syncStatus` above is a free
   * string, so the two must not be compared with each other.
   */
  syncState: SessionSyncStatus['state'] | null
  backendSessionId: string | null
  lastError: { code: string; message: string } | null
  chunksTotal: number
  chunksSynced: number
  chunks: {
    chunkId: string
    serial: number
    chunkName: string
    syncStatus: string
    chunkTime: number | null
    syncTime: number | null
  }[]
}

/**
 * The request names only a page number, so `pageSize` tells the caller how many sessions a full
 * page holds.
 */
export interface LocalSessionsPage {
  page: number
  pageSize: number
  total: number
  sessions: LocalSession[]
}

/**
 * No push channel carries this state, so a page that wants to follow the progress has to ask
 * again.
 */
export interface LocalSyncState {
  running: boolean
  pending: number
  lastStartedAt: number | null
  lastFinishedAt: number | null
}

/**
 * Test `ok`, then `cancelled`. A cancelled export has no message because nothing went wrong, so it
 * should not be shown as an error.
 */
export type AudioExport =
  | { ok: true; path: string }
  | { ok: false; cancelled: true }
  | { ok: false; cancelled: false; message: string }

/** A session event from the native helper, forwarded unchanged. */
export type NativeSessionEvent = Record<string, unknown> & { localSessionId: string }

// ---- the four tables of channels

/** Request and response. If the handler throws, the page's call rejects with the error's message. */
export interface InvokeChannels {
  'auth:getRefreshToken': () => string | null
  'auth:getAuthToken': () => string | null
  'auth:getTokens': () => TokenSnapshot
  'auth:startOidcLogin': () => OidcTokens & { clientId: string }
  'auth:refreshOidcToken': () => OidcTokens
  'auth:persistTokens': (accessToken: string, refreshToken: string) => void
  'auth:refreshConnectToken': (host: string) => ConnectRefreshResult
  'auth:logout': () => void

  'recording:start': () => SystemAudioStart
  'recording:stop': () => void
  'recording:get-mic-permission': () => PermissionState
  'recording:open-mic-settings': () => void
  'recording:get-system-audio-permission': () => PermissionState
  'recording:open-system-audio-settings': () => void

  'native-session:start': (
    request: NativeSessionRequest,
  ) => HostResult<{ systemAudio: boolean; voiceProcessing: boolean; startTime: number }>
  'native-session:pause': (localSessionId: string) => HostResult
  'native-session:resume': (localSessionId: string) => HostResult
  'native-session:stop': (localSessionId: string) => HostResult<{ chunkCount: number; durationMs: number }>
  'native-session:get-state': (localSessionId: string | null) => NativeSessionState
  'native-session:retry': (localSessionId: string) => void
  'native-session:cancel-sync': (localSessionId: string) => void
  'local-sessions:list': (page: number) => LocalSessionsPage
  'local-sessions:sync-all': () => { started: boolean; state: LocalSyncState }
  'local-sessions:sync-state': () => LocalSyncState
  'local-sessions:sync-session': (localSessionId: string) => { started: true }
  'local-sessions:get-audio': (localSessionId: string) => Uint8Array
  'local-sessions:export-audio': (localSessionId: string) => AudioExport

  'nalvoscribe-web:start': () => string
  'nalvoscribe-web:stop': () => void
  'nalvoscribe-web:url': () => string
  'network:request': (request: NetworkRequest) => NetworkResponse
  'print:htmlToPdf': (html: string) => Uint8Array
  'log:write': (message: string) => void
  'system:getDotnetRuntimeStatus': (options?: { refresh?: boolean }) => DotnetRuntimeStatus
  'system:openExternal': (url: string) => void

  'whatsapp:connect': () => void
  'whatsapp:disconnect': () => void
  'whatsapp:status': () => { status: WhatsAppStatus; phoneNumber?: string }
  'whatsapp:send-document': (document: WhatsAppDocument) => { success: boolean; error?: string }
  'notification:show': (notification: ShownNotification) => void
  'clipboard:write': (content: { text: string; html?: string }) => void
  'dialog:open-file': (options: OpenFileOptions) => PickedFile[] | null

  'storage:saveAudio': (folder: string, name: string, data: Uint8Array) => void
  'storage:fetchAudio': (folder: string, name: string) => Uint8Array | null
  'storage:listFiles': (folder: string) => string[]
  'storage:deleteAll': () => void

  'desktop:notification-prefs:get': () => NotificationPrefs
  'desktop:notification-prefs:update': (partial: Partial<NotificationPrefs>) => NotificationPrefs
  'desktop:shortcut-prefs:get': () => ShortcutPrefs
  'desktop:shortcut-prefs:update': (partial: Partial<ShortcutPrefs>) => ShortcutPrefs
  'desktop:whatsapp-auto-send-prefs:get': () => WhatsAppAutoSendPrefs
  'desktop:whatsapp-auto-send-prefs:update': (
    partial: Partial<WhatsAppAutoSendPrefs>,
  ) => WhatsAppAutoSendPrefs
  'desktop:system-audio-prefs:get': () => SystemAudioPrefs
  'desktop:system-audio-prefs:update': (partial: Partial<SystemAudioPrefs>) => SystemAudioPrefs
  'desktop:noise-suppression:get': () => NoiseSuppression
  'desktop:noise-suppression:update': (level: NoiseSuppression) => NoiseSuppression
  'desktop:relaunch-and-install': () => void
  'desktop:auto-launch:get': () => boolean
  'desktop:auto-launch:update': (enabled: boolean) => void

  'connectivity:isOnline': () => boolean
}

/** From the page to the host, without a response. */
export interface OneWayChannels {
  'auth:onAuthSuccess': (refreshToken: string, accessToken: string) => void
  'scribe:statusUpdate': (processingStatus: string, sessionId: string) => void
  'scribe:get-status-reply': (requestId: string, status: ScribeStatus) => void
  'scribe:command-consumed': CommandAck
  'scribe:processingCompleted': (transactionId: string, status: string) => void
  'scribe:session-discarded': () => void
  'scribe:error': (errorCode: string, errorMessage: string) => void
  'scribe:renderer-ready': () => void
  'scribe:appointments-update': (appointments: TrayAppointment[]) => void
  'connectivity:renderer-online': () => void
  'network:abort': (requestId: string) => void
  'updater:log': (message: string, data?: unknown) => void
  'login-pip:cancel': () => void
  /** Null removes the value. */
  'page-storage:write': (key: string, value: string | null) => void
  /** Only exposed to the notification prompt's page. */
  'notification-prompt:action': (action: NotificationPromptAction) => void
}

/** Read once, synchronously, while the bridge script loads. */
export interface SyncChannels {
  'auth:getTokensSync': () => TokenSnapshot
  'app:getVersionSync': () => string
  'page-storage:read': () => Record<string, string>
}

/** The host sends to one page, or to all windows. */
export interface PushChannels {
  /** `hadFocus` is whether the window was in front when the doctor asked for the recording. */
  'scribe:start': (hadFocus: boolean) => void
  'scribe:pause': () => void
  'scribe:resume': () => void
  'scribe:stop': () => void
  'scribe:setup': (payload: SetupPayload) => void
  'scribe:get-status': (requestId: string) => void
  'scribe:view-transaction': (id: string) => void
  'scribe:start-with-appointment': (appointment: AppointmentStartRequest) => void
  'app:deep-link': (link: { url: string }) => void
  'app:open-user-defaults': () => void
  'app:logout': () => void
  'whatsapp:qr-update': (qrCode: string) => void
  'whatsapp:status-change': (status: WhatsAppStatus) => void
  'notification:clicked': (data: NotificationData) => void
  'native-session:audio-level': (event: NativeSessionEvent) => void
  'native-session:chunk': (event: NativeSessionEvent) => void
  'native-session:ended': (event: NativeSessionEvent) => void
  'native-session:error': (event: NativeSessionEvent) => void
  'native-session:sync-status': (status: SessionSyncStatus) => void
  'desktop:whatsapp-prefs-updated': (prefs: WhatsAppAutoSendPrefs) => void
  'desktop:system-audio-prefs-updated': (prefs: SystemAudioPrefs) => void
  'desktop:update-available': (update: { version: string }) => void
  'desktop:update-progress': (progress: { percent: number }) => void
  'desktop:update-ready': () => void
  'desktop:update-installing': () => void
  'login-pip:enter': () => void
  'login-pip:exit': (route: string) => void
  'login-pip:state': (state: LoginPanelState) => void
}

/**
 * These names come from the tables' keys, so using a channel that is not listed, or is listed in
 * another table, fails to compile.
 */
export type InvokeChannel = keyof InvokeChannels
export type OneWayChannel = keyof OneWayChannels
export type SyncChannel = keyof SyncChannels
export type PushChannel = keyof PushChannels

// ---- the objects exposed on a page's `window`

type Invoke<C extends InvokeChannel> = (
  ...args: Parameters<InvokeChannels[C]>
) => Promise<ReturnType<InvokeChannels[C]>>
/**
 * Returns no promise, so the page cannot learn whether the message was handled. The host silently
 * drops it if the page is not one of the application's own.
 */
type Send<C extends OneWayChannel> = OneWayChannels[C]
/** Subscribes, and returns a function that unsubscribes. */
type Subscribe<C extends PushChannel> = (handler: PushChannels[C]) => () => void

/**
 * Each key becomes a global on the page's `window`, because the bridge script exposes the entries
 * one by one under their own names. Values are copied when they are exposed, so plain data here is
 * a snapshot and only function calls return anything newer.
 */
export interface BridgeObjects {
  authApi: {
    /**
     * Read once at load and not updated by a later login or refresh; `getTokens` gives the current
     * pair.
     */
    initialTokens: TokenSnapshot
    /**
     * Despite its name, this sends tokens to the host and registers no handler. It takes the
     * refresh token first, whereas `persistTokens` takes the access token first; both are strings,
     * so swapping them still compiles.
     */
    onAuthSuccess: Send<'auth:onAuthSuccess'>
    getRefreshToken: Invoke<'auth:getRefreshToken'>
    getAuthToken: Invoke<'auth:getAuthToken'>
    /**
     * Fetches both tokens in one reply. Two separate calls could fall on either side of a refresh
     * and return tokens that do not belong together.
     */
    getTokens: Invoke<'auth:getTokens'>
    startOidcLogin: Invoke<'auth:startOidcLogin'>
    refreshOidcToken: Invoke<'auth:refreshOidcToken'>
    persistTokens: Invoke<'auth:persistTokens'>
    refreshConnectToken: Invoke<'auth:refreshConnectToken'>
    logout: Invoke<'auth:logout'>
  }
  recordingApi: {
    /**
     * Resolves even when access is refused, so the caller must check `granted` before it counts on
     * system audio.
     */
    startSystemAudio: Invoke<'recording:start'>
    stopSystemAudio: Invoke<'recording:stop'>
    getMicrophonePermission: Invoke<'recording:get-mic-permission'>
    openMicrophoneSettings: Invoke<'recording:open-mic-settings'>
    getSystemAudioPermission: Invoke<'recording:get-system-audio-permission'>
    openSystemAudioSettings: Invoke<'recording:open-system-audio-settings'>
    /** On macOS only. */
    nativeSessions?: {
      /**
       * A resolved promise does not mean that recording has begun; `ok` tells that. A rejection is
       * still possible if the handler throws.
       */
      start: Invoke<'native-session:start'>
      pause: Invoke<'native-session:pause'>
      resume: Invoke<'native-session:resume'>
      stop: Invoke<'native-session:stop'>
      /**
       * The id is optional here, but the channel expects a string or null, so the bridge has to
       * turn an omitted id into null.
       */
      getState: (localSessionId?: string) => Promise<NativeSessionState>
      retry: Invoke<'native-session:retry'>
      cancelSync: Invoke<'native-session:cancel-sync'>
      /**
       * Only the session id is typed in these events, so handlers must check the other fields, and
       * compare the id if they follow one session.
       */
      onAudioLevel: Subscribe<'native-session:audio-level'>
      onChunk: Subscribe<'native-session:chunk'>
      onSessionEnded: Subscribe<'native-session:ended'>
      onError: Subscribe<'native-session:error'>
      /**
       * A new subscriber first gets the latest status of each known session, so its handler may
       * run several times during registration.
       */
      onSyncStatus: Subscribe<'native-session:sync-status'>
    }
    /** On macOS only. */
    localSessions?: {
      /**
       * The channel requires a page number, so the bridge supplies one when the page gives none.
       */
      list: (page?: number) => Promise<LocalSessionsPage>
      /**
       * Returns the state along with `started`, so a caller whose request started nothing still
       * learns what is going on.
       */
      syncAll: Invoke<'local-sessions:sync-all'>
      getSyncState: Invoke<'local-sessions:sync-state'>
      /**
       * Resolves when the sync has started, not when it has finished. As `started` can only be
       * true, a failure to start has to arrive as a rejection.
       */
      syncSession: Invoke<'local-sessions:sync-session'>
      getAudio: Invoke<'local-sessions:get-audio'>
      exportAudio: Invoke<'local-sessions:export-audio'>
    }
  }
  scribeApi: {
    /**
     * Starts that arrive before any handler are queued, and all go to the first one registered.
     * Each is confirmed to the host only after the handler has run without throwing, so a handler
     * should throw if it could not act.
     */
    onStartRequest: Subscribe<'scribe:start'>
    onPauseRequest: Subscribe<'scribe:pause'>
    onResumeRequest: Subscribe<'scribe:resume'>
    /**
     * With several handlers, one stop is confirmed once for each that succeeds, so the host may
     * see more confirmations than commands.
     */
    onStopRequest: Subscribe<'scribe:stop'>
    onSetupScribeApp: Subscribe<'scribe:setup'>
    updateStatus: Send<'scribe:statusUpdate'>
    /**
     * Unlike the other subscriptions, the handler's result matters: the bridge awaits it and sends
     * it back under the host's request id.
     */
    onGetStatusRequest: (handler: () => ScribeStatus | Promise<ScribeStatus>) => () => void
    onViewTransaction: Subscribe<'scribe:view-transaction'>
    notifyProcessingCompleted: Send<'scribe:processingCompleted'>
    notifySessionDiscarded: Send<'scribe:session-discarded'>
    notifyError: Send<'scribe:error'>
    notifyRendererReady: Send<'scribe:renderer-ready'>
    sendAppointments: Send<'scribe:appointments-update'>
    /**
     * There is no command word for this request, so it cannot be confirmed by name as the four
     * plain commands are.
     */
    onStartWithAppointmentRequest: Subscribe<'scribe:start-with-appointment'>
  }
  nalvoscribeWebApi: {
    start: Invoke<'nalvoscribe-web:start'>
    stop: Invoke<'nalvoscribe-web:stop'>
    getUrl: Invoke<'nalvoscribe-web:url'>
  }
  networkApi: {
    request: Invoke<'network:request'>
    /** The page has given up one of its own `fetch` requests. */
    abort: Send<'network:abort'>
  }
  /**
   * The channel pushes an object with a `url` field; the bridge unwraps it and hands the handler
   * the bare string.
   */
  deepLinkApi: { onDeepLink: (handler: (url: string) => void) => () => void }
  printApi: { htmlToPdf: Invoke<'print:htmlToPdf'> }
  logApi: { log: Invoke<'log:write'> }
  systemApi: {
    /**
     * An empty string if the host gave no version. The bridge script also passes this value on for
     * the version header.
     */
    appVersion: string
    getDotnetRuntimeStatus: Invoke<'system:getDotnetRuntimeStatus'>
    openExternal: Invoke<'system:openExternal'>
    onOpenUserDefaults: Subscribe<'app:open-user-defaults'>
    onLogout: Subscribe<'app:logout'>
  }
  whatsappApi: {
    connect: Invoke<'whatsapp:connect'>
    disconnect: Invoke<'whatsapp:disconnect'>
    getStatus: Invoke<'whatsapp:status'>
    /**
     * A failed delivery can resolve with `success` false, so awaiting the call is not enough to
     * know that the document was sent.
     */
    sendDocument: Invoke<'whatsapp:send-document'>
    /**
     * A late subscriber gets the last code, unless a disconnect has been pushed since.
     */
    onQrCode: Subscribe<'whatsapp:qr-update'>
    onStatusChange: Subscribe<'whatsapp:status-change'>
  }
  /** In place of the browser's session storage. */
  pageStorageApi: { initial: Record<string, string>; write: Send<'page-storage:write'> }
  notificationApi: {
    show: Invoke<'notification:show'>
    onClick: Subscribe<'notification:clicked'>
  }
  clipboardApi: { write: Invoke<'clipboard:write'> }
  /**
   * Null is a separate result from a list, so check for it before reading the files.
   */
  fileApi: { openFile: (options?: OpenFileOptions) => Promise<PickedFile[] | null> }
  blobApi: {
    put: Invoke<'storage:saveAudio'>
    /**
     * Resolves to null, not to an empty array, when there is no audio to return.
     */
    get: Invoke<'storage:fetchAudio'>
    list: Invoke<'storage:listFiles'>
    /** Clears the whole store; both arguments are ignored. */
    delete: (folder?: string, name?: string) => Promise<void>
  }
  desktopSettingsApi: {
    getNotificationPreferences: Invoke<'desktop:notification-prefs:get'>
    updateNotificationPreferences: Invoke<'desktop:notification-prefs:update'>
    getShortcutPreferences: Invoke<'desktop:shortcut-prefs:get'>
    updateShortcutPreferences: Invoke<'desktop:shortcut-prefs:update'>
    getWhatsAppAutoSendPrefs: Invoke<'desktop:whatsapp-auto-send-prefs:get'>
    updateWhatsAppAutoSendPrefs: Invoke<'desktop:whatsapp-auto-send-prefs:update'>
    onWhatsAppPrefsUpdated: Subscribe<'desktop:whatsapp-prefs-updated'>
    getSystemAudioPrefs: Invoke<'desktop:system-audio-prefs:get'>
    updateSystemAudioPrefs: Invoke<'desktop:system-audio-prefs:update'>
    onSystemAudioPrefsUpdated: Subscribe<'desktop:system-audio-prefs-updated'>
    /** On macOS only. */
    getNoiseSuppression?: Invoke<'desktop:noise-suppression:get'>
    /** On macOS only. */
    updateNoiseSuppression?: Invoke<'desktop:noise-suppression:update'>
    /**
     * Replayed to late subscribers. A newly announced version also cancels a kept ready state,
     * which belonged to the earlier one.
     */
    onUpdateAvailable: Subscribe<'desktop:update-available'>
    onUpdateProgress: Subscribe<'desktop:update-progress'>
    onUpdateReady: Subscribe<'desktop:update-ready'>
    /**
     * Not replayed once the update is ready, so a page that loads late does not show an
     * installation that is already over.
     */
    onUpdateInstalling: Subscribe<'desktop:update-installing'>
    relaunchAndInstall: Invoke<'desktop:relaunch-and-install'>
    logDebug: Send<'updater:log'>
    getAutoLaunchPref: Invoke<'desktop:auto-launch:get'>
    /**
     * Resolves to nothing, unlike the other preference updates, so the stored value has to be read
     * back with `getAutoLaunchPref`.
     */
    setAutoLaunchPref: Invoke<'desktop:auto-launch:update'>
  }
  loginPipApi: {
    onEnter: Subscribe<'login-pip:enter'>
    onExit: Subscribe<'login-pip:exit'>
    /**
     * The message exists only in the error state, so handlers have to check `type` before they
     * read it.
     */
    onState: Subscribe<'login-pip:state'>
    cancelLogin: Send<'login-pip:cancel'>
  }
}
