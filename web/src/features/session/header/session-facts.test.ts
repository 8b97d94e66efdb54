/*
 * With the clock held at 6 March, checks that completionLabel names yesterday, gives an older day
 * as a date, and stays empty without a time.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { completionLabel } from './session-facts'

afterEach(() => void vi.useRealTimers())

it('shows when a session was completed', () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 6, 9) })
  const label = (day: number) => completionLabel(String(new Date(2026, 2, day, 21, 40).getTime() / 1000))
  expect([label(5), label(1), completionLabel('')]).toEqual(['Yesterday, 9:40 PM', '01 Mar, 9:40 PM', ''])
})
