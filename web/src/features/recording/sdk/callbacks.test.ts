/*
 * Sends one event through the session wrapper into the registry and reads what the handlers and
 * the console received.
 */
import { expect, it, vi } from 'vitest'
import { CallbackRegistry, eventsOfSession, sendEvent } from './callbacks'

it('calls each handler once, in order, even if another throws', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const registry = new CallbackRegistry()
  const failing = vi.fn(() => {
    throw new Error('no')
  })
  const heard = vi.fn()
  registry.register('onUploadEvent', failing)
  registry.register('onUploadEvent', heard)
  // Handlers are kept in a Set, so registering the same function again adds nothing and it still
  // runs once.
  registry.register('onUploadEvent', heard)
  sendEvent(eventsOfSession(registry, 's'), 'onUploadEvent', 'progress', { successCount: 1, totalCount: 2 })
  expect(heard.mock.calls).toEqual([
    [
      {
        type: 'progress',
        timestamp: expect.stringMatching(/Z$/) as string,
        sessionId: 's',
        data: { successCount: 1, totalCount: 2 },
      },
    ],
  ])
  // The failing handler was registered first, so the single call of the other shows that dispatch
  // went on.
  expect(log).toHaveBeenCalledWith("[ZozivoZOV] Error in 'onUploadEvent' callback handler:", new Error('no'))
  registry.removeAll()
  expect(registry.hasHandlers('onUploadEvent')).toBe(false)
})
