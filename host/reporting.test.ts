/*
 * Gives the reporting a client made of mock functions and checks what reaches it: levels, tags,
 * session ids and the options for `init`. The filters among those options are taken from the
 * recorded `init` call and run directly, since the mock client never calls them. The last test
 * replaces the client with a loader that throws.
 */
import { expect, it, vi } from 'vitest'
import { createReporting, type ReportingClient } from './reporting.ts'
import { testEnvironment } from './testing.ts'

const environment = testEnvironment({
  makerDomain: 'maker.test',
  crashReportDsn: 'https://key@reports.test/1',
})

function start() {
  const client = {
    init: vi.fn<ReportingClient['init']>(),
    captureException: vi.fn<ReportingClient['captureException']>(),
    captureMessage: vi.fn<ReportingClient['captureMessage']>(),
    addBreadcrumb: vi.fn<ReportingClient['addBreadcrumb']>(),
    setTag: vi.fn<ReportingClient['setTag']>(),
    setUser: vi.fn<ReportingClient['setUser']>(),
  }
  const reporting = createReporting(environment, () => client)
  reporting.initCrashReporting()
  return { client, reporting }
}

it('tags crashes and fatal components, and lets the caller’s tags override them', () => {
  const { client, reporting } = start()
  reporting.reportError('only a text', { domain: 'infra', component: 'native_helper' })
  reporting.reportError(new Error('x'), { domain: 'infra', component: 'webserver' })
  // The domain makes this error fatal, which sets `critical` to "true". The caller's tags are
  // applied last, so theirs wins, while the level stays fatal.
  reporting.reportError(new Error('x'), { domain: 'crash', tags: { critical: 'false' } })
  expect(client.captureException.mock.calls[0]?.[0]).toEqual(new Error('only a text'))
  const hints = client.captureException.mock.calls.map((call) => call[1])
  expect(hints).toMatchObject([
    { level: 'fatal', tags: { critical: 'true', domain: 'infra', platform: 'win32' } },
    { tags: { component: 'webserver' } },
    { level: 'fatal', tags: { critical: 'false' } },
  ])
  // `toMatchObject` ignores surplus properties, so the absence of a level needs its own check.
  expect(hints[1]).not.toHaveProperty('level')
})

it('carries the session id until it is cleared', () => {
  const { client, reporting } = start()
  reporting.setReportSessionId('s1')
  reporting.recordBreadcrumb('scribe', 'one', { a: 1 })
  reporting.clearReportSessionId()
  reporting.recordBreadcrumb('scribe', 'two')
  expect(client.addBreadcrumb.mock.calls.map(([crumb]) => crumb.data)).toEqual([
    { a: 1, session_id: 's1' },
    {},
  ])
})

it("sends traces to the maker's hosts only, and drops breadcrumbs that could name a patient", () => {
  const { client } = start()
  const options = client.init.mock.calls[0]![0]
  const [target] = options.tracePropagationTargets as RegExp[]
  // A port or path may follow the domain. The third URL fails because a dot follows it, the fourth
  // because the part before the domain can't contain a slash or question mark, and the fifth
  // because it isn't HTTPS.
  const traced = [
    'https://maker.test/a',
    'https://api.maker.test:8443',
    'https://maker.test.evil.example/',
    'https://evil.example/?x=.maker.test',
    'http://maker.test/',
  ].map((url) => target!.test(url))
  expect(traced).toEqual([true, true, false, false, false])
  // The callback returns null for a breadcrumb to be dropped, so the filter keeps the categories
  // that pass.
  const kept = ['console', 'navigation', 'electron.net', 'scribe'].filter((category) =>
    options.beforeBreadcrumb!({ category }, undefined),
  )
  expect(kept).toEqual(['scribe'])
})

it('sends no attachments, such as the memory of a crashed window', () => {
  const hint = { attachments: [{ filename: 'window.dmp', data: 'what a patient said' }] }
  const { beforeSend } = start().client.init.mock.calls[0]![0]
  expect(beforeSend!({ type: undefined }, hint)).toEqual({ type: undefined })
  // `beforeSend` removes the attachments by changing the hint it receives; the returned event
  // wouldn't show that.
  expect(hint.attachments).toEqual([])
})

it('stays silent when the client is missing or broken', () => {
  const warned = vi.spyOn(console, 'error').mockImplementation(() => {})
  const load = vi.fn<() => ReportingClient>(() => {
    throw new Error('not installed')
  })
  const reporting = createReporting(environment, load)
  reporting.initCrashReporting()
  reporting.reportEvent('app_launched')
  // Both calls need the client, but the first failure is remembered, so the second neither loads
  // nor warns again.
  expect(load).toHaveBeenCalledTimes(1)
  expect(warned).toHaveBeenCalledTimes(1)
  warned.mockRestore()
})
