/*
 * Tests the recording status, the notification click and the system channels, with `say` playing
 * the page. The first two tests go through `setUp`, which joins the status channels and the sleep
 * blocker to one scribe state; the others build just the parts they need. Effects on the system,
 * such as blockers, opened URLs and copied text, are read from the shared `desk`.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { app, clipboard } from 'electron'
import { expect, it, vi } from 'vitest'
import { Listeners } from '../../common/listeners.ts'
import { desk } from '../../dev/shell/desk.ts'
import type { HelperLink, Notifications } from '../contracts.ts'
import { createSleepBlocker } from '../process/sleep-blocker.ts'
import { silentReporting, testChannels } from '../testing.ts'
import { createPageReadiness } from '../window/page-readiness.ts'
import { createResultNavigation } from './result-navigation.ts'
import { createScribeState } from './scribe-state.ts'
import { registerStatusChannels } from './status-channels.ts'
import { registerSystemChannels } from './system-channels.ts'

/**
 * The helper counts as connected throughout and collects its events in `toHelper`, in the order of
 * sending.
 */
function setUp() {
  const { channels, say } = testChannels()
  const scribe = createScribeState()
  const toHelper: [string, unknown][] = []
  const helper: HelperLink = {
    isConnected: () => true,
    sendEvent: (name, payload) => void toHelper.push([name, payload]),
    request: async () => null,
  }
  const showNotification = vi.fn<Notifications['showNotification']>()
  const pageLost = new Listeners<[string]>()
  // The return value isn't needed: the blocker follows the scribe state, and the test sees its
  // effect in `desk.blockers`.
  createSleepBlocker({ platform: 'win32', scribe, reporting: silentReporting })
  registerStatusChannels({
    channels,
    scribe,
    reporting: silentReporting,
    writeOverlayLog: () => {},
    helper: () => helper,
    notifications: { showNotification },
    mainWindow: { pageLost },
    tray: { setAppointments: () => {} },
  })
  return { say, scribe, toHelper, showNotification, pageLost }
}

it("tracks the page's session, and updates the helper and the sleep blocker", () => {
  const { say, scribe, toHelper, showNotification } = setUp()
  // A function, because the blockers change with the status and must be read again at each check.
  const blocked = () => Array.from(desk.blockers.values())
  // The capital R checks that the state ignores case, while the helper gets the page's spelling
  // unchanged.
  say('scribe:statusUpdate', 'Recording', 's1')
  expect([scribe.recordingRunning, scribe.paused, blocked()]).toEqual([
    true,
    false,
    ['prevent-display-sleep'],
  ])
  say('scribe:statusUpdate', 'paused', 's1')
  // A paused recording still counts as running, but lets the display sleep.
  expect([scribe.recordingRunning, scribe.paused, blocked()]).toEqual([true, true, []])
  // This `s1` is the transaction id. The session id expected below comes from the earlier status
  // updates.
  say('scribe:processingCompleted', 's1', 'completed')
  expect([scribe.recordingRunning, scribe.hostScribeStatus]).toEqual([
    false,
    { processingStatus: 'output', sessionId: 's1' },
  ])
  // Not one of the helper's phases, so the list below ends with the completed event.
  say('scribe:statusUpdate', 'not-started', '')
  expect(toHelper).toEqual([
    ['scribe.status', { processingStatus: 'Recording', sessionId: 's1' }],
    ['scribe.status', { processingStatus: 'paused', sessionId: 's1' }],
    ['scribe.processing.completed', { transactionId: 's1', status: 'completed' }],
  ])
  expect(showNotification.mock.calls[0]?.[0]).toMatchObject({ title: 'Analysis Complete' })
})

it('treats the session as discarded if the page is lost before it is processed', () => {
  const { say, scribe, toHelper, pageLost } = setUp()
  // An error is neither running nor processing, so losing the page must leave it in place.
  say('scribe:error', 'upload_failed', 'Some audio chunks failed to upload.')
  pageLost.emit('navigated')
  expect(scribe.hostScribeStatus.processingStatus).toBe('error')
  for (const status of ['recording', 'processing']) {
    say('scribe:statusUpdate', status, 's2')
    pageLost.emit('crashed')
    expect(scribe.hostScribeStatus).toEqual({ processingStatus: 'not-started', sessionId: '' })
    expect(toHelper.at(-1)).toEqual(['scribe.session.discarded', null])
  }
})

