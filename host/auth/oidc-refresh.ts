/*
 * Trades the stored refresh token for a new pair and stores that pair, provided the session is
 * still the one it started with.
 */
import type { OidcTokens } from '../bridge/contract.ts'
import type { OidcClient } from './oidc-client.ts'
import type { SignOutState } from './sign-out-state.ts'
import type { SignInStore } from './token-store.ts'

/** Renews the token pair at the OpenID provider itself. */
export function createOidcRefresh(options: {
  client: OidcClient
  tokens: SignInStore
  signOut: SignOutState
}) {
  const { client, tokens, signOut } = options
  return async function refreshOidcToken(): Promise<OidcTokens> {
    const sent = tokens.getRefreshToken()
    const credentials = tokens.getClientCredentials()
    if (!sent || !credentials) throw new Error('[oidc] missing refresh token or client credentials')
    // Taken before the first await, so a sign-out during either request is noticed.
    const wasSignedOut = signOut.watch()
    const { token } = await client.discoverOidcEndpoints()
    const renewed = await client.exchangeRefreshToken(token, sent, credentials)
    // Another token in the store means a different session or renewal got there first, and its
    // pair must not be overwritten. No await follows, so nothing can change between this check and
    // the write.
    if (wasSignedOut() || tokens.getRefreshToken() !== sent)
      throw new Error('[oidc] the session changed while its tokens were refreshed')
    tokens.persistTokens(renewed.accessToken, renewed.refreshToken)
    return renewed
  }
}
