/*
 * Decides what happens when the transport of a live session fails. Handlers attached by watch
 * translate close codes, HTTP statuses and reserved platform events into an outcome, which
 * handleRecovery dispatches. Refreshing tokens and replacing a lost session run through recover,
 * one at a time; they end by opening a transport, by scheduling a backoff, or by reporting an
 * error. The Reconnector owns the timers and calls back into restart. Because a session can end
 * during a request, the recoveries ask hasEnded after awaiting and before acting on the result.
 */
import {
  APIError,
  ConnectionError,
  isAccessDenied,
  normalizeError,
  SessionError,
  statusOf,
  TIRSA_RECOVERY_REASON as REASON,
  type RecoveryReason,
  type TirsaError,
} from '../errors'
import { TIRSA_REALTIME_EVENTS, TIRSA_REALTIME_RESERVED_EVENTS as RESERVED } from '../protocol/events'
import type { AgentSessionRecord } from '../rest/records'
import type { BaseConnection } from '../transport/base-connection'
import { ConnectionType } from '../transport/connection-factory'
import {
  disconnection,
  DisconnectionReason,
  outcomeForCloseCode,
  outcomeForHttpStatus,
  RECOVERY_OUTCOME as OUTCOME,
  type DisconnectionDetails,
  type RecoveryOutcome,
} from '../transport/disconnection'
import type { LiveSession, SessionParts } from './live-session'
import { isOffline, Reconnector } from './reconnector'

/**
 * Used for a plain 403 and for a denied attempt to replace a missing session. A failed token
 * refresh has its own message.
 */
const CREDENTIALS_REJECTED = 'Session credentials were rejected'

/**
 * Keeps a session alive. A failure inside a recovery is never thrown: it ends in one report to the application.
 *
 *   4401, HTTP 401, "sess_token_expired"   refresh the tokens, and connect the same session
 *   4403, HTTP 403                         forget the user
 *   4404, HTTP 404, "session_not_found"    read the session again, or create a new one; a guest is told
 *   1013, HTTP 429 and 503                 report, and reconnect after a backoff
 *   1000                                   reconnect when there is something to send
 *   any other close                        reconnect after a backoff
 */
export class SessionRecovery {
  private readonly session: LiveSession
  private readonly parts: Pick<SessionParts, 'config' | 'resources' | 'messages' | 'emitError'>
  private readonly reconnector: Reconnector
  /**
   * True while a refresh or a session replacement is in progress. Other outcomes are dropped
   * meanwhile, except RETRY_LATER, which is handled before this flag is checked.
   */
  private isRecovering = false
  /**
   * Set when the platform says that the session belongs to another user, so that one following
   * SESSION_GONE stays silent.
   */
  private isSessionNotOwned = false
  /**
   * Set by a normal close with nothing to send. The next buffered message consumes it and restarts
   * the session.
   */
  private isClosedByPlatform = false
  /** Recoveries that opened a transport which was never confirmed. Repeating one at once would be a hot loop. */
  private readonly unconfirmed = new Set<RecoveryOutcome>()

  constructor(session: LiveSession, parts: SessionRecovery['parts']) {
    this.session = session
    this.parts = parts
    // The callbacks look up the session when they are called, so a timer that fires late acts on
    // the state at that moment and not on the state when it was scheduled.
    this.reconnector = new Reconnector({
      hasSession: () => session.isAlive(),
      isConnected: () => session.isConnected(),
      restart: () => this.restart(),
      giveUp: (details) => parts.messages.handleDisconnect(details),
    })
  }

