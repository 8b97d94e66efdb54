/*
 * Keeps the token pair and the client credentials as named secrets, so encryption and the fallback
 * to memory are left to the secrets store. Reads go back to it each time, and nothing is cached
 * here.
 */
import type { Reporting, SettingsStore, TokenStore } from '../contracts.ts'
import { createSecrets } from './secrets.ts'

export interface ClientCredentials {
  clientId: string
  clientSecret: string
}

/** The token pair, and the credentials of the client that it was issued to. */
export interface SignInStore extends TokenStore {
  /**
   * Null unless both parts are present, so callers never get half a pair.
   */
  getClientCredentials(): ClientCredentials | null
  persistClientCredentials(credentials: ClientCredentials): void
  clearClientCredentials(): void
}

export function createTokenStore(options: { store: SettingsStore; reporting: Reporting }): SignInStore {
  const secrets = createSecrets(options)
  const getAuthToken = () => secrets.get('authToken')
  const getRefreshToken = () => secrets.get('refreshToken')
  return {
    getAuthToken,
    getRefreshToken,
    getTokens: () => ({ authToken: getAuthToken(), refreshToken: getRefreshToken() }),
    // Tells only that both tokens are stored, not that they are still valid.
    isSignedIn: () => !!getAuthToken() && !!getRefreshToken(),
    persistTokens(accessToken, refreshToken) {
      secrets.set('authToken', accessToken)
      secrets.set('refreshToken', refreshToken)
    },
    clearTokens() {
      secrets.delete('refreshToken')
      secrets.delete('authToken')
    },
    getClientCredentials() {
      // Normalised on reading as well as on writing, so a value stored with stray line breaks
      // still works.
      const clientId = normaliseCredential(secrets.get('oidcClientId'))
      const clientSecret = normaliseCredential(secrets.get('oidcClientSecret'))
      return clientId && clientSecret ? { clientId, clientSecret } : null
    },
    persistClientCredentials({ clientId, clientSecret }) {
      secrets.set('oidcClientId', normaliseCredential(clientId))
      secrets.set('oidcClientSecret', normaliseCredential(clientSecret))
    },
    clearClientCredentials() {
      secrets.delete('oidcClientId')
      secrets.delete('oidcClientSecret')
    },
  }
}

/**
 * Removes line breaks anywhere, but spaces only at the ends: " ab\r\nc " becomes "abc". Null
 * becomes an empty string, which callers treat as missing.
 */
export function normaliseCredential(text: string | null): string {
  return (text ?? '').replaceAll(/[\r\n]+/g, '').trim()
}
