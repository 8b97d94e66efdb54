import { BrowserWindow, session, shell, type WebContents } from 'electron'
import type { BlobStore } from '../blob-store.ts'
import { push, pushToAllWindows, type HostChannels } from '../bridge/channels.ts'
import type {
  ConnectAuthRefresh,
  MainWindow,
  Notifications,
  Reporting,
  WebServer,
  WriteLog,
} from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'
import { deleteCrashDumps } from '../process/crash-dumps.ts'
import { wasAborted } from '../window/load.ts'
import { createConnectAuthRefresh } from './connect-auth.ts'
import { doctorIdOf } from './jwt.ts'
import { createLoginPanel } from './login-panel.ts'
import { createOidcClient } from './oidc-client.ts'
import { createOidcLogin } from './oidc-login.ts'
import { createOidcRefresh } from './oidc-refresh.ts'
import { createSignInInPanel } from './sign-in-in-panel.ts'
import { SignOutState } from './sign-out-state.ts'
import type { SignInStore } from './token-store.ts'

interface AuthOptions {
  environment: HostEnvironment
  reporting: Reporting
  writeLoginLog: WriteLog
  tokens: SignInStore
  blobs: Pick<BlobStore, 'assignTo' | 'deleteAll' | 'deleteSent'>
  webServer: Pick<WebServer, 'startWebServer'>
  notifications: Pick<Notifications, 'maybeShowNotificationPrompt'>
  mainWindow: Pick<MainWindow, 'page'> & { showLoginPage(): Promise<void> }
  isRecording: () => boolean
  pageStorage: { clear(): void }
  /** Called after every sign-in and sign-out. */
  signInChanged: () => void
  callbackPort?: number
}

export interface Auth {
  connectAuthRefresh: ConnectAuthRefresh
  registerChannels(channels: HostChannels): void
}