it('a notification click opens a window if needed, and shows the result once the page is ready', () => {
  const activated = vi.fn<() => void>()
  // `once` removes the listener after the first event, so it doesn't stay on the shared `app`.
  app.once('activate', activated)
  const readiness = createPageReadiness(silentReporting)
  // With no window, the click has to queue its data and ask for a window.
  const mainWindow = { get: () => null, focusMainWindow: () => {} }
  const results = createResultNavigation({ mainWindow, readiness, writeOverlayLog: () => {} })
  results.notificationClicked({ transactionId: 't1' })
  expect(activated).toHaveBeenCalledTimes(1)

  const sent: unknown[][] = []
  const window = {
    webContents: { isDestroyed: () => false, send: (...message: unknown[]) => sent.push(message) },
  } as never
  // Too early: nothing may be sent, and the data must survive the attempt.
  results.flushPendingNotification(window)
  expect(sent).toEqual([])
  readiness.signalled()
  results.flushPendingNotification(window)
  // The slot is empty by now, so this call adds nothing to the two messages below.
  results.flushPendingNotification(window)
  expect(sent).toEqual([
    ['notification:clicked', { transactionId: 't1' }],
    ['scribe:view-transaction', 't1'],
  ])
})

it('exposes the file dialog and the browser with their restrictions', async () => {
  const { channels, say } = testChannels()
  registerSystemChannels({
    channels,
    mainWindow: { get: () => ({}) as never },
    notifications: { showNotification: vi.fn() },
    version: '1.2.3',
    platform: 'win32',
  })
  const folder = mkdtempSync(join(tmpdir(), 'host-files-'))
  const paths = ['one.WAV', 'two.m4a', 'three.bin'].map((name) => join(folder, name))
  for (const path of paths) writeFileSync(path, 'abc')
  // One entry for each dialog, in the order of the calls below: three files, an empty choice, and
  // a path that doesn't exist.
  desk.chosenFiles = [paths, [], [join(folder, 'missing.pdf')]]
  // `.WAV` checks that the extension's case is ignored, and `.bin` that an unknown one gets the
  // general type. The size is 3 because each file holds `abc`.
  expect(await say('dialog:open-file', { type: 'audio', multiple: true })).toMatchObject([
    { name: 'one.WAV', type: 'audio/wav', size: 3 },
    { name: 'two.m4a', type: 'audio/m4a' },
    { type: 'application/octet-stream' },
  ])
  expect(await say('dialog:open-file')).toBeNull()
  await expect(say('dialog:open-file')).rejects.toThrow('ENOENT')

  // Drops entries that were there before, so that only the URLs below count.
  desk.opened.length = 0
  for (const url of ['https://a.test/', 'file:///etc/passwd', 'javascript:alert(1)', 'nonsense'])
    say('system:openExternal', url)
  expect(desk.opened).toEqual(['https://a.test/'])

  // Other Windows programs would show lines without carriage returns as one
  await say('clipboard:write', { text: 'Amlodipine 5 mg\n10 days\r\n' })
  // The lone `\n` gains a `\r`, while the existing `\r\n` isn't doubled.
  expect(desk.clipboard.text).toBe('Amlodipine 5 mg\r\n10 days\r\n')
})

it('a copy fails if another program holds the clipboard all the time, and the doctor is told there too', async () => {
  vi.useFakeTimers()
  const { channels, say } = testChannels()
  const showNotification = vi.fn()
  registerSystemChannels({
    channels,
    mainWindow: { get: () => null },
    notifications: { showNotification },
    version: '1.2.3',
    platform: 'win32',
  })
  // Only the first write does nothing, as with a held clipboard; the spy then falls back to the
  // method it wraps.
  const write = vi.spyOn(clipboard, 'write').mockImplementationOnce(() => {})
  const copied = say('clipboard:write', { text: 'Ravi: 5 mg' })
  // Covers one delay between attempts, so the second write can succeed.
  await vi.advanceTimersByTimeAsync(100)
  await copied
  expect(desk.clipboard.text).toBe('Ravi: 5 mg')
  expect(showNotification).not.toHaveBeenCalled()
  write.mockImplementation(() => {})
  // The expectation is attached before the timers move; otherwise the promise would reject with no
  // handler in place.
  const failed = expect(say('clipboard:write', { text: 'Meera: 10 mg' })).rejects.toThrow('held')
  await vi.advanceTimersByTimeAsync(2000)
  await failed
  expect(showNotification).toHaveBeenCalledOnce()
  vi.useRealTimers()
})
