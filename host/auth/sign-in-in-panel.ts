/*
 * Drives the login panel around a browser sign-in: it shrinks the window, shows the waiting state,
 * stores the client credentials on success, and restores the window afterwards. A newer call or a
 * cancel takes the panel over, and the older attempt then leaves it alone, though its result still
 * reaches its caller.
 */
import { BrowserWindow, type WebContents } from 'electron'
import { errorText } from '../../common/error-text.ts'
import type { OidcTokens } from '../bridge/contract.ts'
import type { Reporting, WriteLog } from '../contracts.ts'
import type { createLoginPanel } from './login-panel.ts'
import type { createOidcLogin } from './oidc-login.ts'
import type { SignInStore } from './token-store.ts'

interface SignInInPanelOptions {
  reporting: Reporting
  writeLoginLog: WriteLog
  tokens: Pick<SignInStore, 'persistClientCredentials'>
  login: ReturnType<typeof createOidcLogin>
  panel: ReturnType<typeof createLoginPanel>
}

const signInRoute = '/main/'
/** How long the panel shows why a sign-in failed. */
const errorShownMs = 3000

/** Runs the browser sign-in, with the window shrunk to a panel. */
export function createSignInInPanel(options: SignInInPanelOptions) {
  const { reporting, writeLoginLog, tokens, login, panel } = options
  /** The attempt that the panel belongs to. */
  let current: { leaving?: NodeJS.Timeout } | null = null

  // Also stops the previous attempt's timer, which would otherwise close the panel under the new
  // one.
  function takePanel(next: typeof current): void {
    clearTimeout(current?.leaving)
    current = next
  }

  return {
    async signIn(page: WebContents): Promise<OidcTokens & { clientId: string }> {
      reporting.recordBreadcrumb('auth', 'login_initiated', { method: 'oidc' })
      // An empty object serves as the attempt's identity, compared by reference after the await.
      const attempt: NonNullable<typeof current> = {}
      takePanel(attempt)
      const window = BrowserWindow.fromWebContents(page)
      if (window) panel.enterLoginPip(window)
      panel.showState({ type: 'waiting' })
      try {
        // The secret is split off here, so the answer for the page carries the client id but not
        // the secret.
        const { clientSecret, ...answer } = await login.startOidcLogin()
        tokens.persistClientCredentials({ clientId: answer.clientId, clientSecret })
        if (current === attempt) panel.exitLoginPip(signInRoute)
        return answer
      } catch (error) {
        const message = errorText(error)
        writeLoginLog('ipc auth:startOidcLogin FAILED', { message })
        reporting.reportError(error, { domain: 'auth', component: 'oidc', extra: { step: 'login' } })
        if (current === attempt) {
          panel.showState({ type: 'error', message })
          // The error is rethrown at once; only the panel lingers for the 3000 ms.
          attempt.leaving = setTimeout(() => panel.exitLoginPip(signInRoute), errorShownMs)
        }
        throw error
      }
    },
    cancel(): void {
      // Letting go of the panel first means the aborted attempt finds itself replaced and shows no
      // error.
      takePanel(null)
      login.cancel('Login cancelled by user')
      panel.exitLoginPip(signInRoute)
    },
  }
}
