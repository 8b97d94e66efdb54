/*
 * Drives two subscriptions, one plain and one with the one-minute condition, through the same
 * timed events and compares how often their handlers ran.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { onPageReturn } from './page-return'

it('tells a return by the focus, or by the first input after a while without any', () => {
  vi.useFakeTimers()
  const handler = vi.fn<() => void>()
  const afterMinute = vi.fn<() => void>()
  const stops = [onPageReturn(handler), onPageReturn(afterMinute, true)]
  onTestFinished(() => {
    for (const stop of stops) stop()
    vi.useRealTimers()
  })
  const after = (ms: number, event: string) => {
    vi.advanceTimersByTime(ms)
    window.dispatchEvent(new Event(event))
    return handler.mock.calls.length
  }
  // The absence counts from the last input: a key press at 30 seconds and a move at 70 leave a gap
  // of 40, so nobody is called.
  expect([after(30_000, 'keydown'), after(40_000, 'pointermove')]).toEqual([0, 0])
  expect([after(60_000, 'pointermove'), after(10, 'keydown')]).toEqual([1, 1])
  expect([after(60_000, 'focus'), after(10, 'pointerdown')]).toEqual([2, 2])
  expect(after(10_000, 'focus')).toBe(3)
  expect(afterMinute).toHaveBeenCalledTimes(2)
})
