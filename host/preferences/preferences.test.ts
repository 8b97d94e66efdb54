/*
 * These tests call the preference channels through `say`, as a page would, and check the answers,
 * what reaches the helper and what is kept in the store. Two setup functions build the helper
 * preferences and the WhatsApp preferences around replaceable parts. Giving the same store to a
 * second setup plays a restart, since nothing else carries over between them. The helper is a
 * mocked `request`, whose answers, failures and timing each test decides. The login item lives in
 * the shared `desk` object, so it outlasts a single test.
 */
import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { app } from 'electron'
import { afterEach, expect, it, vi } from 'vitest'
import { Listeners } from '../../common/listeners.ts'
import { desk } from '../../dev/shell/desk.ts'
import type { WhatsAppAutoSendPrefs, WhatsAppStatus } from '../bridge/contract.ts'
import type { HelperLink } from '../contracts.ts'
import { memoryStore, testChannels, testEnvironment } from '../testing.ts'
import { createAutoLaunch } from './auto-launch.ts'
import { registerDotnetRuntime } from './dotnet-runtime.ts'
import { createHelperPreferences } from './helper-preferences.ts'
import { registerSystemAudioPreferences } from './system-audio-preferences.ts'
import { registerWhatsAppPreferences } from './whatsapp-preferences.ts'

// The runtime test changes PATH, which must not leak into another test.
afterEach(() => void vi.unstubAllEnvs())

/**
 * Without arguments there is no helper and the store is empty. `applied` lists the shortcut
 * registrations in order, with 'none' for each removal.
 */
function setUpHelperPreferences(helper: HelperLink | null = null, store = memoryStore()) {
  const { channels, say } = testChannels()
  const applied: string[] = []
  const shortcuts = {
    registerToggleShortcut: (accelerator: string) => {
      // Plays an accelerator that the system refuses.
      if (accelerator === 'Alt+P') return false
      // Registering the same accelerator again adds nothing, so the expected lists show changes
      // and not the number of calls.
      if (applied.at(-1) !== accelerator) applied.push(accelerator)
      return true
    },
    unregisterToggleShortcut: () => void applied.push('none'),
  }
  const preferences = createHelperPreferences({
    platform: 'win32',
    helper: () => helper,
    store,
    shortcuts,
    writeOverlayLog: () => {},
  })
  preferences.register(channels)
  return { say, applied, preferences }
}

it('parses each field from a page separately, and applies the shortcut', async () => {
  const { say, applied } = setUpHelperPreferences()
  // The space and the capitals must not matter, and the unknown field must not turn up in the
  // result.
  await say('desktop:notification-prefs:update', { meetingIsSummarized: ' FALSE', other: 1 })
  // 'perhaps' is no boolean, so that field stays true, while the false from the previous update
  // shows that updates are merged.
  expect(await say('desktop:notification-prefs:update', { meetingIsBeingRecorded: 'perhaps' })).toEqual({
    joinVideoConferencingAndStartTranscribing: true,
    meetingIsBeingRecorded: true,
    meetingIsSummarized: false,
  })
  await say('desktop:shortcut-prefs:update', { enabled: 0 })
  await say('desktop:shortcut-prefs:update', { enabled: 'true', shortcut: 'Ctrl + Shift + R' })
  // A blank shortcut gives the default, not the Ctrl + Shift + R chosen just before.
  const prefs = await say('desktop:shortcut-prefs:update', { shortcut: '  ' })
  expect([prefs, applied]).toEqual([
    { enabled: true, shortcut: 'Alt + S' },
    ['none', 'Control+Shift+R', 'Alt+S'],
  ])
})

it('keeps a shortcut that was changed without the helper, and tells the helper after a restart', async () => {
  const store = memoryStore()
  // With no helper, the store is the only place that can carry this change over to the second
  // setup.
  await setUpHelperPreferences(null, store).say('desktop:shortcut-prefs:update', { shortcut: 'Alt + R' })
  const request = vi.fn<HelperLink['request']>(async (_name, payload) => payload)
  const helper = { isConnected: () => true, request, sendEvent: () => {} }
  const { applied, preferences } = setUpHelperPreferences(helper, store)
  // The stored shortcut has to work before the helper has been asked for anything.
  preferences.applyShortcut()
  expect(applied).toEqual(['Alt+R'])
  await preferences.syncWithHelper()
  expect(request.mock.calls.find(([name]) => name === 'overlay.shortcut.update')?.[1]).toEqual({
    enabled: true,
    shortcut: 'Alt + R',
  })
})

