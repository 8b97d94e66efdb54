/*
 * Obtains, stores and renews the tokens of one client. An exchange uses a prefetched response or
 * sends its own request, and a refresh trades in the refresh token; both end in apply, which
 * stores the result, sets the Authorization header and tells the listener. Concurrent callers
 * share one exchange and one refresh through the single-flight wrappers. Clearing replaces those
 * wrappers and empties the stored state, so that the next caller starts a new exchange.
 */
import { singleFlight } from '@common/single-flight.ts'
import {
  ErrorUtils,
  normalizeError,
  SessionError,
  TIRSA_RECOVERY_REASON,
  UnauthorizedError,
  type RecoveryReason,
} from '../errors'
import type { HttpClient } from './http-client'
import { buildPrefetchKey, consumePrefetchedExchange } from './prefetch'
import type { TokenExchangeResponse } from './records'
import type { Auth } from './resources'

/** Credentials kept from an earlier exchange. */
export interface RestoredCredentials {
  refreshToken?: string
  sessToken?: string
  level?: string
  userId?: string
}

interface TokenManagerOptions extends RestoredCredentials {
  partnerAuthToken?: string
  serverUrl?: string
  renewHostToken?: (() => Promise<boolean>) | undefined
  onTokenExchange?: (response: TokenExchangeResponse) => void
}

/**
 * Marks a rejected credential with the reason that recovery acts on. Other errors, such as a lost
 * connection, pass through unchanged. A 403 during the exchange becomes a SessionError with
 * AUTH_EXPIRED and the context { stage: 'tokenExchange', status: 403 }.
 */
function tagAuthRejection(error: unknown, reason: RecoveryReason, stage: string): unknown {
  if (!ErrorUtils.isAuthError(error)) return error
  return normalizeError(error, SessionError, error.message, {
    reason,
    context: { stage, status: error.status },
  })
}

/** Holds one client's credentials. Tokens are renewed on demand only, never by a timer. */
export class TokenManager {
  userId?: string
  level?: string
  /**
   * In milliseconds since the epoch, by the local clock.
   */
  expiresAt?: number
  private sessToken?: string
  private refreshToken?: string
  private partnerAuthToken?: string
  private lastResponse?: TokenExchangeResponse
  private sharedExchange = singleFlight(() => this.runExchange())
  private sharedRefresh = singleFlight(() => this.runRefresh())
  private readonly auth: Auth
  private readonly http: HttpClient
  private readonly agentId: string
  private readonly prefetchKey: string
  private readonly renewHostToken: TokenManagerOptions['renewHostToken']
  private readonly onTokenExchange: TokenManagerOptions['onTokenExchange']

  constructor(auth: Auth, http: HttpClient, agentId: string, options: TokenManagerOptions = {}) {
    this.auth = auth
    this.http = http
    this.agentId = agentId
    this.userId = options.userId
    this.level = options.level
    this.sessToken = options.sessToken
    this.refreshToken = options.refreshToken
    this.partnerAuthToken = options.partnerAuthToken
    this.renewHostToken = options.renewHostToken
    this.onTokenExchange = options.onTokenExchange
    // Must be built from the same server URL, agent and partner token as the prefetch, or its
    // result is not found.
    this.prefetchKey = buildPrefetchKey(options.serverUrl ?? '', agentId, options.partnerAuthToken)
    // Restored tokens go straight into the header, so the first request can do without an
    // exchange.
    if (options.sessToken) http.setAuthorization(options.sessToken)
  }

  /**
   * Restored credentials do not count: this turns true once a response was applied.
   */
  get isExchanged(): boolean {
    return this.lastResponse !== undefined
  }

  /**
   * Both are needed, because a session token without a refresh token could not be renewed after a
   * 401.
   */
  get hasResumableCredentials(): boolean {
    return Boolean(this.sessToken && this.refreshToken)
  }

  getSessToken(): string | undefined {
    return this.sessToken
  }

  getBearer(): string | undefined {
    return this.getSessToken()
  }

  async ensureCredentials(): Promise<void> {
    if (!this.isExchanged && !this.hasResumableCredentials) await this.ensureExchanged()
  }

