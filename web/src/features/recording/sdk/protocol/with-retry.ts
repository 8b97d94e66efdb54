import { retry } from '@common/retry.ts'

export interface RetryOptions {
  maxRetries?: number | undefined
  delayMs?: number
  /** Receives the number of the next retry and the last error. Return false to stop retrying. */
  onRetry?: (retryNumber: number, failure: Error) => boolean | void
  signal?: AbortSignal | undefined
}

/** Retries an upload, unless the error shows that the same request would be refused again. */
export function withRetry<T>(operation: () => Promise<T>, options: RetryOptions = {}): Promise<T> {
  const { maxRetries = 2, delayMs = 2000, onRetry, signal } = options
  const run = async () => {
    try {
      return await operation()
    } catch (error) {
      throw error instanceof Error ? error : new Error(String(error))
    }
  }
  return retry(run, {
    attempts: maxRetries + 1,
    delayMs,
    signal,
    shouldRetry: (error, attempt) =>
      attempt <= maxRetries && !isRefusal(error) && onRetry?.(attempt, error as Error) !== false,
  })
}

/** Whether the service has received the request and won't accept it. */
export function isRefusal(error: unknown): boolean {
  const { httpStatus, statusCode, status } = error as Record<string, unknown>
  const code = httpStatus ?? statusCode ?? status
  return typeof code === 'number' && code >= 400 && code < 500 && code !== 408 && code !== 429
}
