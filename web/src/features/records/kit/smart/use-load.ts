import { useEffect, useEffectEvent, useState } from 'react'
import { Listeners } from '@common/listeners.ts'

export interface Load<T> {
  status: 'idle' | 'loading' | 'loaded' | 'error'
  data: T | null
}

const start = (key: string | null) =>
  ({ key, status: key === null ? 'idle' : 'loading', data: null }) as const

const retries = new Listeners()

/** Repeats what has failed to load and is still open. */
export const retryFailedLoads = (): void => retries.emit()

export function useRetry(retry: () => void): void {
  const latest = useEffectEvent(retry)
  useEffect(() => retries.add(() => latest()), [])
}

/** Runs `load` for each new key. What another key has loaded is never shown, not even for one render. */
export function useLoad<T>(key: string | null, load: (signal: AbortSignal) => Promise<T>): Load<T> {
  const [state, setState] = useState<Load<T> & { key: string | null }>(start(key))
  if (state.key !== key) setState(start(key))
  const [attempt, setAttempt] = useState(0)
  useRetry(() => {
    if (state.status !== 'error') return
    setState(start(key))
    setAttempt(attempt + 1)
  })

  const run = useEffectEvent(async (signal: AbortSignal) => load(signal))
  useEffect(() => {
    if (key === null) return undefined
    const loading = new AbortController()
    const settle = (outcome: Load<T>) => loading.signal.aborted || setState({ key, ...outcome })
    run(loading.signal).then(
      (data) => settle({ status: 'loaded', data }),
      () => settle({ status: 'error', data: null }),
    )
    return () => loading.abort()
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another attempt loads again
  }, [key, attempt])

  return state.key === key ? state : start(key)
}