/** The doctor's session: sign-in, fresh tokens for the pages, sign-out. */
export function createAuth(options: AuthOptions): Auth {
  const {
    environment,
    reporting,
    writeLoginLog,
    tokens,
    blobs,
    signInChanged,
    mainWindow,
    callbackPort = environment.settings.signInCallbackPort ?? 50515,
  } = options
  const signOut = new SignOutState()
  const redirectUri = `http://localhost:${callbackPort}/auth-success`
  const client = createOidcClient({
    issuer: environment.settings.issuer,
    redirectUri,
    version: environment.version,
  })
  const login = createOidcLogin({
    client,
    redirectUri,
    callbackPort,
    writeLoginLog,
    openBrowser: (url) => shell.openExternal(url),
  })
  const signInInPanel = createSignInInPanel({
    reporting,
    writeLoginLog,
    tokens,
    login,
    panel: createLoginPanel(),
  })
  const refreshOidcToken = createOidcRefresh({ client, tokens, signOut })
  const connectAuthRefresh = createConnectAuthRefresh({
    environment,
    reporting,
    tokens,
    signOut,
    writeLoginLog,
    broadcastTokens,
  })

  function broadcastTokens(): void {
    const { authToken, refreshToken } = tokens.getTokens()
    pushToAllWindows('scribe:setup', { accessToken: authToken, ...(refreshToken && { refreshToken }) })
  }

  /**
   * Keeps this doctor's audio that has not been uploaded yet. Deletes uploaded audio, and all audio if the token names
   * no doctor.
   */
  async function keepAudioFor(accessToken: string): Promise<void> {
    const doctorId = doctorIdOf(accessToken)
    try {
      await (doctorId ? blobs.assignTo(doctorId) : blobs.deleteAll())
      await blobs.deleteSent()
    } catch (error) {
      reporting.reportError(error, { domain: 'auth', component: 'blob_store' })
    }
  }

  async function signedIn(page: WebContents, refreshToken: string, accessToken: string): Promise<void> {
    if (!refreshToken || !accessToken) return
    // A second sign-in attempt that has just started would keep the window in panel mode.
    signInInPanel.cancel()
    signOut.end()
    tokens.persistTokens(accessToken, refreshToken)
    signInChanged()
    reporting.reportEvent('login_completed', { method: 'oidc' })
    const doctorId = doctorIdOf(accessToken)
    if (doctorId) reporting.setReportUser(doctorId)
    await keepAudioFor(accessToken)
    try {
      await openApplication(page, refreshToken, accessToken)
    } catch (error) {
      reporting.reportError(error, { domain: 'auth', component: 'nalvoscribe_web_start' })
      // The home view shows the error and offers a retry.
      push(page, 'login-pip:exit', '/home/')
    }
  }

  async function openApplication(
    page: WebContents,
    refreshToken: string,
    accessToken: string,
  ): Promise<void> {
    const url = await options.webServer.startWebServer()
    if (page.isDestroyed()) return
    page.once('did-finish-load', () => push(page, 'scribe:setup', { accessToken, refreshToken }))
    await page.loadURL(url).catch((error: unknown) => {
      if (!wasAborted(error)) throw error
    })
    if (page.isDestroyed()) return
    // Also cancels a sign-in attempt that was started during the load.
    signInInPanel.cancel()
    const window = BrowserWindow.fromWebContents(page)
    window?.blur()
    window?.focus()
    setTimeout(() => {
      if (!page.isDestroyed()) options.notifications.maybeShowNotificationPrompt()
    }, 1500)
  }

  async function logout(page: WebContents): Promise<void> {
    if (page !== mainWindow.page() && options.isRecording()) {
      // The main window's page signs out once its recording has ended.
      BrowserWindow.fromWebContents(page)?.destroy()
      return
    }
    signOut.begin()
    reporting.recordBreadcrumb('auth', 'logout')
    reporting.clearReportUser()
    const accessToken = tokens.getAuthToken()
    tokens.clearTokens()
    signInChanged()
    tokens.clearClientCredentials()
    // A repeated sign-out has no token, and must not delete the audio that the first one kept.
    if (accessToken) await keepAudioFor(accessToken)
    await mainWindow.showLoginPage()
    // These hold names and notes. Cleared last, when no page can add to them any more.
    options.pageStorage.clear()
    // Some services go by their cookie, and would take the next doctor for this one. The page has deleted its databases,
    // but Chromium may leave their text in its files.
    await session.defaultSession.clearStorageData({ storages: ['cookies', 'indexdb'] })
    await session.defaultSession.clearCache()
    await deleteCrashDumps()
  }

  return {
    connectAuthRefresh,
    registerChannels(channels) {
      channels.on('auth:onAuthSuccess', (page, ...pair) => void signedIn(page, ...pair))
      channels.handle('auth:getRefreshToken', () => tokens.getRefreshToken())
      channels.handle('auth:getAuthToken', () => tokens.getAuthToken())
      channels.handle('auth:getTokens', () => tokens.getTokens())
      channels.answerSync('auth:getTokensSync', () => tokens.getTokens())
      channels.handle('auth:persistTokens', (_page, accessToken, refreshToken) => {
        // A page that was refreshing as its doctor signed out must not sign them in again.
        if (!accessToken || !refreshToken || signOut.active) return
        tokens.persistTokens(accessToken, refreshToken)
        broadcastTokens()
      })
      channels.handle('auth:refreshConnectToken', async (_page, host) => {
        const { ok, isNetworkError } = await connectAuthRefresh(host, 'doc-web')
        return { refreshed: ok, isNetworkError, ...tokens.getTokens() }
      })
      channels.handle('auth:startOidcLogin', (page) => signInInPanel.signIn(page))
      channels.handle('auth:refreshOidcToken', refreshOidcToken)
      channels.on('login-pip:cancel', () => signInInPanel.cancel())
      channels.handle('log:write', (_page, message) => writeLoginLog(message))
      channels.handle('auth:logout', logout)
    },
  }
}
