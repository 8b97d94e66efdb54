/*
 * Checks when `VitalTrends` sends requests, what it shows meanwhile, and what happens to failures
 * and sign-outs. Each test installs its fake client before requesting, because a request holds on
 * to the client that is current when it is made.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { readVitalTrend, type SmartTableRow } from '../../kit'
import { resetRecordsClient } from '../../reset-records-client'
import { fakeClient } from '../view.testing'
import { VitalTrends, type Trend } from './vital-trends'

const rows = Array.from({ length: 12 }, (_, index) => ({ nalvoId: `t${index}`, unit: '' }) as SmartTableRow)

// The settle time and slow answers run on a fake clock that the tests advance.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('fetches nothing for rows that are scrolled past, and tries a failed one again later', async () => {
  const { getParameterTrend } = fakeClient()
  getParameterTrend.mockRejectedValueOnce(new Error('Down'))
  const trends = new VitalTrends('b1', 'p1')
  trends.follow(rows)
  // Half of the 200 ms settle time, so all twelve timers are still pending when eleven are
  // dropped.
  await vi.advanceTimersByTimeAsync(100)
  trends.follow(rows.slice(0, 1))
  // The first request fails at 200 ms. The retry at 300 ms waits again and succeeds at 500 ms, and
  // the last round finds nothing to retry.
  for (let round = 0; round < 3; round++) {
    await vi.advanceTimersByTimeAsync(200)
    trends.retryFailed()
  }
  expect(getParameterTrend).toHaveBeenCalledTimes(2)
  expect(rows.slice(0, 2).map((row) => trends.stateOf(row))).toEqual([[null, null, null], undefined])
})

it('shows the earlier readings until those of a new report have arrived', async () => {
  const { getParameterTrend } = fakeClient()
  const trends = new VitalTrends('b1', 'p1')
  const valueOf = () => (trends.stateOf(rows[0]!) as Trend)[0]?.value
  getParameterTrend.mockResolvedValueOnce({ vitals_info: [{ val: 0.9 }] })
  trends.follow(rows.slice(0, 1))
  await vi.advanceTimersByTimeAsync(200)
  getParameterTrend.mockResolvedValueOnce({ vitals_info: [{ val: 3.3 }] })
  trends.reload()
  expect(valueOf()).toBe('0.9')
  // Lets the pending promises settle without moving the clock.
  await vi.advanceTimersByTimeAsync(0)
  expect(valueOf()).toBe('3.3')
})

it('completes no rows when an earlier reading could not be loaded', async () => {
  const { getParameterTrend } = fakeClient()
  getParameterTrend.mockRejectedValueOnce(new Error('Down'))
  const trends = new VitalTrends('b1', 'p1')
  const two = rows.slice(0, 2).map((row) => ({ ...row, cells: [] }))
  expect(await trends.complete(two)).toBeNull()
  // Just the failed row is requested again; the other's trend was kept.
  expect(await trends.complete(two)).toHaveLength(2)
})

it('shares six requests between panels, and stops at a sign-out', async () => {
  const { getParameterTrend } = fakeClient()
  getParameterTrend.mockImplementation(() => new Promise((resolve) => setTimeout(resolve, 1000, {})))
  // Both panels want the same twelve trends, which share their requests, and six may run at once.
  for (let panel = 0; panel < 2; panel++) new VitalTrends('b1', 'p1').follow(rows)
  await vi.advanceTimersByTimeAsync(200)
  expect(getParameterTrend).toHaveBeenCalledTimes(6)
  await resetRecordsClient()
  await vi.runAllTimersAsync()
  expect(getParameterTrend).toHaveBeenCalledTimes(6)
  // The six answers arrive after the reset and must not be cached.
  expect(readVitalTrend('b1', 'p1', 't0')).toBeNull()
})
