/** The part of a response that callers use, whichever transport sent the request. */
export interface TransportResponse {
  /** 0 means that there was no response; `json` then rejects. */
  status: number
  /** True from 200 to 299. */
  ok: boolean
  json(): Promise<unknown>
  text(): Promise<string>
}

/** Wraps a response that came as a message. Its body is a string or an already parsed value. */
export const toResponse = (status: number, body: unknown): TransportResponse => ({
  status,
  ok: status >= 200 && status <= 299,
  json: async () =>
    typeof body === 'string' || body === undefined ? (JSON.parse(body ?? '') as unknown) : body,
  text: async () => (typeof body === 'string' ? body : (JSON.stringify(body) ?? '')),
})

/** Converts any form of headers to a plain map, keeping the case of their names. */
export function plainHeaders(headers: HeadersInit = {}): Record<string, string> {
  if (headers instanceof Headers || Array.isArray(headers)) return Object.fromEntries(headers)
  return { ...headers }
}

/** Lower-cases header names to remove duplicates. */
export function lowerCaseHeaders(headers?: HeadersInit): Record<string, string> {
  return Object.fromEntries(
    Object.entries(plainHeaders(headers)).map(([name, value]) => [name.toLowerCase(), value]),
  )
}
