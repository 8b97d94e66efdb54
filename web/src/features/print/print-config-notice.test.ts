/*
 * Checks the notice between windows together with the cache buster, on a mocked clock.
 */
import { expect, it, vi } from 'vitest'
import { broadcastPrintConfigUpdated, onPrintConfigUpdated, withCacheBuster } from '.'

it('notifies every listener, and forces the letterhead images to reload', async () => {
  const now = vi.spyOn(Date, 'now').mockReturnValue(5)
  const [heard, removed] = [vi.fn(), vi.fn()]
  const stop = onPrintConfigUpdated(heard)
  onPrintConfigUpdated(removed)()
  broadcastPrintConfigUpdated()
  // Messages are delivered asynchronously, so the clock reads 9 by the time the listener resets
  // the cache buster. That is why the URLs below carry 9, not 5.
  now.mockReturnValue(9)
  await vi.waitFor(() => expect(heard).toHaveBeenCalledOnce())
  stop()
  expect(removed).not.toHaveBeenCalled()
  expect([withCacheBuster('/h.png'), withCacheBuster('/h.png?v=2')]).toEqual(['/h.png?t=9', '/h.png?v=2&t=9'])
  // Another computer may have replaced them since yesterday
  now.mockReturnValue(86_400_000)
  expect(withCacheBuster('/h.png')).toBe('/h.png?t=86400000')
  now.mockRestore()
})