it('applies the saved shortcut once the helper is ready, and refuses one that is not available', async () => {
  const saved = { enabled: true, shortcut: 'Ctrl + K' }
  let readyInMs = 10_000
  // Nothing really waits here: a request fails if its time limit is shorter than the helper's
  // remaining start time. `Object.assign` writes an update into `saved` and returns it, and
  // without a payload returns it as it is, so `saved` acts as the helper's own storage.
  const request = vi.fn<HelperLink['request']>(async (name, payload, { timeoutMs = 0 } = {}) => {
    if (timeoutMs < readyInMs) throw new Error('BRIDGE_TIMEOUT')
    return name.startsWith('overlay.shortcut') ? Object.assign(saved, payload) : {}
  })
  let isConnected = true
  const { say, applied, preferences } = setUpHelperPreferences({
    isConnected: () => isConnected,
    sendEvent: () => {},
    request,
  })
  preferences.applyShortcut()
  // Not awaited, so that the helper becomes ready in the meantime. A request sent synchronously
  // here still meets the 10 s start time, and succeeds only if it allows at least that long.
  void preferences.syncWithHelper()
  readyInMs = 0
  expect(await say('desktop:shortcut-prefs:get')).toEqual(saved)
  // The default applies at first, and the helper's Ctrl + K replaces it once known.
  expect(applied).toEqual(['Alt+S', 'Control+K'])
  await expect(say('desktop:shortcut-prefs:update', { shortcut: 'Alt + P' })).rejects.toThrow(/not available/)
  // A refused shortcut must not reach the helper, or it would come back at the next sync.
  expect(saved.shortcut).toBe('Ctrl + K')

  // What is chosen while the helper is restarting must reach it.
  isConnected = false
  await say('desktop:shortcut-prefs:update', { enabled: false })
  isConnected = true
  await preferences.syncWithHelper()
  // The sync has to send the local choice rather than take over the helper's older `enabled:
  // true`.
  expect([saved.enabled, applied.at(-1)]).toEqual([false, 'none'])
})

it("uses the helper's values, and falls back to the cache when the helper fails", async () => {
  const request = vi.fn<HelperLink['request']>(async () => ({ enabled: true, shortcut: 'Alt + R' }))
  const { say } = setUpHelperPreferences({ isConnected: () => true, sendEvent: () => {}, request })
  expect(await say('desktop:shortcut-prefs:get')).toEqual({ enabled: true, shortcut: 'Alt + R' })
  request.mockRejectedValue(new Error('BRIDGE_TIMEOUT'))
  // The update succeeds although the request is rejected.
  expect(await say('desktop:shortcut-prefs:update', { shortcut: 'Alt + X' })).toMatchObject({
    shortcut: 'Alt + X',
  })
  // The page sent only the shortcut; `enabled` is filled in, so the helper gets complete
  // preferences.
  expect(request).toHaveBeenLastCalledWith(
    'overlay.shortcut.update',
    { enabled: true, shortcut: 'Alt + X' },
    { timeoutMs: 2500 },
  )
})

it('keeps a change when the helper answers an earlier one after it', async () => {
  // Holds one function for each request, so the test decides when the helper answers.
  const answers: (() => void)[] = []
  const request = vi.fn<HelperLink['request']>(
    (_name, payload) => new Promise((resolve) => answers.push(() => resolve(payload))),
  )
  const { say } = setUpHelperPreferences({ isConnected: () => true, sendEvent: () => {}, request })
  const first = say('desktop:notification-prefs:update', { meetingIsSummarized: false })
  void say('desktop:notification-prefs:update', { meetingIsBeingRecorded: false })
  // This answer echoes the first change and knows nothing of the second. Taken over as it is, it
  // would undo `meetingIsBeingRecorded: false`.
  answers[0]!()
  await first
  void say('desktop:notification-prefs:update', { joinVideoConferencingAndStartTranscribing: false })
  // Read without an await after the update, so the request has to be sent synchronously. It must
  // hold all three changes.
  expect(request.mock.lastCall?.[1]).toEqual({
    joinVideoConferencingAndStartTranscribing: false,
    meetingIsBeingRecorded: false,
    meetingIsSummarized: false,
  })
})

