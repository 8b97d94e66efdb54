/** Fakes shared by the host's unit tests. */
import type { WebContents } from 'electron'
import type { HostChannels } from './bridge/channels.ts'
import type { Reporting, SettingsStore } from './contracts.ts'
import type { HostEnvironment, HostSettings } from './environment.ts'

/**
 * Describes a packaged program on Windows, with fixed values. `settings` is merged into the
 * defaults field by field, while a field in `rest` replaces its default as a whole: a test that
 * passes `folders` has to give all of them.
 */
export function testEnvironment(
  settings: Partial<HostSettings> = {},
  rest: Partial<Omit<HostEnvironment, 'settings'>> = {},
): HostEnvironment {
  return {
    platform: 'win32',
    arch: 'x64',
    packaged: true,
    version: '1.2.3',
    argv: [],
    folders: { app: '/nowhere/app', resources: '/nowhere/resources', userData: '/nowhere/data' },
    settings: {
      issuer: 'https://auth.maker.test',
      apiHost: 'https://api.maker.test',
      makerDomain: 'maker.test',
      updatesBaseUrl: 'https://updates.maker.test/nalvoscribe',
      crashReportDsn: '',
      firebase: null,
      bundleIdentifier: 'test.maker.desktop',
      productSite: 'https://maker.test',
      dotnetInstallerPage: 'https://runtime.test/installer',
      dotnetRuntimePage: 'https://runtime.test',
      remoteDebuggingPort: null,
      ...settings,
    },
    ...rest,
  }
}

/**
 * Drops every report. A test that checks one spreads this object and replaces the method, as in `{
 * ...silentReporting, reportEvent }`.
 */
export const silentReporting: Reporting = {
  reportError() {},
  reportEvent() {},
  recordBreadcrumb() {},
  setReportSessionId() {},
  clearReportSessionId() {},
  setReportUser() {},
  clearReportUser() {},
}

/**
 * Keeps values by reference, without the JSON round trip of the file store, so `get` returns the
 * same object that `set` was given.
 */
export function memoryStore(): SettingsStore {
  const values = new Map<string, unknown>()
  return {
    get: (key) => values.get(key),
    set: (key, value) => void values.set(key, value),
    delete: (key) => void values.delete(key),
  }
}

/** Lets a test send as the page would: `await page.say('scribe:statusUpdate', 'recording', 's1')`. */
export function testChannels(sender: unknown = {}) {
  const handlers = new Map<string, (page: WebContents, ...args: unknown[]) => unknown>()
  const take = (channel: string, handler: unknown) =>
    void handlers.set(channel, handler as (page: WebContents, ...args: unknown[]) => unknown)
  // All three kinds of registration share one map, so `say` reaches a handler however it was
  // registered. A second handler for a channel replaces the first.
  const channels: HostChannels = { handle: take, on: take, answerSync: take }
  const say = (channel: string, ...args: unknown[]): unknown => {
    const handler = handlers.get(channel)
    // Makes a misspelt or unregistered channel fail the test.
    if (!handler) throw new Error(`Nobody listens on ${channel}`)
    return handler(sender as WebContents, ...args)
  }
  return { channels, say }
}
