/*
 * Reads a status again and again until the caller's test accepts it, or until the attempts, the
 * deadline or an abort end the poll with a ScribeError. Each round checks for an abort and the
 * deadline, reads, reports progress and only then decides whether to wait. An error from the read
 * itself ends the poll and reaches the caller unchanged.
 */
import { sleep } from '@common/sleep.ts'
import { ScribeError } from '../errors'
import type { WithStatus } from '../results'
import type { GetSessionStatusResponse } from './records'

export interface PollOptions {
  maxAttempts?: number
  intervalMs?: number
  /** For the whole poll; 0 or less means no limit. */
  timeoutMs?: number
  signal?: AbortSignal
  onProgress?: (status: GetSessionStatusResponse) => void
}

type Status = WithStatus<GetSessionStatusResponse>

export async function pollUntil(
  read: () => Promise<Status>,
  isDone: (status: Status) => boolean,
  sessionId: string,
  { maxAttempts = 60, intervalMs = 2000, timeoutMs = 0, signal, onProgress }: PollOptions,
): Promise<Status> {
  // With Infinity the deadline check stays false and the wait is simply the interval.
  const deadline = timeoutMs > 0 ? Date.now() + timeoutMs : Infinity
  const aborted = () =>
    new ScribeError('Polling was aborted', 'polling_aborted', undefined, { session_id: sessionId })
  const timedOut = (after: string, details: Record<string, number>) =>
    new ScribeError(
      `Polling timed out after ${after} for session '${sessionId}'`,
      'polling_timeout',
      undefined,
      {
        session_id: sessionId,
        ...details,
      },
    )

  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    if (signal?.aborted) throw aborted()
    if (Date.now() >= deadline) throw timedOut(`${timeoutMs}ms`, { timeout_ms: timeoutMs })
    const status = await read()
    try {
      onProgress?.(status.data)
    } catch (error) {
      console.error('[ZozivoZOV] Error in poll onProgress callback:', error)
    }
    // Tested before the deadline is looked at again, so a final status that arrives late still
    // counts.
    if (isDone(status)) return status
    // The last wait is shortened to end at the deadline. After the final attempt there is no wait,
    // as no read would follow it.
    const wait = Math.min(intervalMs, deadline - Date.now())
    if (attempt < maxAttempts && wait > 0)
      await sleep(wait, signal).catch(() => {
        throw aborted()
      })
  }
  throw timedOut(`${maxAttempts} attempts`, { max_attempts: maxAttempts })
}
