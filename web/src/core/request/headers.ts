/** Any form in which headers are given, as a plain map. Names stay as they were written. */
export function plainHeaders(headers: HeadersInit = {}): Record<string, string> {
  if (headers instanceof Headers || Array.isArray(headers)) return Object.fromEntries(headers)
  return { ...headers }
}

/** The same with names in small letters, so that none stands there twice. */
export function lowerCaseHeaders(headers?: HeadersInit): Record<string, string> {
  return Object.fromEntries(
    Object.entries(plainHeaders(headers)).map(([name, value]) => [name.toLowerCase(), value]),
  )
}
