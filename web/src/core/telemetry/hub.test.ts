/*
 * Checks how the telemetry hub buffers, replays and isolates calls, using fake providers that log
 * what reaches them in one list, so that order can be compared across methods.
 */
import { expect, it, vi } from 'vitest'
import { TelemetryHub, type TelemetryKind } from './hub'

function provider(...handles: TelemetryKind[]) {
  const calls: string[] = []
  return {
    name: handles.join(),
    handles,
    calls,
    track: vi.fn(({ name }: { name: string }) => void calls.push(name)),
    error: vi.fn((error: unknown) => void calls.push(String(error))),
    identify: (id: string) => void calls.push(`identify ${id}`),
    setContext: () => void calls.push('context'),
    reset: () => void calls.push('reset'),
  }
}

it('replays early calls, in order, to each provider of their kind', () => {
  const hub = new TelemetryHub()
  hub.identify('u1')
  hub.track({ name: 'used' })
  hub.log({ name: 'logged' })
  hub.error('broken', { domain: 'api' })
  const analytics = provider('track')
  hub.register(analytics)
  hub.identify('u2')
  const reports = provider('log', 'error')
  hub.register(reports)
  hub.log({ name: 'later' })
  // "identify" has no kind and reaches both providers. The second one misses "identify u2",
  // because the first had already taken that call and it was not buffered.
  expect(analytics.calls).toEqual(['identify u1', 'used', 'identify u2'])
  expect(reports.calls).toEqual(['identify u1', 'logged', 'broken', 'later'])
})

it('buffers at most 200 calls', () => {
  const hub = new TelemetryHub()
  for (let i = 1; i <= 201; i++) hub.track({ name: `event ${i}` })
  const analytics = provider('track')
  hub.register(analytics)
  expect(analytics.calls).toHaveLength(200)
  // The buffer keeps the oldest calls: with 201 made, the last one is dropped.
  expect(analytics.calls.at(-1)).toBe('event 200')
})

it('never throws, and still calls the other providers', () => {
  const hub = new TelemetryHub()
  const [broken, working] = [provider('track'), provider('track')]
  broken.track.mockImplementation(() => {
    throw new Error('quota')
  })
  // Registered first, so that its exception comes before the working provider's turn.
  hub.register(broken)
  hub.register(working)
  hub.track({ name: 'used' })
  expect(working.calls).toEqual(['used'])
})
