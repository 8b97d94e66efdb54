import { handleAuthDead, handleForbidden } from './auth-dead'
import { authorizedCall } from './authorized'

/**
 * Runs a call that returns a result object. A 401 refreshes the token and retries once; a failed refresh or a second 401
 * ends the login. The label identifies the call in logs.
 */
export const withAuthRetry = <T>(call: () => Promise<T>, label: string): Promise<T> =>
  authorizedCall(call, label, handleAuthDead, () => void handleForbidden())