/**
 * The doctor is an empty string at registration, and an empty store records that as the one who
 * linked the phone. Until `signIn` is called the preferences therefore count as the linking
 * doctor's own.
 */
function startWhatsAppPreferences(store = memoryStore()) {
  const { channels, say } = testChannels()
  const whatsApp = { linked: new Listeners(), statusChanged: new Listeners<[WhatsAppStatus]>() }
  let doctor = ''
  registerWhatsAppPreferences({ channels, store, whatsApp, doctorId: () => doctor })
  return {
    say,
    whatsApp,
    // Only changes what `doctorId` returns; no event follows, as the preferences ask for it at
    // each use.
    signIn: (id: string) => (doctor = id),
    prefs: () => say('desktop:whatsapp-auto-send-prefs:get') as WhatsAppAutoSendPrefs,
  }
}

// The rate is rounded and kept from 1 to 5, so 2.5 gives 3. Strings are not converted here: '4'
// falls back to 1, and 'false' to true.
it.each([
  [{ auto_send_rate_limit: 9 }, 5],
  [{ auto_send_rate_limit: 0 }, 1],
  [{ auto_send_rate_limit: 2.5 }, 3],
  [{ auto_send_rate_limit: '4', send_via_linked_device: 'false' }, 1],
])('clamps the auto-send settings: %o', (partial, auto_send_rate_limit) => {
  const { say } = startWhatsAppPreferences()
  say('desktop:whatsapp-auto-send-prefs:update', partial)
  expect(say('desktop:whatsapp-auto-send-prefs:get')).toEqual({
    send_via_linked_device: true,
    auto_send_rate_limit,
    allow_partner_emr_auto_send: true,
  })
})

it('syncs the WhatsApp switches with the connection unless set manually, also after a restart', () => {
  const store = memoryStore()
  const first = startWhatsAppPreferences(store)
  // Marks only this switch as set by hand; the other goes on following the connection.
  first.say('desktop:whatsapp-auto-send-prefs:update', { allow_partner_emr_auto_send: false })
  first.whatsApp.statusChanged.emit('disconnected')
  expect(first.prefs()).toMatchObject({ send_via_linked_device: false })
  const second = startWhatsAppPreferences(store)
  // The mark was read back from the store, so connecting turns on one switch and leaves the other
  // off.
  second.whatsApp.statusChanged.emit('connected')
  expect(second.prefs()).toMatchObject({ send_via_linked_device: true, allow_partner_emr_auto_send: false })
})

it('sends nothing automatically from a phone that another doctor linked, unless switched on', () => {
  const { say, whatsApp, signIn, prefs } = startWhatsAppPreferences()
  // Links the phone for whoever is signed in, which also drops the choices of all other doctors.
  const link = () => {
    whatsApp.linked.emit()
    whatsApp.statusChanged.emit('connected')
  }
  // Leaves the given doctor signed in, which decides whose preferences the next `say` or `link`
  // changes.
  const maySend = (doctor: string) => {
    signIn(doctor)
    whatsApp.statusChanged.emit('connected')
    return prefs().allow_partner_emr_auto_send
  }
  signIn('asha')
  link()
  expect([maySend('asha'), maySend('neel')]).toEqual([true, false])
  // Neel is signed in after the last check, so this is stored as neel's choice alone: asha keeps
  // hers, and kiran still starts with false.
  say('desktop:whatsapp-auto-send-prefs:update', { allow_partner_emr_auto_send: true })
  expect([maySend('asha'), maySend('neel'), maySend('kiran')]).toEqual([true, true, false])
  // Now kiran links a phone. Asha no longer owns the link and neel's consent is deleted, so both
  // get false.
  link()
  expect([maySend('asha'), maySend('neel'), maySend('kiran')]).toEqual([false, false, true])
})

