/** What callers use of an answer, whichever way the request left the page. */
export interface TransportResponse {
  /** 0 means that no answer came; `json` then rejects, since there is nothing to read. */
  status: number
  /** True from 200 to 299. */
  ok: boolean
  json(): Promise<unknown>
  text(): Promise<string>
}

/** An answer that came as a message, whose body may be a text or a value that is parsed already. */
export const toResponse = (status: number, body: unknown): TransportResponse => ({
  status,
  ok: status >= 200 && status <= 299,
  json: async () =>
    typeof body === 'string' || body === undefined ? (JSON.parse(body ?? '') as unknown) : body,
  text: async () => (typeof body === 'string' ? body : (JSON.stringify(body) ?? '')),
})

/** Any form in which headers are given, as a plain map. Names stay as they were written. */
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
