/** The download has to have started before its URL goes. */
const REVOKE_AFTER_MS = 120_000

/** Offers a file in memory for saving, as a download. */
export function saveBlob(blob: Blob, fileName: string): void {
  const href = URL.createObjectURL(blob)
  Object.assign(document.createElement('a'), { href, download: fileName }).click()
  setTimeout(() => URL.revokeObjectURL(href), REVOKE_AFTER_MS)
}