  /** Watches a new transport. Late events from earlier transports are ignored. */
  watch(connection: BaseConnection): void {
    const ifCurrent =
      <Args extends unknown[]>(handler: (...args: Args) => void) =>
      (...args: Args) => {
        // The comparison happens when the event arrives, so a transport that was current at
        // registration falls silent once it is replaced.
        if (connection === this.session.connection) handler(...args)
      }
    // Both flags describe how the previous transport ended. The recovery flag and the unconfirmed
    // set are left alone, because a recovery opens its transport while still running, and only
    // CONNECTED proves that it worked.
    this.isSessionNotOwned = this.isClosedByPlatform = false
    this.reconnector.countAttempt()
    this.reconnector.registerVisibilityReconnect()
    connection.onError(ifCurrent((error) => this.onRealtimeConnectionError(connection, error)))
    connection.onDisconnect(ifCurrent((details) => this.onDisconnect(details)))
    connection.on(TIRSA_REALTIME_EVENTS.CONNECTED, () => {
      // Confirmation makes each outcome eligible for an immediate recovery again. Without this, a
      // later token expiry would wait for a backoff although the earlier refresh had worked.
      this.unconfirmed.clear()
      this.reconnector.onConfirmed()
    })
    connection.on(RESERVED.SESSION_TOKEN_EXPIRED, () => this.handleAuthExpiry())
    connection.on(RESERVED.SESSION_INACTIVE, () => this.handleSessionInactiveMessage())
    connection.on(RESERVED.SESSION_NOT_OWNED, () => {
      const details = disconnection('authentication_error', 'Session of another user', 4403)
      // The outcome is passed explicitly and not derived from 4403, which would forget the user.
      // Here the credentials are kept and only the session is dropped.
      this.handleRecovery(OUTCOME.SESSION_NOT_OWNED, details)
    })
  }

  /** The application is starting a session itself, which resets the recovery state. */
  onStartRequested(): void {
    this.unconfirmed.clear()
    this.reconnector.startAfresh()
  }

  onMessageBuffered(): void {
    if (!this.isClosedByPlatform) return
    // Cleared before restarting, so a second message buffered during the restart does not begin
    // another one.
    this.isClosedByPlatform = false
    void this.restart()
  }

  onErrorReported(): void {
    // While offline, an error is a reason to wait for the network. A session that has ended must
    // not be brought back by it.
    if (isOffline() && this.session.isAlive()) this.reconnector.registerNetworkReconnect()
  }

  /** A REST call got a 401. The socket holds the same stale token, so it is renewed too. */
  async onRestUnauthorized(): Promise<string | undefined> {
    const { session, parts } = this
    // Outside the try block, so a failed refresh reaches the REST caller, whereas a failure to
    // reopen the socket is reported and the new token is still returned.
    const token = await parts.resources.refreshBearer()
    const isSocket = parts.config.connectionType === ConnectionType.SOCKET
    try {
      // Only a socket that is connected now is replaced. With no token, no session or no
      // connection there is nothing to renew.
      if (token && isSocket && session.sessionConfig && session.isConnected())
        session.initializeConnection(session.sessionConfig)
    } catch (error) {
      const text = 'Failed to reset connection after auth refresh'
      parts.emitError(
        normalizeError(error, ConnectionError, text, { context: { stage: 'onRestUnauthorized' } }),
      )
    }
    return token
  }

  reset(): void {
    // The recovery flag has to be cleared here, because a recovery whose session has ended
    // deliberately leaves it untouched.
    this.isRecovering = this.isSessionNotOwned = this.isClosedByPlatform = false
    this.unconfirmed.clear()
    this.reconnector.reset()
  }

  private onDisconnect(details: DisconnectionDetails): void {
    // The client detaches a transport before closing it, so a normal close that arrives here came from the
    // platform
    const isNormalClose = details.reason === DisconnectionReason.CLIENT_CLOSED
    if (!isNormalClose) console.warn('[agent] Disconnected from server', details, this.reconnector.attempts)
    const outcome = outcomeForCloseCode(details.code)
    // Codes with a recovery of their own stop here. The rest reconnect after a backoff, apart from
    // a normal close: 1000 with an empty buffer sets the flag and waits for a message, while 1000
    // with a buffered message schedules a reconnect, as 1011 does.
    if (outcome) return this.handleRecovery(outcome, details)
    this.reconnector.registerNetworkReconnect()
    if (isNormalClose && !this.parts.messages.hasBufferedMessage) this.isClosedByPlatform = true
    else this.reconnector.scheduleReconnect(details)
  }

