import { withTimeLimit } from '@common/time-limit.ts'
import { toast } from '@/core/ui'

const CHECK_LIMIT_MS = 5000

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

/** For an expired login, which can send nothing: tells the doctor what a sign-out would delete. True if it did. */
export async function warnOfPendingRecords(): Promise<boolean> {
  const check = async () => (await import('./client/send-pending')).hasPendingRows()
  if (!(await withTimeLimit(CHECK_LIMIT_MS, check).catch(() => false))) return false
  toast.error('Your session has expired, and some medical record changes have not been sent.', {
    id: 'expired-with-unsent-records',
    description: 'Log out, log in again, and repeat your latest uploads and changes.',
    untilDismissed: true,
  })
  return true
}
