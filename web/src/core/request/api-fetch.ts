import { currentAccessToken, getClientId } from '@/core/hosts'
import { lowerCaseHeaders, type TransportResponse } from '@/core/http-message'
import { getHost } from '@/core/platform'
import { isAbortError, untilAborted } from './abort'
import { handleAuthDead } from './auth-dead'
import { startCallReport } from './call-report'
import { takesAccessToken } from './origins'
import { refreshUserToken } from './token-refresh'
import { getTransport } from './transport'

/**
 * Calls one of the maker's services in the doctor's name. Every HTTP status is returned; callers test `ok`. A 401
 * refreshes the token once and repeats the call once.
 *
 * @throws when no answer came from the page's transport, when the token can't be refreshed, and an AbortError as soon
 * as the signal aborts. The desktop host answers a missing connection with status 0 instead.
 */
export async function apiFetch(
  target: string | { url: string },
  init: RequestInit = {},
  allowRefresh = true,
): Promise<TransportResponse> {
  const url = typeof target === 'string' ? target : target.url
  const report = startCallReport(url, init.method?.toUpperCase() ?? 'GET', !allowRefresh)
  try {
    const response = await untilAborted(
      () => getTransport().request(url, { ...init, headers: headersFor(url, init), credentials: 'include' }),
      init.signal,
    )
    if (response.status !== 401 || !allowRefresh) {
      report.answered(response.status)
      return response
    }
    if (!(await untilAborted(refreshUserToken, init.signal))) {
      handleAuthDead()
      throw new Error('Unable to refresh user token')
    }
  } catch (error) {
    if (!isAbortError(error)) report.failed(error instanceof Error ? error : new Error(String(error)))
    throw error
  }
  return apiFetch(target, init, false)
}

function headersFor(url: string, init: RequestInit): Record<string, string> {
  const headers = lowerCaseHeaders(init.headers)
  headers['client-id'] ??= getClientId()
  const token = currentAccessToken()
  if (token && getHost() === 'desktop' && takesAccessToken(url)) headers.authorization ??= `Bearer ${token}`
  return headers
}
