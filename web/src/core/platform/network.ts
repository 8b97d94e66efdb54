import { hostMember } from './bridge'

export interface HostRequestInit {
  method?: string
  headers?: HeadersInit
  /** Texts only; files can't be sent through the host. */
  body?: BodyInit | null
}

/** Status 0 means that no answer came; `json` then rejects, since there is nothing to read. */
export interface HostResponse {
  ok: boolean
  status: number
  json(): Promise<unknown>
  text(): Promise<string>
}

export interface NetworkAdapter {
  /** Sends through the host. There is no fallback: a page without a host uses its own HTTP client. */
  request(url: string, init?: HostRequestInit): Promise<HostResponse>
}

export const network: NetworkAdapter = {
  async request(url, init = {}) {
    const send = hostMember('networkApi', 'request')
    if (!send)
      throw new Error(
        "The host's network bridge is not available: this page was opened outside the desktop app",
      )
    const answer = await send({
      url,
      method: init.method?.toUpperCase() ?? 'GET',
      headers: plainHeaders(init.headers),
      body: textOf(init.body),
      retry: false,
      nalvoHost: '',
    })
    // Other embedding hosts may answer a body that is parsed already.
    const body: unknown = answer.body
    return {
      ok: answer.ok,
      status: answer.status,
      json: async () => (typeof body === 'string' ? (JSON.parse(body) as unknown) : body),
      text: async () => (typeof body === 'string' ? body : JSON.stringify(body)),
    }
  },
}

function plainHeaders(headers: HeadersInit = {}): Record<string, string> {
  if (headers instanceof Headers || Array.isArray(headers)) return Object.fromEntries(headers)
  return { ...headers }
}

/** The bridge carries texts only; a file would arrive as the words "[object Blob]". */
function textOf(body: HostRequestInit['body']): string | null {
  if (body === undefined || body === null) return null
  if (typeof body === 'string' || body instanceof URLSearchParams) return body.toString()
  throw new TypeError("Only texts can be sent through the host: send files with the page's own fetch")
}
