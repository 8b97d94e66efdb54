/**
 * Discarded sessions that are still open on the service, for example because the app was offline. Their audio
 * is still on this computer, and must not be mistaken for an interrupted recording and uploaded.
 */
import { isRecord } from '@common/is-record.ts'
import { parseJson } from '@common/parse-json.ts'
import { getStorage } from '@/core/platform'
import { isSignedInOwner, keepAfterSignOut, signedInOwner, withAuthRetry } from '@/core/request'
import { sessionOf } from '@/core/store'
import { eraseLocalAudio } from './local-audio-store'
import { scribeService } from '../scribe-service'

const KEY = 'nalvoscribe.pending_session_cancels'

// The audio outlives a sign-out, so this has to as well.
keepAfterSignOut(KEY)

/** The doctor of each session, by session id, in an object if the session had been ended when it was discarded. */
export function pendingCancels(): Map<string, unknown> {
  const text = getStorage().local.get(KEY) ?? ''
  const stored = parseJson(text)
  if (isRecord(stored)) return new Map(Object.entries(stored))
  // Earlier builds stored the signed-in doctor's session ids, separated by spaces.
  return new Map(text ? text.split(' ').map((sessionId) => [sessionId, signedInOwner()]) : [])
}

function setPending(sessionId: string, isPending: boolean): void {
  const { local } = getStorage()
  const pending = pendingCancels()
  if (!isPending) pending.delete(sessionId)
  else if (!pending.has(sessionId)) {
    const doctor = signedInOwner()
    const { user_status, error } = sessionOf(sessionId) ?? {}
    // The service has the recording, and only its notes have not come
    const wasEnded = user_status === 'commit' || error?.code === 'processing_failed'
    pending.set(sessionId, wasEnded ? { doctor } : doctor)
  }
  if (pending.size) local.set(KEY, JSON.stringify(Object.fromEntries(pending)))
  else local.remove(KEY)
}

export const hasPendingCancel = (sessionId: string) => pendingCancels().has(sessionId)

/** Never throws: a failed cancel is retried by `repeatPendingCancels`. */
export async function cancelAtService(sessionId: string, options?: { keepAlive: boolean }): Promise<void> {
  setPending(sessionId, true)
  try {
    const response = await withAuthRetry(
      () => scribeService.cancelSession(sessionId, options),
      'cancel session',
    )
    if (!response.success && response.status_code !== 404) return
    setPending(sessionId, false)
    void eraseLocalAudio(sessionId)
  } catch (error) {
    console.error('The session could not be cancelled at the service:', error)
  }
}

/** Skips other doctors' sessions: the service would answer 404, which counts as cancelled. */
export async function repeatPendingCancels(): Promise<void> {
  const own = [...pendingCancels()].filter(([, stored]) =>
    isSignedInOwner(isRecord(stored) ? stored['doctor'] : stored),
  )
  await Promise.all(
    own.map(async ([sessionId, stored]) => {
      const isUsed = !isRecord(stored) && (await wasEndedElsewhere(sessionId))
      if (isUsed === false) return cancelAtService(sessionId)
      if (!isUsed) return
      setPending(sessionId, false)
      void eraseLocalAudio(sessionId)
    }),
  )
}

/** Whether another computer has recorded into the session since. Null if that can't be found out now. */
async function wasEndedElsewhere(sessionId: string): Promise<boolean | null> {
  const response = await withAuthRetry(
    () => scribeService.getSessionDetails(sessionId, false, 'v2'),
    'get discarded session',
  ).catch(() => null)
  if (response?.ok) return response.data?.['user_status'] === 'commit'
  return response?.status_code === 404 ? false : null
}
