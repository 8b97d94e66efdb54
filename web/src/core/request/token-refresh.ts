import { Listeners } from '@common/listeners.ts'
import { singleFlight } from '@common/single-flight.ts'
import { getApiHost, getClientId, setHostConfig } from '@/core/hosts'
import { getAuthTokens, getHost } from '@/core/platform'
import { getTransport } from './transport'

interface RefreshedTokens {
  accessToken: string
  refreshToken?: string | undefined
}

/** Emits every refreshed access token, for clients that have a transport of their own. */
export const accessTokenRefreshed = new Listeners<[accessToken: string]>((error) =>
  console.error('Failed to propagate refreshed token to the SDK', error),
)

/** Passes a fresh access token to the request stack and its listeners. The refresh token stays with the host. */
export function storeRefreshedTokens({ accessToken, refreshToken }: RefreshedTokens): void {
  setHostConfig({ auth_token: accessToken, refresh_token: refreshToken })
  accessTokenRefreshed.emit(accessToken)
}

type Outcome = 'refreshed' | 'refused' | 'unanswered'

let networkErrorAt = -Infinity
const NETWORK_ERROR_WINDOW_MS = 1000

/**
 * Whether a refresh has just failed with a network error. The login may still be valid, so a failed call must not sign
 * the doctor out.
 */
export const refreshHitNetworkError = () => performance.now() - networkErrorAt < NETWORK_ERROR_WINDOW_MS

/** True when a new access token is in place. Concurrent callers share one refresh. */
export const refreshUserToken: () => Promise<boolean> = singleFlight(async () => {
  const outcome = await (getHost() === 'desktop' ? refreshThroughHost() : refreshWithCookies()).catch(
    (error: unknown): Outcome => {
      console.error('The token refresh failed:', error)
      return 'unanswered'
    },
  )
  networkErrorAt = outcome === 'unanswered' ? performance.now() : -Infinity
  return outcome === 'refreshed'
})

async function refreshThroughHost(): Promise<Outcome> {
  const { tokens, isNetworkError } = await getAuthTokens().tryRefresh()
  if (!tokens) return isNetworkError ? 'unanswered' : 'refused'
  storeRefreshedTokens(tokens)
  return 'refreshed'
}

async function refreshWithCookies(): Promise<Outcome> {
  const response = await getTransport().request(`${getApiHost()}/connect-auth/v1/account/refresh-token`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'client-id': getClientId() },
    body: '{}',
    credentials: 'include',
  })
  if (response.status === 0) return 'unanswered'
  return response.ok ? 'refreshed' : 'refused'
}
