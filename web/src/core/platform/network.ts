import { plainHeaders, toResponse, type TransportResponse } from '../http-message'
import { hostMember } from './bridge'

interface HostRequestInit {
  method?: string
  headers?: HeadersInit
  /** Strings only; files can't be sent through the host. */
  body?: BodyInit | null
}

export interface NetworkAdapter {
  /** Sends through the host. There is no fallback: a page without a host uses its own HTTP client. */
  request(url: string, init?: HostRequestInit): Promise<TransportResponse>
}

export const network: NetworkAdapter = {
  async request(url, init = {}) {
    const send = hostMember('networkApi', 'request')
    if (!send)
      throw new Error(
        "The host's network bridge is not available: this page was opened outside the desktop app",
      )
    const response = await send({
      url,
      method: init.method?.toUpperCase() ?? 'GET',
      headers: plainHeaders(init.headers),
      body: textOf(init.body),
      retry: false,
      nalvoHost: '',
    })
    return toResponse(response.status, response.body)
  },
}

/** The bridge carries strings only; a file would arrive as "[object Blob]". */
function textOf(body: HostRequestInit['body']): string | null {
  if (body === undefined || body === null) return null
  if (typeof body === 'string' || body instanceof URLSearchParams) return body.toString()
  throw new TypeError("Only texts can be sent through the host: send files with the page's own fetch")
}
