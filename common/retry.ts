import { sleep } from './sleep.ts'

export interface RetryOptions {
  /** The maximum number of attempts, including the first. */
  attempts: number
  /** The delay before each retry: one number, or one per retry (the last one repeats). */
  delayMs: number | readonly number[]
  /** Whether to retry after this error. By default every error is retried. */
  shouldRetry?: (error: unknown, attempt: number) => boolean
  signal?: AbortSignal | undefined
}

/** Runs the work until it succeeds, the attempts run out, or `shouldRetry` returns false. */
export async function retry<T>(work: (attempt: number) => Promise<T>, options: RetryOptions): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await work(attempt)
    } catch (error) {
      const wanted = options.shouldRetry?.(error, attempt) ?? true
      if (attempt >= options.attempts || !wanted || options.signal?.aborted) throw error
      await sleep(delayAfter(attempt, options.delayMs), options.signal)
    }
  }
}

/** For a request whose failure nobody would see. */
export const retryOnce = <T>(work: () => Promise<T>): Promise<T> =>
  retry(work, { attempts: 2, delayMs: 1000 })

function delayAfter(attempt: number, delays: number | readonly number[]): number {
  if (typeof delays === 'number') return delays
  return delays[Math.min(attempt, delays.length) - 1] ?? 0
}
