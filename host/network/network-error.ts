/** What Chromium and Node say when a request got no answer. */
const names = /net::ERR_|\b(ENOTFOUND|ECONNREFUSED|ECONNRESET|ETIMEDOUT|EAI_AGAIN)\b/

/** True if the request got no response (including a timeout), as opposed to being refused by the server. */
export function isNetworkError(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  if (['AbortError', 'TimeoutError', 'TimeLimitError'].includes(error.name)) return true
  return (
    names.test(`${(error as NodeJS.ErrnoException).code ?? ''} ${error.message}`) ||
    isNetworkError(error.cause)
  )
}
