import type { LocalRecord } from './schema'

/** One object URL per stored image: making one is a blocking call to the browser process. */
const urls = new Map<string, { thumbnailId: string | undefined; url: string }>()

export function thumbnailUrlOf({ documentID, thumbnail, thumbnailBlob, thumbnailId }: LocalRecord) {
  const known = urls.get(documentID)
  if (known && thumbnailBlob && known.thumbnailId === thumbnailId) return known.url
  releaseThumbnailUrl(documentID)
  if (!thumbnailBlob) return thumbnail
  const url = URL.createObjectURL(thumbnailBlob)
  urls.set(documentID, { thumbnailId, url })
  return url
}

const BUDGET_MS = 25

/**
 * Returns a URL getter for one list. Creating object URLs for thousands of images would freeze the page for a
 * second, so once the time budget is used up, the rest of the list gets the service's links.
 */
export function thumbnailUrlsForList(): (row: LocalRecord) => string | undefined {
  const deadline = performance.now() + BUDGET_MS
  return (row) =>
    row.thumbnail && !urls.has(row.documentID) && performance.now() > deadline
      ? row.thumbnail
      : thumbnailUrlOf(row)
}

export function releaseThumbnailUrl(documentID: string): void {
  const known = urls.get(documentID)
  if (!known) return
  URL.revokeObjectURL(known.url)
  urls.delete(documentID)
}
