/**
 * Discarded sessions that are still open on the service, for example because the app was offline. Their audio
 * is still on this computer, and must not be mistaken for an interrupted recording and uploaded.
 */
import { getStorage } from '@/core/platform'
import { withAuthRetry } from '@/core/request'
import { scribeService } from './scribe-service'

const KEY = 'nalvoscribe.pending_session_cancels'

const readPending = () => getStorage().local.get(KEY)?.split(' ') ?? []

function setPending(sessionId: string, isPending: boolean): void {
  const { local } = getStorage()
  const ids = [...readPending().filter((id) => id !== sessionId), ...(isPending ? [sessionId] : [])]
  try {
    if (ids.length) local.set(KEY, ids.join(' '))
    else local.remove(KEY)
  } catch (error) {
    console.error('A discarded session could not be noted:', error)
  }
}

export const hasPendingCancel = (sessionId: string) => readPending().includes(sessionId)

/** Never throws: a failed cancel is retried by `repeatPendingCancels`. */
export async function cancelAtService(sessionId: string): Promise<void> {
  setPending(sessionId, true)
  try {
    const answer = await withAuthRetry(() => scribeService.cancelSession(sessionId), 'cancel session')
    if (answer.success || answer.status_code === 404) setPending(sessionId, false)
  } catch (error) {
    console.error('The session could not be cancelled at the service:', error)
  }
}

export async function repeatPendingCancels(): Promise<void> {
  await Promise.all(readPending().map(cancelAtService))
}
