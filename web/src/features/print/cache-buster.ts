let stamp = Date.now()

/** Forces the letterhead images to be downloaded again. */
export function resetCacheBuster(): void {
  stamp = Date.now()
}

/** A stored image keeps its URL when it is replaced, so each URL carries the time of the last change. */
export const withCacheBuster = (url: string) => `${url}${url.includes('?') ? '&' : '?'}t=${stamp}`
