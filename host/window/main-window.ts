import { app, BrowserWindow, screen, type BrowserWindowConstructorOptions } from 'electron'
import { Listeners } from '../../common/listeners.ts'
import type { MainWindow, Reporting, ScribeState, TokenStore, WebServer, WriteLog } from '../contracts.ts'
import { push } from '../bridge/channels.ts'
import type { HostEnvironment } from '../environment.ts'
import { launchedAtLoginArgument } from '../preferences/auto-launch.ts'
import { bringForward } from './bring-forward.ts'
import { reloadAfterCrashes } from './crash-reload.ts'
import { askBeforeLeaving } from './leave-or-stay.ts'
import { createPageLoader, wasAborted, type PageLoader } from './load.ts'
import { keepOnOwnPages, type IsOwnPage } from './own-pages.ts'
import type { PageReadiness } from './page-readiness.ts'

interface MainWindowOptions {
  environment: HostEnvironment
  reporting: Reporting
  writeOverlayLog: WriteLog
  tokens: TokenStore
  webServer: WebServer
  scribe: ScribeState
  readiness: PageReadiness
  isOwnPage: IsOwnPage
  /** The web preferences that give a window's pages the bridge. */
  bridge: NonNullable<BrowserWindowConstructorOptions['webPreferences']>
  /** Path of the login page. */
  loginPage: string
  /** True while the app is quitting, or is about to be replaced by an update. */
  isEnding: () => boolean
  /** True if a quit waits for the page to save its edits. */
  waitForSaves: () => boolean
  /** The doctor closes the only window, which ends the program. */
  closesLast: () => void
}

interface MainWindowKeeper extends MainWindow {
  readonly created: Listeners<[window: BrowserWindow]>
  readonly loadFinished: Listeners<[window: BrowserWindow]>
  /** Loading has stopped: either a new page is showing, or the navigation was cancelled and the old one remains. */
  readonly loadStopped: Listeners<[window: BrowserWindow]>
  /** The web application was loaded into a new window. */
  readonly applicationLoaded: Listeners
  /** The page is gone: it crashed, it was replaced by another page, or the window closed. */
  readonly pageLost: Listeners<[reason: string]>
  /** After a sign-out. Closes all other windows, which still show the doctor's pages. */
  showLoginPage(): Promise<void>
}

const title = 'NalvoScribe'

/**
 * The initial size, which is also the minimum. Windows holds maximised windows to their minimum too, so on a small or
 * scaled screen it must not exceed the screen: the page's footer would be below the edge.
 */
export function windowSize() {
  const areas = screen.getAllDisplays().map(({ workArea }) => workArea)
  const width = Math.min(1024, ...areas.map((area) => area.width))
  const height = Math.min(660, ...areas.map((area) => area.height))
  return { width, height, minWidth: width, minHeight: height }
}

