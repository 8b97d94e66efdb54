let stamp = Date.now()

/** Images of the letterhead are downloaded again from now on. */
export function resetCacheBuster(): void {
  stamp = Date.now()
}

/** A stored image keeps its address when it is replaced, so each address carries the time of the last change. */
export const withCacheBuster = (url: string) => `${url}${url.includes('?') ? '&' : '?'}t=${stamp}`
