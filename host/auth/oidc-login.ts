/*
 * Signs the user in through the browser with the authorization code flow, and returns the tokens
 * together with the client credentials they belong to. Each attempt discovers the endpoints,
 * registers a client, opens the authorization page, waits for the callback and exchanges its code.
 * Attempts are chained, so a new one begins only when the one before has settled, even if that was
 * cancelled.
 */
import { randomBytes } from 'node:crypto'
import type { OidcTokens } from '../bridge/contract.ts'
import type { WriteLog } from '../contracts.ts'
import { awaitOidcCallback } from './callback-listener.ts'
import { readClaims } from './jwt.ts'
import { oidcScope, type OidcClient } from './oidc-client.ts'
import type { ClientCredentials } from './token-store.ts'

interface OidcLoginOptions {
  client: OidcClient
  redirectUri: string
  callbackPort: number
  openBrowser: (url: string) => Promise<void>
  writeLoginLog: WriteLog
}

/**
 * The credentials travel with the tokens because a later refresh must present the same client.
 */
type SignedIn = OidcTokens & ClientCredentials

/** Sign-in through the system browser. One attempt runs at a time, and it can be cancelled at any stage. */
export function createOidcLogin(options: OidcLoginOptions) {
  const { client, redirectUri, callbackPort, openBrowser, writeLoginLog } = options
  // Null as soon as an attempt is cancelled, even though it may still be winding down.
  let attempt: { result: Promise<SignedIn>; stop: AbortController } | null = null
  // Settles when the latest attempt has ended, and never rejects, so a failed attempt doesn't
  // block the next.
  let lastEnded: Promise<unknown> = Promise.resolve()

  async function signIn(signal: AbortSignal): Promise<SignedIn> {
    const endpoints = await client.discoverOidcEndpoints(signal)
    const credentials = await client.registerOidcClient(endpoints.registration, signal)
    // Sixteen random bytes give 32 hex digits. The state ties the callback to this attempt, and
    // the nonce ties the id token to it.
    const state = randomBytes(16).toString('hex')
    const nonce = randomBytes(16).toString('hex')
    const url = new URL(endpoints.authorization)
    const parameters = {
      response_type: 'code',
      client_id: credentials.clientId,
      redirect_uri: redirectUri,
      scope: oidcScope,
      state,
      nonce,
      // The browser may still be signed in as the previous doctor, and would open their account without asking
      prompt: 'login',
    }
    // Using set escapes the values and keeps any other query parameters the endpoint already has.
    for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value)
    const { code } = await awaitOidcCallback({
      port: callbackPort,
      state,
      signal,
      writeLoginLog,
      // The browser opens from the listener's callback, not before the call, so the redirect can't
      // come back while nothing listens.
      onListening: () => openBrowser(url.href),
    })
    const tokens = await client.exchangeAuthorizationCode(endpoints.token, code, credentials, signal)
    // Claims without a nonce count as a mismatch too.
    if (tokens.idToken && readClaims(tokens.idToken)?.['nonce'] !== nonce)
      throw new Error('[oidc] id token nonce mismatch')
    return { ...tokens, ...credentials }
  }

  return {
    startOidcLogin(): Promise<SignedIn> {
      // A second caller shares the running attempt and gets the same result or error.
      if (attempt) return attempt.result
      const stop = new AbortController()
      // A cancelled attempt may not have released the callback port yet.
      const result = lastEnded.then(() => signIn(stop.signal))
      const started = { result, stop }
      attempt = started
      lastEnded = result
        .catch(() => {})
        .then(() => {
          // If A is cancelled and B started, A's end must leave B in place, hence the comparison.
          if (attempt === started) attempt = null
        })
      return result
    },
    cancel(message: string): void {
      // The error becomes the signal's abort reason. Clearing the attempt at once lets the next
      // start create a new one and not return the cancelled promise.
      attempt?.stop.abort(new Error(message))
      attempt = null
    },
  }
}
