/**
 * The interfaces between the host's modules. modules.ts creates and wires the modules; each depends only on these
 * types, so that tests can pass fakes.
 */
import type { BrowserWindow, WebContents } from 'electron'
import type { Listeners } from '../common/listeners.ts'
import type { CommandWord, NotificationData, ScribeStatus, TokenSnapshot } from './bridge/contract.ts'

/** Crash and event reporting. No method throws. */
export interface Reporting {
  reportError(error: unknown, context: ReportContext): void
  reportEvent(name: string, data?: Record<string, unknown>): void
  recordBreadcrumb(
    category: string,
    message: string,
    data?: Record<string, unknown>,
    level?: 'info' | 'warning' | 'error',
  ): void
  setReportSessionId(id: string): void
  clearReportSessionId(): void
  setReportUser(id: string): void
  clearReportUser(): void
}

export interface ReportContext {
  domain: 'crash' | 'infra' | 'auth' | 'sync' | 'localstore' | 'recording' | 'ui'
  component?: string
  tags?: Record<string, string>
  extra?: Record<string, unknown>
}

/** One of the append-only text logs in the user-data folder; a failed write is ignored. */
export type WriteLog = (message: string, data?: unknown) => void

/** A JSON file of small settings. Values are read on demand and written immediately. */
export interface SettingsStore {
  get(key: string): unknown
  set(key: string, value: unknown): void
  delete(key: string): void
}

/** The doctor's token pair, stored encrypted. */
export interface TokenStore {
  getAuthToken(): string | null
  getRefreshToken(): string | null
  getTokens(): TokenSnapshot
  /** True when both tokens are stored. */
  isSignedIn(): boolean
  persistTokens(accessToken: string, refreshToken: string): void
  clearTokens(): void
}

/** Refreshes the token pair at an API host's account service; calls for one host run sequentially. */
export type ConnectAuthRefresh = (
  host: string,
  clientId: string,
) => Promise<{ ok: boolean; isNetworkError: boolean }>

/** The one main window. */
export interface MainWindow {
  /** The window, or null when there is none or it was destroyed. */
  get(): BrowserWindow | null
  /** The main window's page, or null. */
  page(): WebContents | null
  createMainWindow(): Promise<void>
  /** Brings the window to the front, if there is one. */
  focusMainWindow(): void
  /** The same, but opens a new window if the doctor has closed it, while another one keeps the program running. */
  openMainWindow(): void
  /** Closes the window without running its page's unload handlers. */
  destroy(): void
}

/** Asks the page to start, pause, resume or stop a recording. */
export type SendScribeCommand = (word: CommandWord, sourceEvent: string) => void

/** The page's last reported phase. It outlives the main window. */
export interface ScribeState {
  readonly hostScribeStatus: ScribeStatus
  /** Also true while the recording is paused. */
  readonly recordingRunning: boolean
  /** A repeated press of "start" must not end the recording that it has begun. */
  readonly hasJustStarted: boolean
  readonly paused: boolean
  readonly changed: Listeners<[cause: ScribeChange]>
}

/** Why the status changed: a status report, finished notes, a failed session, or a discarded one. */
export type ScribeChange = 'status' | 'completed' | 'error' | 'discarded'

/** Navigates to the session that a notification or the helper's overlay refers to. */
export interface ResultNavigation {
  notificationClicked(data: NotificationData): void
  /** Opens a new main window, and navigates to the result once its page is ready. */
  openWindowFor(data: NotificationData): void
}

export interface WebServer {
  /** Starts the server unless it is running, and returns its root URL. */
  startWebServer(): Promise<string>
  stopWebServer(): Promise<void>
  getWebServerUrl(): string | null
  /** Serves the HTML once at a random path, and returns its URL; null if the server is not running. */
  serveOnce(html: string): string | null
}

/** The message connection to the native helper. */
export interface HelperLink {
  isConnected(): boolean
  /** Throws if the helper is not connected. */
  sendEvent(name: string, payload: unknown): void
  request(name: string, payload: unknown, options?: { timeoutMs?: number }): Promise<unknown>
}

export interface Updates {
  /** True from the moment an update begins to replace the program. */
  isInstallingUpdate(): boolean
  runUpdateCheck(reason: string): void
  /** Sends the current update state to a freshly loaded page. */
  resendUpdateState(page: WebContents): void
  setupAutoUpdates(): void
  stopUpdateChecks(): void
}

export interface Notifications {
  /** Shows an OS notification, unless a window of the application has the focus and `force` is not set. */
  showNotification(
    notification: { title: string; body: string; silent?: boolean; icon?: string; data?: NotificationData },
    options?: { force?: boolean },
  ): void
  /** Prompts for the notification permission on systems that require one. */
  maybeShowNotificationPrompt(): void
}
