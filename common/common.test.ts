/*
 * Tests the timing and sharing helpers on a fake clock, so that waits of seconds pass at once.
 * Where a promise depends on a timer, the test starts the work without awaiting it, attaches a
 * handler, moves the clock, and only then awaits the result. Awaiting earlier would hang, because
 * fake timers fire only when a test advances them.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { AutosaveTimer } from './autosave-timer.ts'
import { Listeners } from './listeners.ts'
import { retry } from './retry.ts'
import { SerialQueue } from './serial-queue.ts'
import { singleFlight, singleFlightByKey } from './single-flight.ts'
import { TimeLimitError, withTimeLimit } from './time-limit.ts'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

describe('singleFlight', () => {
  it('shares a running call, and starts a new one after a failure', async () => {
    let runs = 0
    const call = singleFlight(async () => {
      if (++runs === 1) throw new Error('first fails')
      return runs
    })
    // Both calls happen before the failing run settles, so they share run 1. The call after them
    // starts run 2, because a settled run is forgotten.
    const [a, b] = await Promise.allSettled([call(), call()])
    expect([a.status, b.status, runs]).toEqual(['rejected', 'rejected', 1])
    expect(await call()).toBe(2)
  })

  it('runs different keys independently', async () => {
    const runs: string[] = []
    const call = singleFlightByKey(async (key: string) => void runs.push(key))
    // The second 'a' arrives while the first is unsettled, so it gets that run's promise and
    // pushes nothing.
    await Promise.all([call('a'), call('b'), call('a')])
    expect(runs).toEqual(['a', 'b'])
  })
})

describe('retry', () => {
  it('waits between attempts and throws the last error', async () => {
    const times: number[] = []
    const start = Date.now()
    const result = retry(
      async () => {
        times.push(Date.now() - start)
        throw new Error(`run ${times.length}`)
      },
      { attempts: 4, delayMs: [100, 300] },
    ).catch((error: Error) => error.message)
    await vi.runAllTimersAsync()
    expect(await result).toBe('run 4')
    // Three waits separate the four attempts: 100, 300, and 300 again because the last delay
    // repeats.
    expect(times).toEqual([0, 100, 400, 700])
  })

  it('stops waiting when it is aborted', async () => {
    const stop = new AbortController()
    let runs = 0
    const result = retry(
      async () => {
        runs++
        throw new Error('no')
      },
      { attempts: 9, delayMs: 1000, signal: stop.signal },
    ).catch((error: Error) => error.name)
    await vi.advanceTimersByTimeAsync(500)
    // The abort lands halfway through the 1000 ms wait. The rejection of that sleep leaves retry
    // in place of the work's own 'no'.
    stop.abort()
    expect(await result).toBe('AbortError')
    expect(runs).toBe(1)
  })
})

describe('withTimeLimit', () => {
  it('rejects and aborts work that never settles', async () => {
    let inner: AbortSignal | undefined
    const result = withTimeLimit(1000, (signal) => {
      inner = signal
      return new Promise(() => {})
    }).catch((error: unknown) => error)
    await vi.advanceTimersByTimeAsync(1000)
    expect(await result).toBeInstanceOf(TimeLimitError)
    expect(inner?.aborted).toBe(true)
  })

  it('propagates an external abort', async () => {
    const outer = new AbortController()
    const result = withTimeLimit(1000, () => new Promise(() => {}), { signal: outer.signal }).catch(
      (error: Error) => error.name,
    )
    outer.abort()
    expect(await result).toBe('AbortError')
  })
})

it('SerialQueue keeps the order, also after a failure', async () => {
  const queue = new SerialQueue()
  const seen: string[] = []
  const slow = queue.run(async () => {
    await new Promise((resolve) => setTimeout(resolve, 50))
    seen.push('slow')
    throw new Error('failed')
  })
  const quick = queue.run(async () => void seen.push('quick'))
  const failed = slow.catch((error: Error) => error.message)
  await vi.runAllTimersAsync()
  await quick
  expect(await failed).toBe('failed')
  expect(seen).toEqual(['slow', 'quick'])
  expect(queue.size).toBe(0)
})

it('Listeners keeps notifying when one listener throws, and skips removed ones', () => {
  const failures: unknown[] = []
  const received: string[] = []
  const changed = new Listeners<[string]>((error) => failures.push(error))
  changed.add(() => {
    throw new Error('broken')
  })
  const stop = changed.add((word) => received.push(word))
  changed.emit('one')
  stop()
  changed.emit('two')
  expect(received).toEqual(['one'])
  // The throwing listener is never removed, so it fails once in each emit.
  expect(failures).toHaveLength(2)
})

it('saves in time while the doctor types on, also when the clock is set back', async () => {
  const save = vi.fn()
  const timer = new AutosaveTimer(save)
  timer.restart()
  // This moves Date back, but AutosaveTimer measures with performance.now, so its deadline stays
  // put.
  vi.setSystemTime(Date.now() - 3_600_000)
  for (let second = 0; second < 10; second++) {
    await vi.advanceTimersByTimeAsync(1000)
    // Restarts come at 1 to 9 s. Each asks for 3 s more, but the cap is 10 s after the first
    // change, so at 9 s the delay is min(3000, 1000) and the save comes at 10 s.
    if (second < 9) timer.restart()
  }
  expect(save).toHaveBeenCalledOnce()
})