export function createMainWindowKeeper(options: MainWindowOptions): MainWindowKeeper {
  const { environment, writeOverlayLog, scribe, readiness, bridge, isEnding, waitForSaves } = options
  const { platform, packaged } = environment
  const events = {
    created: new Listeners<[BrowserWindow]>(),
    loadFinished: new Listeners<[BrowserWindow]>(),
    loadStopped: new Listeners<[BrowserWindow]>(),
    applicationLoaded: new Listeners(),
    pageLost: new Listeners<[string]>(),
  }
  let current: BrowserWindow | null = null
  let wasCreated = false
  /** The windows that pages have opened, such as the print settings. */
  const opened = new Set<BrowserWindow>()

  const get = () => (current && !current.isDestroyed() ? current : null)

  async function createMainWindow(): Promise<void> {
    const atLogin = launchedAtLogin(environment)
    const window = new BrowserWindow({
      ...windowSize(),
      title,
      show: false,
      backgroundColor: '#fcfcfc',
      webPreferences: bridge,
    })
    current = window
    wasCreated = true
    readiness.reset()
    showWhenReady(window, atLogin)
    if (!atLogin) {
      // `maximize` shows the window unfocused, and "ready-to-show" doesn't fire for a visible window.
      window.maximize()
      window.focus()
    }
    window.on('page-title-updated', (event) => {
      event.preventDefault()
      window.setTitle(title)
    })
    const loader = createPageLoader(window, options)
    guardNavigation(window)
    followPage(window, loader)
    handleClose(window)
    events.created.emit(window)
    if (await loader.loadFirstPage()) events.applicationLoaded.emit()
    if (window.isDestroyed()) return
    if (!packaged) window.webContents.openDevTools()
    pushSetupToWindow(window, options.tokens)
  }

  /** Restricts navigation and guards unloading, also in the windows that the page opens. */
  function guardNavigation(window: BrowserWindow): void {
    keepOnOwnPages(window, options.isOwnPage, () => {
      const [open] = opened
      if (open) bringForward(open)
      return open ? null : { ...windowSize(), title, autoHideMenuBar: true, webPreferences: bridge }
    })
    askBeforeLeaving(window, {
      records: () => window === current && scribe.recordingRunning,
      isEnding,
      waitForSaves,
    })
    window.webContents.on('did-create-window', (child) => {
      opened.add(child)
      child.once('closed', () => opened.delete(child))
      guardNavigation(child)
    })
  }

  async function showLoginPage(): Promise<void> {
    for (const window of opened) window.destroy()
    const window = get()
    if (!window) return createMainWindow()
    await window.loadFile(options.loginPage, { hash: '/main/' }).catch((error: unknown) => {
      // The doctor chose to stay on a page with unsaved changes, or the login page is being loaded twice.
      if (!wasAborted(error)) throw error
    })
  }

  function followPage(window: BrowserWindow, loader: PageLoader): void {
    const page = window.webContents
    let failed = false
    /** The page was ready when a navigation started, and is still there. */
    let wasReady = false
    const lost = (reason: string) => {
      wasReady = false
      readiness.reset()
      events.pageLost.emit(reason)
    }
    page.on('did-fail-load', (_event, errorCode, errorDescription, validatedURL, isMainFrame) => {
      const aborted = errorCode === -3
      if (!isMainFrame || aborted) return
      console.error('[window] did-fail-load', errorCode, errorDescription, validatedURL)
      writeOverlayLog('main window did-fail-load', { errorCode, errorDescription, validatedURL })
      options.reporting.reportEvent('window_load_failed', { errorCode, errorDescription, url: validatedURL })
      failed = true
      lost('failed to load')
      loader.scheduleLoadRetry('did-fail-load')
    })
    reloadAfterCrashes(window, options)
    page.on('render-process-gone', () => lost('crashed'))
    page.on('did-navigate', () => lost('navigated'))
    page.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
      if (!isMainFrame || isSameDocument) return
      failed = false
      wasReady ||= readiness.rendererReady
      readiness.reset()
      writeOverlayLog('main window main-frame navigation started; renderer readiness reset')
    })
    page.on('did-finish-load', () => {
      // The browser's own error page finishes loading too.
      if (failed) return
      const url = page.getURL()
      const served = options.webServer.getWebServerUrl()
      const isApplication = !!served && url.startsWith(served)
      loader.loaded(isApplication)
      writeOverlayLog('main window did-finish-load', { url })
      if (isApplication) readiness.armRendererReadyWatchdog(url)
      events.loadFinished.emit(window)
    })
    page.on('did-stop-loading', () => {
      // A navigation that was refused or became a download leaves the page in place, and it won't signal again.
      if (wasReady) readiness.signalled()
      wasReady = false
      if (!failed) events.loadStopped.emit(window)
    })
    page.on('ipc-message', (_event, channel, ...args: unknown[]) => {
      // Sent every second during a recording
      if (channel === 'page-storage:write') return
      writeOverlayLog('renderer->main ipc-message', { channel, argsCount: args.length })
    })
  }

  function handleClose(window: BrowserWindow): void {
    window.on('close', (event) => {
      if (isEnding()) return
      if (platform === 'win32') {
        if (!opened.size && !scribe.recordingRunning) options.closesLast()
        return
      }
      event.preventDefault()
      if (!window.isFullScreen()) {
        window.hide()
        return
      }
      window.once('leave-full-screen', () => window.hide())
      window.setFullScreen(false)
    })
    // Windows ends programs at a shutdown without "before-quit". It waits for one that holds it, until that has quit.
    window.on('query-session-end', (event) => {
      event.preventDefault()
      app.quit()
    })
    window.on('closed', () => {
      if (current === window) current = null
      readiness.reset()
      events.pageLost.emit('closed')
    })
  }

  function focusMainWindow(): void {
    const window = get()
    if (!window) return
    bringForward(window)
    if (platform === 'darwin') app.focus({ steal: true })
  }

  return {
    ...events,
    get,
    page: () => get()?.webContents ?? null,
    createMainWindow,
    showLoginPage,
    focusMainWindow,
    openMainWindow() {
      if (get()) focusMainWindow()
      else if (wasCreated && !isEnding()) app.emit('activate')
    },
    destroy: () => get()?.destroy(),
  }
}

function launchedAtLogin({ platform, argv }: HostEnvironment): boolean {
  if (platform === 'win32') return argv.includes(launchedAtLoginArgument)
  return platform === 'darwin' && app.getLoginItemSettings().wasOpenedAtLogin
}

function showWhenReady(window: BrowserWindow, atLogin: boolean): void {
  window.once('ready-to-show', () => {
    if (atLogin) {
      window.show()
      window.minimize()
      return
    }
    bringForward(window)
  })
}

/** Sends the access token to the page. */
function pushSetupToWindow(window: BrowserWindow, tokens: TokenStore): void {
  push(window.webContents, 'scribe:setup', { accessToken: tokens.getAuthToken() })
}
