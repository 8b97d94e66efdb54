/**
 * The service files a request under whoever is the session's patient when it arrives. So work for a patient and the
 * removal of that patient never overlap: the removal waits for running work, and no work starts during it.
 */
const running = new Set<{ sessionId: string; done: Promise<unknown> }>()
const removing = new Set<string>()

/** Starts the work synchronously. Resolves to null, without running it, while the patient is being removed. */
export async function withPatientLocked<T>(sessionId: string, work: () => Promise<T>): Promise<T | null> {
  if (removing.has(sessionId)) return null
  const job = { sessionId, done: work() }
  running.add(job)
  return job.done.finally(() => running.delete(job))
}

/** For long work under the lock, which had better stop before it writes for a patient whom the doctor has replaced. */
export const isPatientLeaving = (sessionId: string): boolean => removing.has(sessionId)

export async function withPatientRemoval<T>(sessionId: string, remove: () => Promise<T>): Promise<T> {
  removing.add(sessionId)
  try {
    await Promise.allSettled([...running].filter((job) => job.sessionId === sessionId).map((job) => job.done))
    return await remove()
  } finally {
    removing.delete(sessionId)
  }
}
