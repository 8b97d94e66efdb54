/*
 * Checks how the microphone permission code answers for each operating system state, using a fake
 * Electron instead of the real one. The tests steer that fake through the shared `system` object:
 * they set a status or consent there, then call either a registered recording channel or a
 * permission handler. installMediaPermissions hands its handlers to the fake session, which stores
 * them back in `system`, so it has to run before a test calls `system.request` or `system.check`.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { HostChannels } from './bridge/channels.ts'
import type { InvokeChannel } from './bridge/contract.ts'
import type { Platform } from './environment.ts'
import { installMediaPermissions, registerRecordingChannels } from './media-permissions.ts'

type Answer = (granted: boolean) => void
/**
 * Vitest moves vi.mock above the imports, so the state its factory uses must be hoisted as well,
 * or it would not exist yet when the fake is built.
 */
const system = vi.hoisted(() => ({
  status: 'granted',
  consents: true,
  asked: 0,
  request: null as ((page: object, permission: string, answer: Answer) => void) | null,
  check: null as ((page: null, permission: string) => boolean) | null,
  opened: [] as string[],
}))
vi.mock('electron', () => ({
  systemPreferences: {
    getMediaAccessStatus: () => {
      // 'broken' is not a status Electron returns; it makes the fake throw, to reach the error
      // branches.
      if (system.status === 'broken') throw new Error('no answer')
      return system.status
    },
    askForMediaAccess: async () => {
      system.asked++
      return system.consents
    },
  },
  session: {
    defaultSession: {
      setPermissionRequestHandler: (handler: typeof system.request) => (system.request = handler),
      setPermissionCheckHandler: (handler: typeof system.check) => (system.check = handler),
      setDisplayMediaRequestHandler: () => {},
    },
  },
  shell: { openExternal: async (url: string) => void system.opened.push(url) },
}))

/**
 * Collects the channel handlers in a map and returns a caller for them. The page needs an
 * executeJavaScript that returns a promise, because recording:start runs a script in it and chains
 * a catch before checking access.
 */
function channelsOn(platform: Platform) {
  const handlers = new Map<string, (page: object, ...args: unknown[]) => unknown>()
  const channels = { handle: (name: string, handler: never) => void handlers.set(name, handler) }
  registerRecordingChannels(channels as unknown as HostChannels, { platform, packaged: true })
  const page = { executeJavaScript: async () => {} }
  return async (name: InvokeChannel, ...args: unknown[]) => handlers.get(name)!(page, ...args)
}

beforeEach(() => {
  Object.assign(system, { status: 'granted', consents: true, asked: 0, opened: [] })
})

it.each([
  ['darwin', 'granted', true, { granted: true }],
  ['darwin', 'denied', true, { error: 'Recording failed: Microphone access is denied' }],
  ['darwin', 'not-determined', true, { granted: true }],
  ['darwin', 'not-determined', false, { error: 'Recording failed: User denied microphone access' }],
  ['darwin', 'broken', true, { errorType: 'ERROR_ASKING_FOR_MICROPHONE_ACCESS' }],
  ['win32', 'restricted', true, { errorType: 'MICROPHONE_ACCESS_DENIED' }],
  ['win32', 'broken', true, { granted: true }],
  ['linux', 'denied', true, { granted: true }],
] as const)(
  'starting on %s with the microphone %s (consent: %s)',
  async (platform, status, consents, answer) => {
    Object.assign(system, { status, consents })
    // toMatchObject compares just the fields listed in the table, so the failing rows pin the
    // message or the error type without spelling out the whole answer.
    expect(await channelsOn(platform)('recording:start')).toMatchObject(answer)
  },
)

it('allows only the microphone and full screen', async () => {
  installMediaPermissions('darwin', (url) => url.startsWith('http://own'))
  const ask = (permission: string, url = 'http://own/') =>
    new Promise<boolean>((answer) => system.request!({ getURL: () => url }, permission, answer))
  expect(await ask('media')).toBe(true)
  expect(await ask('display-capture')).toBe(true)
  expect(await ask('fullscreen')).toBe(true)
  expect(await ask('fullscreen', 'http://other/')).toBe(false)
  expect(await ask('geolocation')).toBe(false)
  // The handler installed above reads the status anew for each request, so this change applies
  // without installing it again.
  system.status = 'denied'
  expect(await ask('media')).toBe(false)
})

it('denies the notification permission check, and allows listing microphones', () => {
  installMediaPermissions('darwin', () => true)
  expect([system.check!(null, 'notifications'), system.check!(null, 'media')]).toEqual([false, true])
})

it.each([
  ['darwin', 'denied', false],
  ['win32', 'denied', false],
  ['win32', 'broken', true],
  ['darwin', 'not-determined', true],
  ['linux', 'denied', true],
] as const)('on %s, checks a microphone that is %s: %s', (platform, status, answer) => {
  system.status = status
  installMediaPermissions(platform, () => true)
  expect(system.check!(null, 'media')).toBe(answer)
})
