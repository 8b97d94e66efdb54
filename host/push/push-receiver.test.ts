/*
 * Checks, with fake timers and a stubbed `fetch`, that a failed connection rejects for the caller,
 * is tried again after a minute, and stays quiet once the receiver is destroyed.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createPushReceiver } from './push-receiver.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it('retries after a captive portal intercepted the request', async () => {
  // The response has status 200, as from a real login page, so only its content tells the receiver
  // that something is wrong.
  const fetched = vi.fn(async () => new Response('<html>Sign in to use this network</html>'))
  vi.stubGlobal('fetch', fetched)
  const receiver = createPushReceiver({
    firebase: { projectId: 'p', appId: 'a', apiKey: 'k', senderId: '1' },
    bundleId: 'test.maker.desktop',
    credentials: null,
    persistentIds: [],
    credentialsChanged() {},
    received() {},
  })
  await expect(receiver.connect()).rejects.toThrow()
  expect(fetched).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(60_000)
  // The library generates its keys before the request, which fake timers can't speed up
  await vi.waitFor(() => expect(fetched).toHaveBeenCalledTimes(2), { timeout: 4000 })
  receiver.destroy()
  await vi.advanceTimersByTimeAsync(120_000)
  expect(fetched).toHaveBeenCalledTimes(2)
})
