import type { TransportResponse } from '@/core/http-message'
import { handleAuthDead } from './auth-dead'
import { authorizedFetch } from './authorized'

/**
 * An authenticated request to one of the maker's services. Every HTTP status is returned; callers test `ok`. A 401
 * refreshes the token once and repeats the call once.
 *
 * @throws when no answer came from the page's transport, when the token can't be refreshed, and an AbortError as soon
 * as the signal aborts. The desktop host answers a missing connection with status 0 instead.
 */
export function apiFetch(
  target: string | { url: string },
  init: RequestInit = {},
  allowRefresh = true,
): Promise<TransportResponse> {
  const url = typeof target === 'string' ? target : target.url
  return authorizedFetch(url, init, { allowRefresh, onAuthDead: handleAuthDead })
}
