/**
 * Runs at most `max` jobs at once; the others wait in order of arrival.
 *
 *     const limit = concurrencyLimit(6)
 *     await Promise.all(urls.map((url) => limit(() => fetch(url))))
 */
export function concurrencyLimit(max: number): <T>(job: () => Promise<T>) => Promise<T> {
  const waiting: (() => void)[] = []
  let running = 0
  return async (job) => {
    if (running < max) running++
    else await new Promise<void>((start) => waiting.push(start))
    try {
      return await job()
    } finally {
      // The slot goes straight to the next job, so that a newcomer can't take it first.
      const next = waiting.shift()
      if (next) next()
      else running--
    }
  }
}
