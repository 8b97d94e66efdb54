// Authenticated requests. The caller decides how to handle an expired login, since the sign-out uses these too.
import { repeatAfterRefresh } from '@common/repeat-after-refresh.ts'
import { currentAccessToken } from '@/core/access-token'
import { getClientId } from '@/core/hosts'
import { lowerCaseHeaders, type TransportResponse } from '@/core/http-message'
import { getHost } from '@/core/platform'
import { isAbortError, untilAborted } from './abort'
import { startCallReport } from './call-report'
import { takesAccessToken } from './origins'
import { refreshUserToken } from './token-refresh'
import { getTransport } from './transport'

/**
 * Sends one request and, on a 401, renews the token and sends it again. With `allowRefresh` false,
 * `refresh` gives false, so the 401 comes back as a plain response and `onAuthDead` is not called.
 */
export async function authorizedFetch(
  url: string,
  init: RequestInit,
  options: { allowRefresh: boolean; onAuthDead: () => void },
): Promise<TransportResponse> {
  const { allowRefresh, onAuthDead } = options
  const startReport = (isRepeat: boolean) =>
    startCallReport(url, init.method?.toUpperCase() ?? 'GET', isRepeat)
  let report = startReport(!allowRefresh)
  try {
    const response = await repeatAfterRefresh({
      send(isRepeat) {
        // Each attempt has its own report, so the first 401 of a repeated call is not reported,
        // and the repeat's duration leaves out the refresh.
        if (isRepeat) report = startReport(true)
        // `headersFor` runs anew for each attempt, so the repeat picks up the new token.
        return untilAborted(
          () =>
            getTransport().request(url, { ...init, headers: headersFor(url, init), credentials: 'include' }),
          init.signal,
        )
      },
      statusOf: ({ status }) => status,
      async refresh() {
        if (!allowRefresh) return false
        if (await untilAborted(refreshUserToken, init.signal)) return true
        // Throwing instead of returning false gives the caller an error, not the 401. The catch
        // below then reports it with status 0.
        onAuthDead()
        throw new Error('Unable to refresh user token')
      },
    })
    report.answered(response.status)
    return response
  } catch (error) {
    if (!isAbortError(error)) report.failed(error instanceof Error ? error : new Error(String(error)))
    throw error
  }
}

export async function authorizedCall<T>(
  call: () => Promise<T>,
  label: string,
  onAuthDead: () => void,
  onForbidden = onAuthDead,
): Promise<T> {
  let wasRepeated = false
  const result = await repeatAfterRefresh({
    send(isRepeat) {
      wasRepeated = isRepeat
      return call()
    },
    statusOf,
    refresh: refreshUserToken,
  })
  const status = statusOf(result)
  if (status === 401 && wasRepeated) console.error(`Still unauthorized after refresh: ${label}`)
  // A 401 is left here after a failed refresh or a failed repeat. A 403 after a repeat is only
  // returned, since the account has just renewed the token.
  if (status === 401) onAuthDead()
  else if (status === 403 && !wasRepeated) onForbidden()
  return result
}

/** The status of a result object, whichever field holds it. */
function statusOf(result: unknown): number | undefined {
  // The first field present wins: `{ status_code: 0, code: 401 }` gives 0. A null result gives
  // undefined.
  const record = (result ?? {}) as { status_code?: number; code?: number; error?: { httpStatus?: number } }
  return record.status_code ?? record.code ?? record.error?.httpStatus
}

function headersFor(url: string, init: RequestInit): Record<string, string> {
  // Small letters let `??=` find a caller's `Authorization` and keep it.
  const headers = lowerCaseHeaders(init.headers)
  headers['client-id'] ??= getClientId()
  const token = currentAccessToken()
  if (token && getHost() === 'desktop' && takesAccessToken(url)) headers.authorization ??= `Bearer ${token}`
  return headers
}
