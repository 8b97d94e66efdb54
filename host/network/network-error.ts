const markers = [
  'ERR_INTERNET_DISCONNECTED',
  'ERR_NAME_NOT_RESOLVED',
  'ERR_NETWORK_CHANGED',
  'ERR_CONNECTION_REFUSED',
  'ERR_CONNECTION_RESET',
  'ERR_CONNECTION_TIMED_OUT',
  'ERR_ADDRESS_UNREACHABLE',
  'ENOTFOUND',
  'ECONNREFUSED',
  'ECONNRESET',
  'ETIMEDOUT',
  'EAI_AGAIN',
]

/** True if the request got no response (including a timeout), as opposed to being refused by the server. */
export function isNetworkError(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  if (['AbortError', 'TimeoutError', 'TimeLimitError'].includes(error.name)) return true
  const text = `${(error as NodeJS.ErrnoException).code ?? ''} ${error.message}`
  return markers.some((marker) => text.includes(marker)) || isNetworkError(error.cause)
}
