import type { BrowserWindow } from 'electron'
import type { Reporting, TokenStore, WebServer, WriteLog } from '../contracts.ts'

interface PageLoaderOptions {
  reporting: Reporting
  writeOverlayLog: WriteLog
  tokens: TokenStore
  webServer: WebServer
  loginPage: string
}

export interface PageLoader {
  /**
   * Loads the web application for a signed-in doctor, else the login page. Returns true if it loaded the application.
   */
  loadFirstPage(): Promise<boolean>
  scheduleLoadRetry(trigger: string): void
  /** Resets the retry count after a finished load, and cancels a pending retry if the right page is showing. */
  loaded(isApplication: boolean): void
}

const retryDelaysMs = [1000, 3000, 8000]

/** Decides what the main window shows, and retries failed loads. */
export function createPageLoader(window: BrowserWindow, options: PageLoaderOptions): PageLoader {
  const { reporting, writeOverlayLog, tokens, webServer, loginPage } = options
  let attempt = 0
  let retry: NodeJS.Timeout | undefined

  async function loadFirstPage(): Promise<boolean> {
    const isAuthenticated = tokens.isSignedIn()
    const startedAt = Date.now()
    const completed = (loadTarget: string, url: string) =>
      reporting.reportEvent('window_load_completed', { loadTarget, url, duration_ms: Date.now() - startedAt })
    reporting.reportEvent('window_load_started', {
      isAuthenticated,
      loadTarget: isAuthenticated ? 'nalvoscribe-web' : 'renderer',
    })
    if (isAuthenticated) {
      try {
        const url = await webServer.startWebServer()
        if (await loadUnlessRedirected(url)) completed('nalvoscribe-web', url)
        return true
      } catch (error) {
        if (window.isDestroyed()) return false
        reporting.reportError(error, { domain: 'crash', component: 'webserver' })
      }
    } else console.log('[main] no auth/refresh token — showing login screen')
    try {
      await window.loadFile(loginPage)
      completed('renderer', loginPage)
    } catch (error) {
      // A retry may have aborted this load to show the application instead.
      if (!wasAborted(error) && !window.isDestroyed()) throw error
    }
    return false
  }

  /** False if the page navigated away during the load, which counts as loaded. */
  async function loadUnlessRedirected(url: string): Promise<boolean> {
    try {
      await window.loadURL(url)
      return true
    } catch (error) {
      if (!wasAborted(error)) throw error
      console.log(
        '[nalvoscribe-web] loadURL aborted by renderer navigation (likely a redirect), treating as loaded',
      )
      return false
    }
  }

  function scheduleLoadRetry(trigger: string): void {
    if (window.isDestroyed()) return
    const delayMs = retryDelaysMs[attempt]
    if (delayMs === undefined) {
      reporting.reportError(new Error('Main window load retries exhausted'), {
        domain: 'crash',
        component: 'webserver',
        extra: { trigger },
      })
      return
    }
    attempt++
    writeOverlayLog('scheduling main window load retry', { trigger, attempt, delayMs })
    clearTimeout(retry)
    retry = setTimeout(() => void loadAgain(trigger), delayMs)
  }

  async function loadAgain(trigger: string): Promise<void> {
    if (window.isDestroyed()) return
    try {
      if (tokens.isSignedIn()) await window.loadURL(await webServer.startWebServer())
      else window.webContents.reload()
      reporting.reportEvent('window_load_recovered', { trigger, attempt })
    } catch (error) {
      if (wasAborted(error)) return
      reporting.reportError(error, {
        domain: 'infra',
        component: 'webserver',
        extra: { stage: 'load_retry', trigger },
      })
    }
  }

  function loaded(isApplication: boolean): void {
    attempt = 0
    // For a signed-in doctor the login page is only a fallback, so the retry stays scheduled.
    if (isApplication || !tokens.isSignedIn()) clearTimeout(retry)
  }

  return { loadFirstPage, scheduleLoadRetry, loaded }
}

/** Whether a load was aborted by another navigation. Electron sometimes gives only the error's number. */
export function wasAborted(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  const { code, errno, message } = error as NodeJS.ErrnoException
  return errno === -3 || code === 'ERR_ABORTED' || message.includes('ERR_ABORTED')
}
