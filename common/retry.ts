import { sleep } from './sleep.ts'

export interface RetryOptions {
  /** How often the work runs at the most, the first run included. */
  attempts: number
  /** The wait before each further run: one number, or one for each wait (the last one repeats). */
  delayMs: number | readonly number[]
  /** Says whether a failure is worth another run. Without it, every failure is. */
  shouldRetry?: (error: unknown, attempt: number) => boolean
  signal?: AbortSignal | undefined
}

/** Runs the work until it succeeds, its attempts are used up, or a failure is not worth another run. */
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

function delayAfter(attempt: number, delays: number | readonly number[]): number {
  if (typeof delays === 'number') return delays
  return delays[Math.min(attempt, delays.length) - 1] ?? 0
}
