/**
 * Lets concurrent callers share one run of the same work.
 *
 *     const startServer = singleFlight(async () => { … })
 *     await Promise.all([startServer(), startServer()]) // runs once
 *
 * The run is forgotten when it settles, so a later call starts a new one, even after a failure.
 */
export function singleFlight<T>(work: () => Promise<T>): (() => Promise<T>) & { running(): boolean } {
  let current: Promise<T> | null = null
  const call = () => {
    if (current) return current
    const run = (async () => work())().finally(() => {
      if (current === run) current = null
    })
    current = run
    return run
  }
  return Object.assign(call, { running: () => current !== null })
}

/** The same, with one run for each key: `const load = singleFlightByKey((id) => fetchSession(id))`. */
export function singleFlightByKey<K, T>(
  work: (key: K) => Promise<T>,
): ((key: K) => Promise<T>) & { running(key: K): boolean } {
  const runs = new Map<K, Promise<T>>()
  const call = (key: K) => {
    const current = runs.get(key)
    if (current) return current
    const run = (async () => work(key))().finally(() => {
      if (runs.get(key) === run) runs.delete(key)
    })
    runs.set(key, run)
    return run
  }
  return Object.assign(call, { running: (key: K) => runs.has(key) })
}
