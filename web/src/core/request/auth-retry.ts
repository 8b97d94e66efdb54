import { handleAuthDead } from './auth-dead'
import { refreshUserToken } from './token-refresh'

/** The status of a result record, in whichever of its forms it stands there. */
export function statusOf(result: unknown): number | undefined {
  const record = (result ?? {}) as { status_code?: number; code?: number; error?: { httpStatus?: number } }
  return record.status_code ?? record.code ?? record.error?.httpStatus
}

/**
 * Runs a call that answers with a result record. A 401 refreshes the token and repeats the call, once; what can't be
 * mended that way ends the session. The label names the call in the console.
 */
export async function withAuthRetry<T>(call: () => Promise<T>, label: string): Promise<T> {
  const first = await call()
  const status = statusOf(first)
  if (status === 403) handleAuthDead()
  if (status !== 401) return first
  if (!(await refreshUserToken())) {
    handleAuthDead()
    return first
  }
  const second = await call()
  if (statusOf(second) === 401) {
    console.error(`Still unauthorized after refresh: ${label}`)
    handleAuthDead()
  }
  return second
}
