/*
 * Runs the real hub and providers against mocked client libraries, and compares what reaches
 * those. The first and last tests go through `initTelemetry`, the second calls the Sentry provider
 * directly. All share one `telemetry` and one `settings`, so the token and DSN set in the first
 * test stay set for the later ones.
 */
import * as sentry from '@sentry/react'
import mixpanel from 'mixpanel-browser/src/loaders/loader-module-core'
import { beforeEach, expect, it, vi } from 'vitest'
import { settings } from '../settings'
import {
  identifyTelemetryUser,
  initTelemetry,
  logBlocked,
  resetTelemetry,
  setTelemetrySession,
  telemetry,
} from '.'
import { SentryProvider } from './sentry'

// Vitest moves these mocks above the imports, so the providers get them too when they import the
// libraries.
vi.mock('@sentry/react', () => ({
  init: vi.fn(),
  setTag: vi.fn(),
  setUser: vi.fn(),
  addBreadcrumb: vi.fn(),
  captureException: vi.fn(),
  logger: { info: vi.fn(), error: vi.fn(), fatal: vi.fn() },
}))
vi.mock('mixpanel-browser/src/loaders/loader-module-core', () => ({
  default: { init: vi.fn(), track: vi.fn(), identify: vi.fn(), register: vi.fn(), reset: vi.fn() },
}))
// The mocks are shared, and the tests compare whole lists of calls, so calls from an earlier test
// would make them fail.
beforeEach(() => {
  vi.clearAllMocks()
})

it('sends usage events to the analytics and everything else to the crash reports', async () => {
  settings.analytics.token = 'token'
  settings.crashReports.dsn = 'https://key@reports.test/1'
  // This event and the next are sent before a provider is registered. They are still expected
  // below, so the hub has to hold them until then.
  telemetry.track({ name: 'used', type: 'button', properties: { event_type: 'own', a: 1 } })
  // The empty session ID arrives as "none", and so does the phase that is left out.
  logBlocked('start', '', 'no_session')
  await initTelemetry()
  identifyTelemetryUser({ UUID: 'u', BID: 'b', OID: 'o' })
  setTelemetrySession('s1')
  telemetry.log({ name: 'paused' })
  // Placed between two log events to show both states: "paused" still carries "s1", and "later" no
  // longer has a session.
  resetTelemetry()
  telemetry.log({ name: 'later' })

  expect(vi.mocked(mixpanel.track).mock.calls).toEqual([['used', { event_type: 'own', a: 1 }]])
  const base = { flavour: 'nalvoscribe-desktop-windows', session_id: undefined }
  expect(vi.mocked(sentry.logger.info).mock.calls).toEqual([
    ['start_blocked', { ...base, session_id: 'none', reason: 'no_session', phase: 'none' }],
    ['paused', { ...base, session_id: 's1' }],
    ['later', base],
  ])
  const user = { BID: 'b', OID: 'o', Flavour: 'nalvoscribe-desktop-windows' }
  expect(vi.mocked(sentry.setUser).mock.calls).toEqual([[{ id: 'u', ...user }], [null]])
  // Takes the filter out of the options passed to `init`, to call it as Sentry would.
  const keep = vi.mocked(sentry.init).mock.calls[0]?.[0].beforeBreadcrumb
  expect([keep?.({ category: 'fetch' }), keep?.({ category: 'app' })]).toEqual([null, { category: 'app' }])
})

it('marks the errors that leave a doctor without notes as fatal', () => {
  const provider = new SentryProvider()
  const error = new Error('Too long')
  const context = { domain: 'recording', extra: { session_id: 's1' } } as const
  provider.error(error, { ...context, tags: { error_code: 'chunk_limit_reached' } })
  // Without an error code the report has no `level` at all, and goes to the error log instead of
  // the fatal one.
  provider.error(error, context)
  const tags = { domain: 'recording', session_id: 's1' }
  expect(vi.mocked(sentry.captureException).mock.calls).toEqual([
    [
      error,
      {
        level: 'fatal',
        tags: { ...tags, critical: 'true', error_code: 'chunk_limit_reached' },
        extra: { session_id: 's1' },
      },
    ],
    [error, { tags, extra: { session_id: 's1' } }],
  ])
  expect(sentry.logger.fatal).toHaveBeenCalledOnce()
  expect(sentry.logger.error).toHaveBeenCalledOnce()
})

it('keeps using one provider when the other fails', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // The error is thrown while the provider loads, so `register` catches it and reports it as a
  // usage event, which Mixpanel receives.
  vi.mocked(sentry.init).mockImplementation(() => {
    throw new Error('Bad DSN')
  })
  await initTelemetry()
  expect(mixpanel.track).toHaveBeenCalledWith('analytics_init_failed', {
    provider: 'sentry',
    message: 'Bad DSN',
  })
})
