const REUSED_FOR_MS = 4 * 3_600_000

let stamp = Date.now()

/** Forces the letterhead images to be downloaded again. */
export function resetCacheBuster(): void {
  stamp = Date.now()
}

/**
 * A stored image keeps its URL when it is replaced, so each URL carries the time of the last change. Nothing tells of a
 * change on another computer, and this page may stay open for weeks.
 */
export function withCacheBuster(url: string): string {
  if (Date.now() - stamp > REUSED_FOR_MS) resetCacheBuster()
  return `${url}${url.includes('?') ? '&' : '?'}t=${stamp}`
}
