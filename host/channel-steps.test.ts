/*
 * Checks the page's side of the bridge against the host's side. One half calls every function of
 * the bridge objects with a fake ipc that notes the channel names; the other runs the real
 * registration while spies watch `ipcMain`. The test then looks for names that were called and not
 * registered.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ipcMain } from 'electron'
import { expect, it, vi } from 'vitest'
import type { RendererIpc } from './bridge/ipc.ts'
import { createBridgeObjects } from './bridge/objects.ts'
import { channelSteps } from './channel-steps.ts'
import { createModules } from './modules.ts'
import { runSteps } from './process/steps.ts'
import { silentReporting as reporting, testEnvironment } from './testing.ts'

/** The channels that a page calls when it uses everything in the bridge's objects. */
function calledChannels(): string[] {
  const called = new Set<string>()
  const call = (channel: string) => void called.add(channel)
  // `sendSync` returns undefined here, so the bridge falls back to its defaults for tokens,
  // version and storage. `on` drops its listener, so no pushes arrive.
  const ipc = { invoke: async (channel: string) => call(channel), send: call, sendSync: call, on() {} }
  const callAll = (members: object): void => {
    for (const member of Object.values(members) as unknown[])
      if (typeof member === 'function') (member as (argument: unknown) => unknown)(() => {})
      else if (member) callAll(member)
  }
  // 'darwin' includes the members that exist only on macOS.
  callAll(createBridgeObjects(ipc as unknown as RendererIpc, { platform: 'darwin' }))
  return [...called]
}

it('handles every channel that a page can call', () => {
  // The spies must be in place first, since they record only later registrations.
  const registered = [vi.spyOn(ipcMain, 'handle'), vi.spyOn(ipcMain, 'on')]
  const userData = mkdtempSync(join(tmpdir(), 'channels-'))
  const folders = { app: userData, resources: userData, userData }
  const environment = testEnvironment({}, { platform: 'darwin', folders })
  const modules = createModules(environment, reporting)
  const { nativeRecordings, updates } = modules
  runSteps('ready', channelSteps({ environment, reporting, modules }), reporting)
  // `channelSteps` leaves out the update channels, so they are registered here.
  updates.setupAutoUpdates()
  updates.stopUpdateChecks()
  nativeRecordings.stop()
  nativeRecordings.closeLocalStore()
  rmSync(userData, { recursive: true })

  const handled = registered.flatMap(({ mock }) => mock.calls.map(([channel]) => channel))
  expect(handled).toContain('auth:logout')
  // On failure, the difference lists the channels without a handler.
  expect(calledChannels().filter((channel) => !handled.includes(channel))).toEqual([])
})
