import { followRecordings } from './recording-events'

/** This page's recordings, each from its start until the end-session request completes. */
const live = new Map<string, () => void>()

const lockOf = (sessionId: string) => `nalvoscribe-recording:${sessionId}`

// Web Locks exist only in a secure context.
const locks = () => navigator.locks as LockManager | undefined

/** Keeps the stored session in sync with its recording, and stops other windows from finishing it. */
export function holdRecording(sessionId: string): void {
  releaseRecording(sessionId)
  const stopFollowing = followRecordings()
  let unlock = () => {}
  const held = new Promise<void>((resolve) => (unlock = resolve))
  locks()
    ?.request(lockOf(sessionId), () => held)
    .catch((error: unknown) => console.error('The recording could not be marked as running:', error))
  live.set(sessionId, () => {
    stopFollowing()
    unlock()
  })
}

/** Whether a recorder of this page is running for the session. */
export const isRecordedHere = (sessionId: string) => live.has(sessionId)

export function releaseRecording(sessionId: string): void {
  live.get(sessionId)?.()
  live.delete(sessionId)
}

/** Runs the work once no window is recording the session. */
export async function whenNotRecorded<T>(sessionId: string, work: () => Promise<T>): Promise<T> {
  const followed = async () => {
    const stopFollowing = followRecordings()
    try {
      return await work()
    } finally {
      stopFollowing()
    }
  }
  return locks()?.request(lockOf(sessionId), followed) ?? followed()
}
