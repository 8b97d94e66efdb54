/** Why a transport ended, and what can be done about it. */

export const DisconnectionReason = {
  CLIENT_CLOSED: 'client_closed',
  SERVER_CLOSED: 'server_closed',
  CONNECTION_ERROR: 'connection_error',
  AUTHENTICATION_ERROR: 'authentication_error',
  MAX_RECONNECT_ATTEMPTS: 'max_reconnect_attempts',
  TIMEOUT: 'timeout',
  NETWORK_ERROR: 'network_error',
} as const
export type DisconnectionReason = (typeof DisconnectionReason)[keyof typeof DisconnectionReason]

/**
 * `reason` is coarser than `code`: 4404 and 1013 both give `server_closed`, though one session is
 * gone and the other can be retried. Decisions about recovery therefore need the code.
 */
export interface DisconnectionDetails {
  reason: DisconnectionReason
  message: string
  /** The socket's close code, or an HTTP status. */
  code: number
  timestamp: Date
}

export const disconnection = (
  reason: DisconnectionReason,
  message: string,
  code: number,
): DisconnectionDetails => ({
  reason,
  message,
  code,
  timestamp: new Date(),
})

/**
 * Turns a socket's close event into details. `because` prefers the text sent with the close and
 * uses the fallback when there is none; the normal close and the timeout have fixed messages.
 */
export function describeClose(close: Pick<CloseEvent, 'code' | 'reason' | 'wasClean'>): DisconnectionDetails {
  const { code, reason: text } = close
  const because = (reason: DisconnectionReason, fallback: string) =>
    disconnection(reason, text || fallback, code)
  switch (code) {
    case 1000:
      return disconnection('client_closed', 'Connection closed normally', code)
    case 1001:
    case 1006:
      return because('network_error', 'Network connection lost')
    case 1008:
    case 4001:
      // Timeouts and refused credentials share these two codes, so only the text separates them.
      // Code 4001 with `timeout` gives `timeout`; with `no token` it gives `authentication_error`.
      // The comparison is exact, including case.
      return text === 'timeout' || text === 'Authentication timeout'
        ? disconnection('timeout', 'Connection timed out', code)
        : because('authentication_error', 'Authentication failed')
    case 4401:
      return because('authentication_error', 'Session token expired')
    case 4403:
      return because('authentication_error', 'Session credentials rejected')
    case 4404:
      return because('server_closed', 'Session no longer exists')
    case 1013:
      return because('server_closed', 'Server busy, try again later')
    default:
      // For codes without a case, a completed closing handshake counts as the server's decision,
      // and anything else as a broken connection.
      return close.wasClean
        ? because('server_closed', 'Server closed connection')
        : because('connection_error', 'Connection closed unexpectedly')
  }
}

export const RECOVERY_OUTCOME = {
  REFRESH_AND_RETRY: 'refresh_and_retry',
  FORBIDDEN: 'forbidden',
  SESSION_GONE: 'session_gone',
  RETRY_LATER: 'retry_later',
  SESSION_NOT_OWNED: 'session_not_owned',
} as const
export type RecoveryOutcome = (typeof RECOVERY_OUTCOME)[keyof typeof RECOVERY_OUTCOME]

/**
 * One table for both transports, so that a close code and its matching HTTP status lead to the
 * same outcome. `SESSION_NOT_OWNED` has no row, so neither lookup returns it.
 */
const OUTCOMES = [
  { outcome: RECOVERY_OUTCOME.REFRESH_AND_RETRY, closeCode: 4401, statuses: [401] },
  { outcome: RECOVERY_OUTCOME.FORBIDDEN, closeCode: 4403, statuses: [403] },
  { outcome: RECOVERY_OUTCOME.SESSION_GONE, closeCode: 4404, statuses: [404] },
  { outcome: RECOVERY_OUTCOME.RETRY_LATER, closeCode: 1013, statuses: [429, 503] },
]

export const outcomeForCloseCode = (code: number): RecoveryOutcome | undefined =>
  OUTCOMES.find(({ closeCode }) => closeCode === code)?.outcome

/**
 * A missing status becomes 0, which matches no row. 503 gives `retry_later`, while 500 gives
 * undefined.
 */
export const outcomeForHttpStatus = (status = 0): RecoveryOutcome | undefined =>
  OUTCOMES.find(({ statuses }) => statuses.includes(status))?.outcome
