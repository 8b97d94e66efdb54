/*
 * Drives `createUpdates` with a fake engine and fake timers. `setUp` keeps the callbacks that the
 * updater hands to its engine, so a test plays the engine by calling them and the doctor by
 * calling `press`. Messages to pages collect in `pushed` and the titles of message boxes in
 * `boxes`. The last test covers the feed URL, with a real host.env in a temporary folder.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { WebContents } from 'electron'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { HostChannels } from '../bridge/channels.ts'
import { silentReporting, testEnvironment } from '../testing.ts'
import { updateFeedUrl } from './feed.ts'
import type { UpdateEvents } from './update-engine.ts'
import { createUpdates } from './updates.ts'

/**
 * Vitest moves `vi.mock` above the imports, so the arrays that its factory uses have to be hoisted
 * as well.
 */
const { pushed, boxes } = vi.hoisted(() => ({ pushed: [] as unknown[][], boxes: [] as string[] }))
vi.mock('electron', () => ({
  app: { getName: () => 'NalvoScribe' },
  dialog: { showMessageBox: ({ title }: { title: string }) => void boxes.push(title) },
  ipcMain: {},
  BrowserWindow: {
    // A single open window, so each update event lands in `pushed` once.
    getAllWindows: () => [
      {
        isDestroyed: () => false,
        webContents: { isDestroyed: () => false, send: (...args: unknown[]) => pushed.push(args) },
      },
    ],
  },
}))

beforeEach(() => {
  // Emptied in place, because the mocked module holds references to these same arrays.
  pushed.length = 0
  boxes.length = 0
  // Has to precede `setUp`, which starts the updater's timers and moves the clock.
  vi.useFakeTimers()
})
afterEach(() => void vi.useRealTimers())

function setUp(platform: 'win32' | 'darwin' = 'win32') {
  // Filled in by `createEngine` below, before the returned object reads it.
  let events!: UpdateEvents
  const engine = {
    check: vi.fn(async () => ({ version: '2.0.0', isNewer: true })),
    download: vi.fn(async () => {}),
    quitAndInstall: vi.fn(),
  }
  let relaunchAndInstall!: () => void
  const recording = { running: false }
  const saveEdits = vi.fn(async () => true)
  const updates = createUpdates({
    environment: testEnvironment({}, { platform }),
    reporting: silentReporting,
    channels: {
      on() {},
      // Keeps the handler whatever its channel is, for `press` to call.
      handle: (_channel: string, handler: () => void) => (relaunchAndInstall = handler),
    } as unknown as HostChannels,
    writeUpdaterLog: () => {},
    secondLog: () => {},
    mayRestart: () => !recording.running,
    saveEdits,
    createEngine(_environment, _feedUrl, given) {
      events = given
      return engine
    },
  })
  updates.setupAutoUpdates()
  // The first check has run by the end of these two seconds.
  vi.advanceTimersByTime(2000)
  /** The update events pushed to pages since the last call. */
  const takeEvents = () => pushed.splice(0).map(([channel]) => String(channel).replace('desktop:update-', ''))
  return { updates, engine, events, press: () => relaunchAndInstall(), takeEvents, recording, saveEdits }
}

it('downloads and installs only after the doctor confirms', async () => {
  const { updates, engine, events, press, takeEvents, recording, saveEdits } = setUp()
  // Nothing has been offered yet, so this press must not start a download.
  press()
  events.available('2.0.0')
  expect(engine.check).toHaveBeenCalledOnce()
  expect(engine.download).not.toHaveBeenCalled()
  press()
  // The download is already running, so this press must not start a second one.
  press()
  expect(engine.download).toHaveBeenCalledOnce()
  events.progress(41.6)
  events.available('2.0.0') // the next check finds the version that is already downloading
  press()
  expect(engine.download).toHaveBeenCalledOnce()
  events.downloaded('2.0.0')
  expect(takeEvents()).toEqual(['available', 'progress', 'ready'])
  // A later check that finds the downloaded version must repeat `ready`, not go back to
  // `available`.
  events.available('2.0.0')
  expect(takeEvents()).toEqual(['ready'])

  recording.running = true
  press()
  expect(boxes).toEqual(['Recording in Progress'])
  expect(engine.quitAndInstall).not.toHaveBeenCalled()
  recording.running = false
  expect(updates.isInstallingUpdate()).toBe(false)
  // When the edits can't be saved, the installation is called off and `ready` is sent again, so
  // that the doctor can retry.
  saveEdits.mockResolvedValueOnce(false)
  press()
  // Moves the clock by nothing, but lets the promises behind `saveEdits` settle.
  await vi.advanceTimersByTimeAsync(0)
  expect([engine.quitAndInstall.mock.calls.length, takeEvents()]).toEqual([0, ['ready']])
  press()
  // A second press while the edits are being saved must not install twice.
  press()
  await vi.advanceTimersByTimeAsync(0)
  expect(engine.quitAndInstall).toHaveBeenCalledOnce()
  expect(updates.isInstallingUpdate()).toBe(true)
  expect(takeEvents()).toEqual(['installing'])
})

