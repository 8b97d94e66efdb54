import { withTimeLimit } from '@common/time-limit.ts'

const REUSED_FOR_MS = 4 * 3_600_000

let stamp = Date.now()

/** Forces the letterhead images to be downloaded again. */
export function resetCacheBuster(): void {
  stamp = Date.now()
}

/**
 * A stored image keeps its URL when it is replaced, so each URL carries the time of the last change. It is renewed every
 * few hours, since nothing tells of a change on another computer.
 */
export function withCacheBuster(url: string): string {
  if (Date.now() - stamp > REUSED_FOR_MS) resetCacheBuster()
  return `${url}${url.includes('?') ? '&' : '?'}t=${stamp}`
}

const CHECK_LIMIT_MS = 2000
/** By URL: the time and size of the image when it was last checked. */
const versions = new Map<string, string>()

/**
 * Call before a letterhead goes on paper. Checks whether the images that were printed before have been replaced, and never
 * throws. Without the storage's headers, a change shows only after `REUSED_FOR_MS`.
 */
export async function renewReplacedImages(): Promise<void> {
  await Promise.all(Array.from(versions.keys(), checkVersion))
}

/** The URL for an image that goes on paper. */
export function printedImageUrl(url: string): string {
  // Nothing waits for the first check, as the page has no older copy yet
  if (!versions.has(url)) void checkVersion(url)
  return withCacheBuster(url)
}

async function checkVersion(url: string): Promise<void> {
  const response = await withTimeLimit(CHECK_LIMIT_MS, (signal) =>
    fetch(url, { cache: 'no-store', credentials: 'omit', signal }),
  ).catch(() => null)
  void response?.body?.cancel()
  if (!response?.ok) return
  const version = ['last-modified', 'content-length'].map((name) => response.headers.get(name)).join()
  if ((versions.get(url) ?? version) !== version) resetCacheBuster()
  versions.set(url, version)
}
