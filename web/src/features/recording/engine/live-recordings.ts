import { followRecordings } from './recording-events'

/** The recordings of this page, each from its start until the end of its session is answered. */
const live = new Map<string, () => void>()

const lockOf = (sessionId: string) => `nalvoscribe-recording:${sessionId}`

// Pages outside a secure context have none.
const locks = () => navigator.locks as LockManager | undefined

/** Keeps the session's record in step with its recording, and other windows from finishing it. */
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