it('offers a failed download again', async () => {
  const { engine, events, press, takeEvents } = setUp()
  events.available('2.0.0')
  takeEvents()
  // Fails only the next download; the one after it succeeds again.
  engine.download.mockRejectedValueOnce(new Error('offline'))
  press()
  await vi.advanceTimersByTimeAsync(0)
  expect(takeEvents()).toEqual(['available'])
  press()
  expect(engine.download).toHaveBeenCalledTimes(2)
})

it('is ready on macOS once the system has staged the download', () => {
  const { updates, events, press, takeEvents } = setUp('darwin')
  events.available('2.0.0')
  press()
  events.downloaded('2.0.0')
  const sent: string[] = []
  const page = { isDestroyed: () => false, getURL: () => 'x', send: (channel: string) => sent.push(channel) }
  updates.resendUpdateState(page as unknown as WebContents)
  // Drops the events so far, so the `ready` below can only come from `staged`.
  takeEvents()
  events.staged()
  updates.resendUpdateState(page as unknown as WebContents)
  expect(takeEvents()).toEqual(['ready'])
  // `downloaded` alone isn't enough on macOS: the state sent before `staged` is still `available`.
  expect(sent).toEqual(['desktop:update-available', 'desktop:update-ready'])
})

it.each([false, true])(
  'restarts on macOS once the download is staged, while recording: %s',
  async (running) => {
    const { updates, engine, events, press, takeEvents, recording } = setUp('darwin')
    events.available('2.0.0')
    press()
    events.downloaded('2.0.0')
    // Comes between the download and the staging. The updater remembers the press and acts on it
    // when `staged` arrives.
    press()
    expect([updates.isInstallingUpdate(), engine.quitAndInstall.mock.calls.length]).toEqual([false, 0])
    recording.running = running
    takeEvents()
    events.staged()
    await vi.advanceTimersByTimeAsync(0)
    // A recording that began in the meantime turns the restart into a plain `ready`.
    expect(engine.quitAndInstall).toHaveBeenCalledTimes(running ? 0 : 1)
    expect(takeEvents()).toEqual([running ? 'ready' : 'installing'])
    expect(updates.isInstallingUpdate()).toBe(!running)
  },
)

it('reports "up to date" for a check from the menu', async () => {
  const { updates, engine } = setUp()
  engine.check.mockResolvedValue({ version: '1.2.3', isNewer: false })
  // Only a check from the menu reports its result in a box.
  updates.runUpdateCheck('second-instance')
  await vi.advanceTimersByTimeAsync(0)
  expect(boxes).toEqual([])
  updates.runUpdateCheck('menu')
  await vi.advanceTimersByTimeAsync(0)
  expect(boxes).toEqual(['No Updates Available'])
  await vi.advanceTimersByTimeAsync(5 * 60 * 60 * 1000)
  // One check from `setUp`, the two above, and one more during the five hours.
  expect(engine.check).toHaveBeenCalledTimes(4)
})

// Each row holds the configured value, the expected URL and the number of reports. An empty value
// counts as not configured, so it isn't reported.
it.each([
  ['', 'https://updates.maker.test/nalvoscribe/latest/', 0],
  ['https://clinic.test/feed//', 'https://clinic.test/feed/latest/', 0],
  ['http://clinic.test/feed', 'https://updates.maker.test/nalvoscribe/latest/', 1],
  ['clinic', 'https://updates.maker.test/nalvoscribe/latest/', 1],
])('resolves the feed URL for %j', (configured, feedUrl, reports) => {
  const folder = mkdtempSync(join(tmpdir(), 'feed-'))
  writeFileSync(join(folder, 'host.env'), `UPDATES_BASE_URL=${configured}`)
  const reportEvent = vi.fn()
  const folders = { app: join(folder, 'app.asar'), resources: folder, userData: folder }
  const feedOf = (rest: object) =>
    updateFeedUrl(testEnvironment({}, { folders, ...rest }), { ...silentReporting, reportEvent })
  expect(feedOf({ platform: 'win32' })).toBe(feedUrl)
  // Checked before the next call, which would report an invalid value a second time.
  expect(reportEvent).toHaveBeenCalledTimes(reports)
  expect(feedOf({ platform: 'darwin', arch: 'x64' })).toMatch(/\/latest-universal\/$/)
  rmSync(folder, { recursive: true })
})
