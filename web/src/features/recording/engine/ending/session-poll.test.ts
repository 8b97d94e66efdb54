import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sessionOf, useAppStore } from '@/core/store'
import { abortSessionPoll, notesDue, pollUntilProcessed } from '..'
import { standInSdk } from '../sdk.testing'

let sdk: ReturnType<typeof standInSdk>
// The factory reads `sdk` only when getSDK is called, so each test gets the instance that
// beforeEach made.
vi.mock('../sdk-provider', () => ({ getSDK: () => sdk }))

const status = (status_code: number, text = 'completed') => ({
  success: true,
  status_code,
  data: { status: text },
})
const details = (text: string) => ({
  ok: true,
  status_code: 200,
  data: { user_status: 'commit', status: text, documents: [] },
})
const noDetails = { ok: false, status_code: 500, message: '' }
const due = vi.fn()
notesDue.add(due)

/** Polls a session that is being processed, and returns the outcome and the seconds it took. */
async function poll() {
  const startedAt = Date.now()
  // The time is taken when the poll settles, not after all timers have run, since a failed poll
  // may leave a 30-second timer behind.
  const outcome = pollUntilProcessed('s1', 'output').then((word) => [word, (Date.now() - startedAt) / 1000])
  await vi.runAllTimersAsync()
  return outcome
}

beforeEach(() => {
  vi.useFakeTimers()
  due.mockClear()
  sdk = standInSdk()
  useAppStore.getState().setSessionV2Content('s1', { phase: 'processing' })
})
afterEach(() => vi.useRealTimers())

it('polls until the session is processed, backing off while the calls fail', async () => {
  // The 202 pauses 2 s, the two failures 2 s and 4 s, and the 410, an answer that is merely not
  // ready, resets the pause to 2 s.
  sdk.getSessionStatus
    .mockResolvedValueOnce(status(202))
    .mockRejectedValueOnce(new Error('offline'))
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValueOnce(status(410))
  expect(await poll()).toEqual(['success', 2 + 2 + 4 + 2])
  expect(sessionOf('s1')?.phase).toBe('output')
  expect(due).toHaveBeenCalledExactlyOnceWith('s1')
})

// 60 is the poll's limit, after which the details decide. A `failed` status ends the wait at once,
// and 2 is the pause between two load attempts.
it.each([
  ['the status lags behind the notes', status(202), [details('processed')], ['success', 60], 'output'],
  ['the notes never come', status(202), [details('in-progress')], ['failed', 60], 'processing'],
  ['the service failed', status(200, 'failed'), [details('failure')], ['failed', 0], 'processing'],
  ['the results load at the second try', status(200), [noDetails, details('x')], ['success', 2], 'output'],
  ['the results can not be loaded', status(200), [noDetails, noDetails], ['failed', 2], 'processing'],
])('when %s', async (_case, response, loads, outcome, phase) => {
  sdk.getSessionStatus.mockResolvedValue(response)
  for (const load of loads) sdk.sessions.getSessionDetails.mockResolvedValueOnce(load)
  expect(await poll()).toEqual(outcome)
  expect(sessionOf('s1')?.phase).toBe(phase)
  expect(due).toHaveBeenCalledTimes(outcome[0] === 'success' ? 1 : 0)
})

it('does not count the time in which the computer slept', async () => {
  sdk.getSessionStatus.mockResolvedValue(status(202))
  const outcome = pollUntilProcessed('s1', 'output')
  await vi.advanceTimersByTimeAsync(1000)
  vi.setSystemTime(Date.now() + 3_600_000)
  await vi.advanceTimersByTimeAsync(10_000)
  sdk.getSessionStatus.mockResolvedValue(status(200))
  await vi.runAllTimersAsync()
  expect(await outcome).toBe('success')
  // Calls go out about every 2 seconds; had the hour counted in full, the loop would have ended
  // after the first.
  expect(sdk.getSessionStatus.mock.calls.length).toBeGreaterThan(5)
})

it('stops waiting for one session without disturbing another', async () => {
  sdk.getSessionStatus.mockResolvedValue(status(202))
  const waits = [pollUntilProcessed('s1', 'output'), pollUntilProcessed('s2', 'output')]
  await vi.advanceTimersByTimeAsync(1000)
  abortSessionPoll('s1')
  // Settles without the clock moving on, because the abort cuts the pause short.
  expect(await waits[0]).toBe('failed')
  sdk.getSessionStatus.mockResolvedValue(status(200))
  await vi.runAllTimersAsync()
  expect(await waits[1]).toBe('success')
})
