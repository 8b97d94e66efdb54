import type { TokenSnapshot } from '@bridge/contract.ts'
import { getApiHost } from '../hosts'
import { hostMember } from './bridge'

export interface TokenPair {
  accessToken: string
  refreshToken?: string
}

/** The host keeps the doctor's tokens; the page reads them, and asks for fresh ones. */
export interface AuthTokensAdapter {
  /** Null before the sign-in. */
  getTokens(): Promise<TokenPair | null>
  /** Null when the host got no new pair. */
  refresh(): Promise<TokenPair | null>
  /** The same, telling a refusal from a missing connection, which says nothing about the session. */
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
    const answer = await hostMember('authApi', 'refreshConnectToken')?.(getApiHost())
    return {
      tokens: answer?.refreshed ? toPair(answer) : null,
      isNetworkError: answer?.isNetworkError ?? false,
    }
  },

  async logout() {
    await hostMember('authApi', 'logout')?.()
  },
}