  /**
   * Stricter than ensureCredentials: restored tokens are not enough, since the caller wants the
   * response itself.
   */
  async ensureExchanged(): Promise<TokenExchangeResponse> {
    return this.lastResponse ?? this.sharedExchange()
  }

  refresh(): Promise<TokenExchangeResponse> {
    return this.sharedRefresh()
  }

  /** The new session token, or undefined when the refresh failed. */
  refreshBearer(): Promise<string | undefined> {
    return this.refresh().then(
      (response) => response.sess_token,
      () => undefined,
    )
  }

  /**
   * Leaves userId and level as they are until the next response replaces them.
   */
  clearTokens(): void {
    this.resetExchangeState()
    this.partnerAuthToken = undefined
  }

  /** Keeps the partner token, so that the next exchange trades it in again. */
  clearAll(): void {
    this.resetExchangeState()
    this.userId = this.level = undefined
  }

  private async runExchange(): Promise<TokenExchangeResponse> {
    const prefetched = consumePrefetchedExchange(this.prefetchKey)?.catch((error: unknown) => {
      // A rejected credential is final here, since the same exchange would be refused again. Other
      // failures get a fresh attempt.
      if (ErrorUtils.isAuthError(error)) throw error
      return this.exchangeInit()
    })
    try {
      return this.apply(await (prefetched ?? this.exchangeInit()))
    } catch (error) {
      throw tagAuthRejection(error, TIRSA_RECOVERY_REASON.AUTH_EXPIRED, 'tokenExchange')
    }
  }

  private async exchangeInit(): Promise<TokenExchangeResponse> {
    // Builds the request when called, so that the second attempt reads the fields anew.
    const exchange = () =>
      this.auth.exchange({
        agent_id: this.agentId,
        auth_token: this.partnerAuthToken || undefined,
        refresh_token: this.refreshToken || undefined,
      })
    try {
      return await exchange()
    } catch (error) {
      // Without a renewHostToken, or when it resolves to false, the first error stands. There is
      // one repeat, and its failure goes to the caller.
      if (!ErrorUtils.isAuthError(error) || !(await this.renewHostToken?.())) throw error
      return exchange()
    }
  }

  private async runRefresh(): Promise<TokenExchangeResponse> {
    if (!this.refreshToken)
      throw new UnauthorizedError('No refresh token available to refresh authentication', 401)
    try {
      return this.apply(await this.auth.refresh({ refresh_token: this.refreshToken }))
    } catch (error) {
      // A refresh token expires too, for instance overnight. A signed-in doctor can do without it
      if (this.level === 'user' && ErrorUtils.isAuthError(error)) {
        // Cleared first, because the exchange would otherwise send the refused token along.
        this.refreshToken = undefined
        // Not ensureExchanged, which would return the stored response with its old token.
        return this.sharedExchange()
      }
      throw tagAuthRejection(error, TIRSA_RECOVERY_REASON.SESSION_FORBIDDEN, 'tokenRefresh')
    }
  }

  private apply(response: TokenExchangeResponse): TokenExchangeResponse {
    this.sessToken = response.sess_token
    this.refreshToken = response.refresh_token
    this.userId = response.user_id
    this.level = response.level
    // expires_in is in seconds: 3600 adds 3,600,000 ms.
    this.expiresAt = Date.now() + 1000 * response.expires_in
    this.lastResponse = response
    // Set before the listener runs, so that requests it makes already carry the new token.
    this.http.setAuthorization(response.sess_token)
    this.onTokenExchange?.(response)
    return response
  }

  private resetExchangeState(): void {
    this.sessToken = this.refreshToken = this.expiresAt = this.lastResponse = undefined
    // Requests in flight continue, but new callers no longer share them
    this.sharedExchange = singleFlight(() => this.runExchange())
    this.sharedRefresh = singleFlight(() => this.runRefresh())
    this.http.clearAuthorization()
    // Takes a waiting prefetch out and ignores it, so that the next exchange does not pick up a
    // result from before the reset.
    void consumePrefetchedExchange(this.prefetchKey)
  }
}
