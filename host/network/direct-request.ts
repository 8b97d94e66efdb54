import { Readable } from 'node:stream'
import { net, type IncomingMessage } from 'electron'

export interface DirectRequest {
  url: string
  method?: string
  headers?: HeadersInit
  body?: string | Uint8Array | null
  signal?: AbortSignal
  /** Sends the session's cookies along. */
  cookies?: boolean
  /**
   * "none" returns the redirect response itself, for requests whose body must not be forwarded. "same-origin" does that
   * only for a cross-origin redirect, and "same-origin-or-fail" throws for one.
   */
  redirects?: 'follow' | 'none' | 'same-origin' | 'same-origin-or-fail'
}

interface Redirect {
  method: string
  url: string
}

const maxRedirects = 20
/** The network stack sets these headers itself and rejects them from callers. */
const stackHeaders = /^(host|connection|content-length|keep-alive|transfer-encoding|te|trailer|upgrade)$/
const secretHeaders = ['auth', 'authorization', 'cookie']

/**
 * Sends a request from the host directly, bypassing the header proxy. The doctor's token is not added: a caller that
 * needs it sets the "auth" header. Redirects are followed here, so that credentials can be stripped when the origin
 * changes.
 */
export async function sendDirect(request: DirectRequest): Promise<Response> {
  const headers = new Headers(request.headers)
  let { url, method = 'GET', body = null } = request
  for (let hops = 0; ; hops++) {
    const result = await sendOnce({ ...request, url, method, headers, body })
    if (!result.redirect || request.redirects === 'none') return result.response
    if (hops === maxRedirects) throw new Error(`${withoutQuery(url)} redirects without end`)
    const next = new URL(result.redirect.url, url)
    if (next.origin !== new URL(url).origin) {
      if (request.redirects === 'same-origin') return result.response
      if (request.redirects === 'same-origin-or-fail')
        throw new Error(`${withoutQuery(url)} redirects to another origin`)
      for (const name of secretHeaders) headers.delete(name)
    }
    if (result.redirect.method !== method) {
      body = null
      headers.delete('content-type')
    }
    method = result.redirect.method
    url = next.href
  }
}

/** URLs are logged without their query, which can carry credentials. */
export function withoutQuery(url: string): string {
  return url.split(/[?#]/, 1)[0]!
}

type SendResult = { response: Response; redirect: Redirect | null }

function sendOnce(
  request: DirectRequest & { url: string; method: string; headers: Headers },
): Promise<SendResult> {
  const { url, method, headers, body, signal } = request
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted()
    const origin = headers.get('origin')
    const outgoing = net.request({
      url,
      method,
      redirect: 'manual',
      credentials: request.cookies ? 'include' : 'omit',
      bypassCustomProtocolHandlers: true,
      // What is only for this doctor is about patients, and Chromium's cache is not encrypted.
      ...(headers.has('auth') && { cache: 'no-store' }),
      ...(origin && origin !== 'null' && { origin }),
    })
    headers.forEach((value, name) => {
      if (!stackHeaders.test(name)) outgoing.setHeader(name, value)
    })
    const stop = () => {
      reject(signal!.reason as Error)
      outgoing.abort()
    }
    signal?.addEventListener('abort', stop, { once: true })
    // Never removed: the request can still emit an error while the response body streams.
    outgoing.on('error', reject)
    // An exception in an event listener would go unhandled, and the promise would never settle.
    const resolveWith = (read: () => SendResult) => {
      try {
        resolve(read())
      } catch (error) {
        reject(error)
        outgoing.abort()
      }
    }
    outgoing.on('redirect', (status, nextMethod, nextUrl, responseHeaders) =>
      resolveWith(() => ({
        response: new Response(null, { status, headers: toHeaders(responseHeaders) }),
        redirect: { method: nextMethod, url: nextUrl },
      })),
    )
    outgoing.on('response', (incoming) => {
      const stream = incoming as unknown as Readable
      // Electron keeps the connection of an unread response open, and connections per host are limited.
      stream.once('close', () => {
        if (!stream.readableEnded) outgoing.abort()
      })
      resolveWith(() => ({ response: toResponse(incoming, method), redirect: null }))
    })
    // Sent in one piece, so that Content-Length is set.
    if (body) outgoing.end(Buffer.from(body))
    else outgoing.end()
  })
}

function toResponse(incoming: IncomingMessage, method: string): Response {
  const stream = incoming as unknown as Readable
  const status = incoming.statusCode
  const hasBody = method !== 'HEAD' && ![204, 205, 304].includes(status)
  if (!hasBody) stream.resume()
  return new Response(hasBody ? (Readable.toWeb(stream) as ReadableStream) : null, {
    status,
    statusText: asHeaderText(incoming.statusMessage),
    headers: toHeaders(incoming.headers),
  })
}

function toHeaders(record: Record<string, string | string[]>): Headers {
  const headers = new Headers()
  for (const [name, value] of Object.entries(record))
    for (const one of [value].flat()) headers.append(name, asHeaderText(one))
  return headers
}

/** Electron decodes headers as UTF-8 (a Hindi file name, say), but `Response` only accepts Latin-1. */
const asHeaderText = (text: string) => text.replaceAll(/[\u{100}-\u{10ffff}]+/gu, encodeURIComponent)
