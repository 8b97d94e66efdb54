/*
 * Carries out one HTTP exchange under a time limit; the base class adds the token refresh and
 * retry around it, and each attempt gets a new limit.
 */
import { parseJson } from '@common/parse-json.ts'
import {
  extractErrorMessage,
  RefreshingTransport,
  TransportError,
  type TransportRequest,
  type TransportResponse,
} from './transport'

/** Sends requests with the page's `fetch`, cookies included. */
export class ScribeHttpTransport extends RefreshingTransport {
  protected async exchange(request: TransportRequest): Promise<TransportResponse> {
    const limit = new AbortController()
    const body = this.bodyOf(request)
    const timer = setTimeout(() => limit.abort(), this.timeLimitOf(request, body))
    try {
      const response = await fetch(request.url, {
        method: request.method,
        headers: this.headersOf(request),
        body: body ?? null,
        credentials: 'include',
        signal: limit.signal,
      })
      const data = await readBody(response, limit.signal)
      // The base class reads the status from this error to recognise a 401.
      if (!response.ok)
        throw new TransportError(extractErrorMessage(data, response.statusText), response.status, data)
      return { status: response.status, data, headers: Object.fromEntries(response.headers) }
    } finally {
      // Cleared only here so that the limit also covers reading the body.
      clearTimeout(timer)
    }
  }
}

async function readBody(response: Response, signal: AbortSignal): Promise<unknown> {
  const text = await response.text()
  // Rejects a body whose time ran out while it was read.
  signal.throwIfAborted()
  return response.headers.get('content-type')?.includes('application/json') ? parseJson(text) : text
}
