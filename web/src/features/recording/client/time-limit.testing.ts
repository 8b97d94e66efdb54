/*
 * Lets a test prove a request's exact timeout without waiting for it in real time.
 */
import { expect, vi } from 'vitest'
import type { ServicesServer } from '@services/server.ts'

/** Stalls a request, checks that the call waits for its full timeout, and returns the call's result. */
export async function resultAfterTimeout(
  server: ServicesServer,
  { path, method, limitMs }: { path: string; method?: string | undefined; limitMs: number },
  call: () => Promise<unknown>,
): Promise<unknown> {
  server.fail({ path, ...(method && { method }), delayMs: 1000 * limitMs })
  const before = server.log.length
  const isWaiting = () =>
    server.log.slice(before).some((one) => one.path.includes(path) && (!method || one.method === method))
  // `setImmediate` stays real, so the loop below can let the request reach the server.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    const settled = vi.fn()
    const result = call().finally(settled)
    // Moving the clock before the request is out could miss its timer. A call that settles early
    // ends the loop and fails the check below.
    while (!isWaiting() && settled.mock.calls.length === 0) await new Promise(setImmediate)
    await vi.advanceTimersByTimeAsync(limitMs - 1)
    expect(settled).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(1)
    return await result
  } finally {
    vi.useRealTimers()
  }
}