  private onRealtimeConnectionError(connection: BaseConnection, error: TirsaError): void {
    // Errors other than APIError carry no HTTP status here, so they normally continue to the plain
    // report below. The assertion on status relies on an outcome existing only for a known status.
    const status = error instanceof APIError ? error.status : undefined
    const outcome = outcomeForHttpStatus(status)
    if (outcome)
      return this.handleRecovery(outcome, disconnection('connection_error', error.message, status!))
    // Errors without a recovery are announced on the transport and to the application, and no
    // reconnect is scheduled from here.
    connection.emit(TIRSA_REALTIME_EVENTS.ERROR, error)
    this.parts.emitError(
      error instanceof APIError
        ? error
        : normalizeError(error, ConnectionError, 'WebSocket connection error', {
            context: { stage: 'onSocketConnectionError' },
            hint: 'Verify network connectivity or attempt to reconnect.',
          }),
    )
  }

  private handleAuthExpiry(): void {
    if (this.isRecovering) return console.warn('[agent] Tokens are already being refreshed')
    // The platform sent a message and did not close the connection, so the details that a 4401
    // close would have carried are built by hand.
    const details = disconnection('authentication_error', 'Session token expired', 4401)
    this.handleRecovery(OUTCOME.REFRESH_AND_RETRY, details)
  }

  private handleSessionInactiveMessage(): void {
    const details = disconnection('server_closed', 'Session no longer exists', 4404)
    // Goes straight to recover and so bypasses the check for a session of another user, leaving
    // that flag as it is.
    this.recover(OUTCOME.SESSION_GONE, details, (hasEnded) => this.recoverMissingSession(hasEnded))
  }

  private handleRecovery(outcome: RecoveryOutcome, details: DisconnectionDetails): void {
    // Handled ahead of the check for a running recovery, so a busy server is reported and a retry
    // scheduled even during one.
    if (outcome === OUTCOME.RETRY_LATER) {
      this.reconnector.scheduleReconnect(details)
      return this.emitRecoveryError(REASON.RETRY_LATER, 'Server is busy, retrying shortly')
    }
    if (this.isRecovering) return
    switch (outcome) {
      case OUTCOME.REFRESH_AND_RETRY:
        return this.recover(outcome, details, (hasEnded) => this.recoverExpiredCredentials(hasEnded, details))
      case OUTCOME.FORBIDDEN:
        return this.rejectUser(CREDENTIALS_REJECTED)
      case OUTCOME.SESSION_NOT_OWNED:
        this.isSessionNotOwned = true
        // Without a stored session, restart finds no id and returns false, so a pending timer
        // cannot reconnect to someone else's session.
        this.session.sessionConfig = null
        return
      case OUTCOME.SESSION_GONE:
        // The application has already been told that the session is someone else's
        if (this.isSessionNotOwned) this.isSessionNotOwned = false
        else this.recover(outcome, details, (hasEnded) => this.recoverMissingSession(hasEnded))
    }
  }

  /** Closes the transport and runs the recovery, unless another is running. */
  private recover(
    outcome: RecoveryOutcome,
    details: DisconnectionDetails,
    run: (hasEnded: () => boolean) => Promise<void>,
  ): void {
    if (this.isRecovering) return
    // Closed before the next check, so the failed transport is gone whether the recovery runs now
    // or waits for a backoff.
    this.session.closeConnection()
    // For example, a 4401 refreshes the tokens and opens a socket. If that socket is refused with
    // 4401 too, the outcome is still in the set, and the second attempt waits.
    if (this.unconfirmed.has(outcome)) return this.reconnector.scheduleReconnect(details)
    const hasEnded = this.session.watchForEnd()
    this.isRecovering = true
    void run(hasEnded).finally(() => {
      // After the session has ended, a newer one may be running its own recovery. Clearing the
      // flag from here would let two overlap.
      if (!hasEnded()) this.isRecovering = false
    })
  }

