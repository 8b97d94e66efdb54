import type { TransportResponse } from '@/core/http-message'
import { handleAuthDead } from './auth-dead'
import { authorizedFetch } from './authorized'

/**
 * An authenticated request to one of the maker's services. Every HTTP status is returned; callers test `ok`. A 401
 * refreshes the token once and retries once.
 *
 * @throws when the page's transport gets no response, when the token can't be refreshed, and an AbortError as soon
 * as the signal aborts. The desktop host reports a network error as status 0 instead.
 */
export function apiFetch(
  target: string | { url: string },
  init: RequestInit = {},
  allowRefresh = true,
): Promise<TransportResponse> {
  const url = typeof target === 'string' ? target : target.url
  return authorizedFetch(url, init, { allowRefresh, onAuthDead: handleAuthDead })
}
