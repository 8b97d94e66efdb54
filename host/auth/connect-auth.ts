/*
 * Exchanges the stored token pair for a new one at an API host, and tells the caller whether that
 * worked, was refused or got no usable answer. A call passes the domain check, waits its turn for
 * that host, and only then reads the tokens and posts them. The reply is weighed against a
 * sign-out or another refresh that happened during the request, before a new pair is stored and
 * broadcast.
 */
import { isRecord } from '../../common/is-record.ts'
import { belongsToDomain } from '../../common/maker-url.ts'
import { parseJson } from '../../common/parse-json.ts'
import { serialByKey } from '../../common/serial-queue.ts'
import { withTimeLimit } from '../../common/time-limit.ts'
import type { ConnectAuthRefresh, Reporting, TokenStore, WriteLog } from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'
import { sendDirect } from '../network/direct-request.ts'
import type { SignOutState } from './sign-out-state.ts'

interface ConnectAuthOptions {
  environment: HostEnvironment
  reporting: Reporting
  tokens: TokenStore
  signOut: SignOutState
  broadcastTokens: () => void
  writeLoginLog: WriteLog
  timeLimitMs?: number
}

type Outcome = Awaited<ReturnType<ConnectAuthRefresh>>

const refreshed: Outcome = { ok: true, isNetworkError: false }
const refused: Outcome = { ok: false, isNetworkError: false }
/** Not refused either, so the doctor stays signed in. */
const unanswered: Outcome = { ok: false, isNetworkError: true }

/** Renews the token pair at an API host's account service. Each refresh uses the pair that the previous one stored. */
export function createConnectAuthRefresh(options: ConnectAuthOptions): ConnectAuthRefresh {
  const { environment, reporting, tokens, signOut, broadcastTokens, timeLimitMs = 15_000 } = options
  // Queued by host, so refreshes at two different hosts can still overlap. The refresh token
  // comparison after the reply covers that case.
  const inOrder = serialByKey()

  /** The only lines of the login log that also go into crash reports. */
  function log(message: string, data?: Record<string, unknown>): void {
    options.writeLoginLog(message, data)
    reporting.recordBreadcrumb('auth', message, data)
  }

  async function postConnectAuthRefresh(host: string, clientId: string): Promise<Outcome> {
    const sent = tokens.getTokens()
    const wasSignedOut = signOut.watch()
    log('[connectAuthRefresh] start', {
      host,
      clientId,
      hasAccessToken: !!sent.authToken,
      hasRefreshToken: !!sent.refreshToken,
    })
    try {
      const { status, text } = await withTimeLimit(timeLimitMs, async (signal) => {
        const response = await sendDirect({
          url: `${host.replace(/\/+$/, '')}/connect-auth/v1/account/refresh-token`,
          method: 'POST',
          headers: {
            'content-type': 'application/json',
            'client-id': clientId,
            auth: sent.authToken ?? '',
            'app-version': environment.version,
          },
          body: JSON.stringify({
            refresh_token: sent.refreshToken ?? '',
            access_token: sent.authToken ?? '',
          }),
          cookies: true,
          redirects: 'none',
          signal,
        })
        return { status: response.status, text: await response.text() }
      })
      log('[connectAuthRefresh] answered', { host, status })
      // Must come before the token comparison: sign-out clears the store, so the sent token would
      // differ from the stored one and the call would count as refreshed.
      if (wasSignedOut()) return refused
      // Another refresh finished in the meantime; keep its newer tokens.
      if (tokens.getRefreshToken() !== sent.refreshToken) return refreshed
      // A 502, or a 200 with an HTML page, stops here as unanswered. A 401 with an empty body goes
      // on, yields no pair and is refused.
      if (!isFromService(status, text)) return unanswered
      const pair = status < 300 ? readPair(text) : null
      if (!pair) return refused
      tokens.persistTokens(pair.accessToken, pair.refreshToken)
      broadcastTokens()
      return refreshed
    } catch (error) {
      log('[connectAuthRefresh] failed', { host, message: String(error) })
      reporting.reportError(error, {
        domain: 'auth',
        component: 'token_refresh',
        extra: { isNetworkError: true },
      })
      return unanswered
    }
  }

  return async (host, clientId) => {
    // Checked before anything is queued, because the request carries both tokens to whatever host
    // the caller named.
    if (!belongsToDomain(host, environment.settings.makerDomain)) {
      log('[connectAuthRefresh] refused — not a host of the maker', { host })
      return refused
    }
    return inOrder(host, async () => {
      // Read when the turn comes, not when the call is made, since a sign-out can begin while this
      // refresh waits in the queue.
      if (!signOut.active) return postConnectAuthRefresh(host, clientId)
      log('[connectAuthRefresh] skipped — logout in progress')
      return refused
    })
  }
}

/** False for a gateway's error, and for the login page of a Wi-Fi network. A refusal may have no text. */
const isFromService = (status: number, text: string) =>
  status < 500 && (isRecord(parseJson(text)) || (!text && status >= 400))

function readPair(text: string): { accessToken: string; refreshToken: string } | null {
  // Reached only for a status below 300, where isFromService has already required the text to
  // parse to a record, so this parse does not throw.
  const body = JSON.parse(text) as Record<string, unknown> | null
  const accessToken = body?.['access_token']
  const refreshToken = body?.['refresh_token']
  // Half a pair or an empty string counts as none, so the stored pair is replaced whole or not at
  // all.
  const complete =
    typeof accessToken === 'string' && accessToken && typeof refreshToken === 'string' && refreshToken
  return complete ? { accessToken, refreshToken } : null
}