  private async recoverExpiredCredentials(
    hasEnded: () => boolean,
    details: DisconnectionDetails,
  ): Promise<void> {
    try {
      await this.parts.resources.refreshTokens()
      // Read after the refresh, since the stored session may have been replaced or dropped during
      // the request.
      const { sessionConfig } = this.session
      if (!hasEnded() && sessionConfig) this.connectAfter(OUTCOME.REFRESH_AND_RETRY, sessionConfig)
    } catch (error) {
      if (hasEnded()) return
      if (isAccessDenied(statusOf(error))) this.rejectUser('Guest credentials were rejected', error)
      else {
        // The network may have failed for a moment only. The reconnect refreshes the tokens again
        this.unconfirmed.add(OUTCOME.REFRESH_AND_RETRY)
        // When the timer fires, restart finds the outcome in the unconfirmed set and renews the
        // bearer before connecting.
        this.reconnector.scheduleReconnect(details)
      }
    }
  }

  private async recoverMissingSession(hasEnded: () => boolean): Promise<void> {
    const sessionId = this.session.sessionConfig?.session_id
    // Covers guests as well as a session whose id is already gone; in both cases no replacement is
    // attempted.
    if (!sessionId || !this.isAuthenticatedUser())
      return this.emitRecoveryError(REASON.SESSION_NOT_FOUND, 'This chat is no longer available')
    try {
      const session = await this.parts.resources.reinitialiseSession(sessionId).catch((error: unknown) => {
        // Creating a session makes no sense once the user has ended the chat or access was denied.
        // Other failures, such as a 404, fall through to a new session.
        if (hasEnded() || isAccessDenied(statusOf(error))) throw error
        return this.session.createNewSession()
      })
      if (!hasEnded()) this.connectAfter(OUTCOME.SESSION_GONE, session)
    } catch (error) {
      if (hasEnded()) return
      if (isAccessDenied(statusOf(error))) this.rejectUser(CREDENTIALS_REJECTED, error)
      else this.reportFailure(error, 'Failed to start a new session', 'connectionRecovery')
    }
  }

  private connectAfter(outcome: RecoveryOutcome, session: AgentSessionRecord): void {
    // Recorded before connecting, so that a refusal of the new transport already finds it.
    this.unconfirmed.add(outcome)
    this.session.initializeConnection(session)
  }

  private async restart(): Promise<boolean> {
    const hasEnded = this.session.watchForEnd()
    // The last token was refused, so trying it again is pointless
    if (this.unconfirmed.has(OUTCOME.REFRESH_AND_RETRY)) await this.parts.resources.refreshBearer()
    const session_id = this.session.sessionConfig?.session_id
    // Checked after the possible refresh, during which the session may have ended. A failed start
    // also resolves to false, so the result tells whether a session was started.
    if (hasEnded() || !session_id) return false
    return this.session.start({ session_id }).then(
      () => true,
      () => false,
    )
  }

  private isAuthenticatedUser(): boolean {
    const level = this.parts.resources.getLevel()
    // A known level decides, so a guest level outranks a configured token. The token counts only
    // while no level is known.
    return level ? level === 'user' : Boolean(this.parts.config.authToken)
  }

  private rejectUser(message: string, cause?: unknown): void {
    // The state is cleared before the report, so an error handler in the application already finds
    // the user signed out.
    this.clearUser()
    this.emitRecoveryError(REASON.SESSION_FORBIDDEN, message, cause)
  }

  private clearUser(): void {
    this.session.closeConnection()
    this.parts.resources.clearAll()
    this.session.sessionConfig = null
  }

  private emitRecoveryError(reason: RecoveryReason, message: string, cause?: unknown): void {
    const context = { stage: 'connectionRecovery', reason }
    this.parts.emitError(new SessionError(message, { reason, cause, context }))
  }

  private reportFailure(error: unknown, fallback: string, stage: string): void {
    this.parts.emitError(normalizeError(error, SessionError, fallback, { context: { stage } }))
  }
}
