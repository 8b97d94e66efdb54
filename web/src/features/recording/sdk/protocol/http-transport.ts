/*
 * Sends one protocol request with fetch and reduces the answer to the RawResponse that the base
 * class asks for. The body is read as text within the time limit, so the later steps work on a
 * string already in memory. How that text is parsed depends on which callback is used: data for a
 * success, problem for a failure.
 */
import { messageOf } from '@common/error-text.ts'
import { isWebPage } from '@common/is-web-page.ts'
import { parseJson } from '@common/parse-json.ts'
import { withTimeLimit } from '@common/time-limit.ts'
import { ScribeError, TransportError } from '../errors'
import { BaseTransport, webPageError, type RawResponse } from './base-transport'
import type { ProtocolRequest } from './transport'

/** Carries the session protocol over HTTP from the page. */
export class ProtocolHttpTransport extends BaseTransport {
  protected readonly labels = { retry: 'Retry attempt', failure: 'Network error' }

  destroy(): void {}

  protected async exchange(request: ProtocolRequest, headers: Record<string, string>): Promise<RawResponse> {
    const { url, method, isUpload = false } = request
    this.debug('[ZozivoZOV] HTTP Request:', { url, method, isUpload })
    // Cookies are left out only if an upload also sets attachAuth to false; on any other request
    // that flag changes nothing here.
    const init: RequestInit = {
      method,
      headers,
      body: bodyOf(request),
      credentials: isUpload && request.attachAuth === false ? 'omit' : 'include',
      keepalive: request.keepAlive ?? false,
    }
    const { response, text } = await withTimeLimit(
      timeLimitOf(request),
      async (signal) => {
        // The body is read inside the limited callback, so a response that stalls after its
        // headers still times out.
        const response = await fetch(url, { ...init, signal })
        return { response, text: await response.text() }
      },
      { signal: request.signal },
    ).catch((error: unknown) => {
      // A ScribeError keeps its own type and code; anything else becomes a TransportError.
      if (error instanceof ScribeError) throw error
      throw new TransportError(`Fetch failed: ${messageOf(error)}`, { url, method })
    })
    const { status, statusText } = response
    this.debug('[ZozivoZOV] HTTP Response:', { status, statusText })
    // Headers iterates with lower-case names, which the lookups below rely on.
    const responseHeaders = Object.fromEntries(response.headers)
    // A 204 has no body, and JSON.parse would throw on the empty text.
    const isJson = responseHeaders['content-type']?.includes('application/json') && status !== 204
    // Without this check, data would report an HTML page as a plain success.
    if (response.ok && isWebPage(text)) throw webPageError({ url, method })
    return {
      status,
      reason: statusText,
      headers: responseHeaders,
      succeeded: response.ok,
      data: () => (isJson ? JSON.parse(text) : { success: responseHeaders['etag'] ?? 'OK' }),
      problem: () => parseJson(text) ?? null,
    }
  }
}

/**
 * A stalled attempt must time out so that a retry can run. A link slower than 20 kB/s could never keep up
 * anyway.
 */
function timeLimitOf(request: ProtocolRequest): number {
  // Bytes divided by 20 give milliseconds at 20 kB/s: a blob of 1,000,000 bytes adds 50,000 ms,
  // which makes 80 s in all.
  return 30_000 + (request.uploadBlob?.size ?? 0) / 20
}

/**
 * A blob takes precedence over body. An undefined body sends nothing, while a null one is sent as
 * the JSON text null.
 */
function bodyOf(request: ProtocolRequest): BodyInit | null {
  const { uploadBlob, uploadFormFields, uploadFileFieldName = 'file', uploadFileName } = request
  if (!uploadBlob) return request.body === undefined ? null : JSON.stringify(request.body)
  if (!uploadFormFields) return uploadBlob
  const form = new FormData()
  for (const [name, value] of Object.entries(uploadFormFields)) form.append(name, value)
  form.append(uploadFileFieldName, uploadBlob, uploadFileName)
  return form
}
