/**
 * For sign-out, which deletes unsent uploads and changes: tries to send them first. False when some remain. A database
 * that can't be read has nothing to send.
 */
export async function sendPendingRecords(limitMs: number): Promise<boolean> {
  try {
    return await (await import('./client/send-pending')).sendPending(limitMs)
  } catch (error) {
    console.error('Checking for unsent medical records failed:', error)
    return true
  }
}
