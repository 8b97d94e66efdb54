/** True for a request that its caller aborted. */
export const isAbortError = (error: unknown): boolean => error instanceof Error && error.name === 'AbortError'

/** Rejects with an AbortError as soon as the signal aborts, even if the work itself can't be cancelled. */
export async function untilAborted<T>(work: () => Promise<T>, signal?: AbortSignal | null): Promise<T> {
  if (!signal) return work()
  const aborted = () => new DOMException('The request was aborted', 'AbortError')
  if (signal.aborted) throw aborted()
  let stop = () => {}
  const stopped = new Promise<never>((_, reject) => {
    stop = () => reject(aborted())
    signal.addEventListener('abort', stop, { once: true })
  })
  try {
    return await Promise.race([stopped, work()])
  } catch (error) {
    throw signal.aborted ? aborted() : error
  } finally {
    signal.removeEventListener('abort', stop)
  }
}
