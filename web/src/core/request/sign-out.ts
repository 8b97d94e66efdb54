import { messageOf } from '@common/error-text.ts'
import { singleFlight } from '@common/single-flight.ts'
import { withTimeLimit } from '@common/time-limit.ts'
import { getApiHost } from '@/core/hosts'
import { getAuthTokens, getHost } from '@/core/platform'
import { LOGIN_URL } from '@/core/app-constants'
import { authorizedCall, authorizedFetch } from './authorized'
import { clearLocalUserData } from './local-data'

/** Shorter than the host's own timeout, so that an offline sign-out doesn't keep the doctor waiting. */
const SERVICE_LIMIT_MS = 5000

const alreadyLeaving = () => {}

/** Signs out at the service, clears the page, and opens the login page. Never rejects. */
export const logout = singleFlight(async (): Promise<void> => {
  try {
    await withTimeLimit(SERVICE_LIMIT_MS, () =>
      authorizedCall(signOutAtService, 'user logout', alreadyLeaving),
    )
  } catch (error) {
    console.error('Logout error:', error)
  }
  await clearLocalUserData()
  if (getHost() === 'desktop') {
    await getAuthTokens()
      .logout()
      .catch((error: unknown) => console.error('The host could not sign out:', error))
  } else {
    openLoginPage()
  }
})

export const isSigningOut = () => logout.running()

async function signOutAtService(): Promise<{ status_code: number; error?: string }> {
  try {
    const response = await authorizedFetch(
      `${getApiHost()}/connect-auth/v1/account/logout`,
      { method: 'POST', headers: { 'Content-Type': 'application/json' } },
      { allowRefresh: true, onAuthDead: alreadyLeaving },
    )
    return { status_code: response.status, ...((await response.json()) as object) }
  } catch (error) {
    return { status_code: 500, error: messageOf(error, 'Logout failed') }
  }
}

/** Going back in the browser's history must not show the doctor's pages again. */
function openLoginPage(): void {
  window.addEventListener('popstate', () => window.location.replace(LOGIN_URL))
  try {
    window.history.replaceState(null, '', '/logged-out')
  } catch {
    // The login page replaces this entry anyway.
  }
  window.location.replace(LOGIN_URL)
}
