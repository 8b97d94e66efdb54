import type { TokenSnapshot } from '@bridge/contract.ts'
import { getApiHost } from '../hosts'
import { hostMember } from './bridge'

export interface TokenPair {
  accessToken: string
  refreshToken?: string
}

/** The host stores the doctor's tokens; the page reads them and requests refreshes. */
export interface AuthTokensAdapter {
  /** Null before the sign-in. */
  getTokens(): Promise<TokenPair | null>
  /** Null if the refresh failed. */
  refresh(): Promise<TokenPair | null>
  /** Like `refresh`, but distinguishes a rejection from a network error, after which the login may still be valid. */
  tryRefresh(): Promise<{ tokens: TokenPair | null; isNetworkError: boolean }>
  /** The host then shows the login page. */
  logout(): Promise<void>
}

function toPair(snapshot: TokenSnapshot | null | undefined): TokenPair | null {
  if (!snapshot?.authToken) return null
  const { authToken: accessToken, refreshToken } = snapshot
  return refreshToken ? { accessToken, refreshToken } : { accessToken }
}

export const authTokens: AuthTokensAdapter = {
  async getTokens() {
    return toPair(window.authApi?.initialTokens) ?? toPair(await hostMember('authApi', 'getTokens')?.())
  },

  async refresh() {
    return (await authTokens.tryRefresh()).tokens
  },

  async tryRefresh() {
    const result = await hostMember('authApi', 'refreshConnectToken')?.(getApiHost())
    return {
      tokens: result?.refreshed ? toPair(result) : null,
      isNetworkError: result?.isNetworkError ?? false,
    }
  },

  async logout() {
    await hostMember('authApi', 'logout')?.()
  },
}