it('reads the system audio preference leniently', () => {
  const { channels, say } = testChannels()
  const store = memoryStore()
  store.set('prefs', { enabled: 0 })
  registerSystemAudioPreferences(channels, store)
  // A stored 0 reads as true, because this preference ignores numbers.
  expect(say('desktop:system-audio-prefs:get')).toEqual({ enabled: true })
  expect(say('desktop:system-audio-prefs:update', { enabled: ' FALSE' })).toEqual({ enabled: false })
  // A missing field keeps the stored false instead of returning to the default.
  expect(say('desktop:system-audio-prefs:update', {})).toEqual({ enabled: false })
})

it('launches at login until that is disabled', () => {
  const { channels, say } = testChannels()
  const autoLaunch = createAutoLaunch({ environment: testEnvironment(), store: memoryStore() })
  autoLaunch.register(channels)
  expect(say('desktop:auto-launch:get')).toBe(true)
  say('desktop:auto-launch:update', true)
  expect(desk.loginItem).toEqual({ openAtLogin: true, args: ['--launched-at-login'] })
  say('desktop:auto-launch:update', false)
  expect([say('desktop:auto-launch:get'), desk.loginItem.openAtLogin]).toEqual([false, false])
})

it.each(['win32', 'darwin'] as const)(
  "keeps the user's choice in the system's settings to not launch at login on %s",
  (platform) => {
    // The previous test left its login item behind.
    desk.loginItem = {}
    const store = memoryStore()
    // Plays one start of the program, and returns its own preference next to what the system
    // reports.
    const start = () => {
      const autoLaunch = createAutoLaunch({ environment: testEnvironment({}, { platform }), store })
      autoLaunch.applyAtStart()
      return [autoLaunch.getAutoLaunchPref(), app.getLoginItemSettings().openAtLogin]
    }
    expect(start()).toEqual([true, true])
    desk.loginItemSwitchedOff = true
    // Two starts, since the first must not undo the user's choice for the second to find.
    expect([start(), start()]).toEqual([
      [false, false],
      [false, false],
    ])
    desk.loginItemSwitchedOff = false
    expect(start()).toEqual([true, true])
    // macOS also lets the user remove the item.
    desk.loginItem = {}
    // On macOS a missing item counts as the user's choice, whereas on Windows it is added again.
    expect(start()).toEqual(platform === 'darwin' ? [false, false] : [true, true])
  },
)

it.skipIf(process.platform === 'win32')(
  'detects the runtime that the Windows helper needs, and caches the result',
  () => {
    const folder = mkdtempSync(join(tmpdir(), 'host-dotnet-'))
    const lists = (...lines: string[]) => {
      // The quoted END keeps the shell from interpreting the backslashes in the paths.
      writeFileSync(join(folder, 'dotnet'), `#!/bin/sh\ncat <<'END'\n${lines.join('\n')}\nEND\n`)
      chmodSync(join(folder, 'dotnet'), 0o755)
    }
    // The folder comes first so that this `dotnet` is found before an installed one; the rest of
    // PATH is still needed for `cat`.
    vi.stubEnv('PATH', `${folder}${delimiter}${process.env['PATH']}`)
    const { channels, say } = testChannels()
    registerDotnetRuntime(channels, testEnvironment())
    const old = 'Microsoft.WindowsDesktop.App 8.0.11 [C:\\dotnet]'
    const core = 'Microsoft.NETCore.App 10.0.2 [C:\\dotnet]'
    // Neither line is enough: one has the right framework in version 8, the other version 10 of
    // another framework.
    lists(old, core)
    const missing = { isAvailable: false, message: 'Required .NET runtime (major 10+) was not found.' }
    expect(say('system:getDotnetRuntimeStatus')).toMatchObject(missing)
    lists(old, 'Microsoft.WindowsDesktop.App 10.0.2 [C:\\dotnet]')
    // Still missing although the list has changed, as the first result is cached until a refresh
    // is asked for.
    expect(say('system:getDotnetRuntimeStatus')).toMatchObject(missing)
    expect(say('system:getDotnetRuntimeStatus', { refresh: true })).toMatchObject({
      isAvailable: true,
      detectedRuntimeVersion: '10.0.2',
    })
  },
)
