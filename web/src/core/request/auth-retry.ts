import { handleAuthDead } from './auth-dead'
import { authorizedCall } from './authorized'

/**
 * Runs a call that answers with a result record. A 401 refreshes the token and repeats the call once; a 403, a failed
 * refresh or a second 401 ends the session. The label names the call in the console.
 */
export const withAuthRetry = <T>(call: () => Promise<T>, label: string): Promise<T> =>
  authorizedCall(call, label, handleAuthDead)
