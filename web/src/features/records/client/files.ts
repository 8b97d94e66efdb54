import { withTimeLimit } from '@common/time-limit.ts'
import { NalvoCareApiError } from './errors'

const DOWNLOAD_LIMIT_MS = 300_000

/** Plain http. A URL parser skips leading spaces and doesn't need the slashes, so neither does this. */
export const isInsecureLink = (url: string): boolean => /^\s*http:/i.test(url)

/**
 * Downloads a record's file or thumbnail, without token or cookies. An error page is never mistaken for the
 * file.
 */
export async function fetchRecordFile(url: string, limitMs = DOWNLOAD_LIMIT_MS): Promise<Blob> {
  if (isInsecureLink(url)) throw new NalvoCareApiError('Failed to fetch file: its link is insecure (http)')
  return withTimeLimit(limitMs, async (signal) => {
    const response = await fetch(url, { credentials: 'omit', signal })
    if (!response.ok) throw new NalvoCareApiError(`Failed to fetch file: ${response.status}`, response.status)
    return response.blob()
  })
}

const THUMBNAIL_SIDE = 320

/** A small JPEG of an image; null for anything else, and for an image that can't be decoded. */
export async function makeThumbnail(blob: Blob): Promise<Blob | null> {
  if (!blob.type.startsWith('image/')) return null
  try {
    const image = await createImageBitmap(blob)
    const scale = Math.min(1, THUMBNAIL_SIDE / Math.max(image.width, image.height))
    const scaled = (side: number) => Math.max(1, Math.round(side * scale))
    const canvas = new OffscreenCanvas(scaled(image.width), scaled(image.height))
    const context = canvas.getContext('2d')!
    // JPEG has no transparency and would turn it black.
    context.fillStyle = 'white'
    context.fillRect(0, 0, canvas.width, canvas.height)
    context.drawImage(image, 0, 0, canvas.width, canvas.height)
    image.close()
    return await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.7 })
  } catch {
    return null
  }
}
