/*
 * Exercises the command queue and the deep links on a fake clock, with a page that only records
 * what it is sent. The helper setUp() returns the real queue, readiness and scribe state together
 * with mutable fakes: a test changes state.window, page.loading or tokens.signedIn, and the fakes'
 * getters report the new value at once. Most tests send a word, move the clock or readiness on,
 * flush by hand, and then compare the recorded sends.
 */
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createScribeState } from '../status/scribe-state.ts'
import { silentReporting, testEnvironment } from '../testing.ts'
import { createPageReadiness } from '../window/page-readiness.ts'
import { createCommandQueue } from './command-queue.ts'
import { createDeepLinks, parseDeepLinkCommand } from './deep-links.ts'

// Must run before setUp(), which reads the clock. The link test also relies on performance.now()
// following the fake time.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function setUp({ loading = false } = {}) {
  const sent: string[] = []
  // The fake clock stands still between advances, so the recorded times are exact: a send after
  // advancing 1200 ms reads "scribe:start 1200".
  const startedAt = Date.now()
  const page = {
    loading,
    isLoadingMainFrame: () => page.loading,
    isDestroyed: () => false,
    send: vi.fn((channel: string, _hadFocus?: boolean) => sent.push(`${channel} ${Date.now() - startedAt}`)),
  }
  const isFocused = vi.fn(() => false)
  const window = { webContents: page, isFocused } as unknown as BrowserWindow
  const readiness = createPageReadiness(silentReporting)
  const scribe = createScribeState()
  const startSettled = vi.fn<() => void>()
  const tokens = { signedIn: true, isSignedIn: () => tokens.signedIn }
  const focus = vi.fn<() => void>()
  const state = { window: window as BrowserWindow | null }
  // Focusing and opening share one mock, so a count of focus calls covers both and doesn't tell
  // which one was used.
  const mainWindow = { get: () => state.window, focusMainWindow: focus, openMainWindow: focus }
  const commands = createCommandQueue({
    mainWindow,
    readiness,
    scribe,
    tokens,
    writeOverlayLog: () => {},
    startSettled,
  })
  return {
    commands,
    focus,
    isFocused,
    mainWindow,
    page,
    readiness,
    scribe,
    sent,
    startSettled,
    state,
    tokens,
    window,
  }
}

// The second start merges with the first even though it comes from another source.
it('queues a start until the page is ready, and other commands until it has loaded', () => {
  const { commands, page, readiness, sent, window } = setUp({ loading: true })
  commands.sendScribeCommand('start', 'tray')
  commands.sendScribeCommand('start', 'menu')
  commands.sendScribeCommand('pause', 'tray')
  expect(commands.commandQueue).toEqual(['scribe:start', 'scribe:pause'])
  // Loading alone releases the pause, which thereby overtakes the older start. The start stays
  // queued until readiness.signalled().
  page.loading = false
  commands.flushCommandQueue(window)
  expect(sent).toEqual(['scribe:pause 0'])
  readiness.signalled()
  commands.flushCommandQueue(window)
  expect(sent).toEqual(['scribe:pause 0', 'scribe:start 0'])
  expect([commands.commandQueue.length, commands.ackTimers.has('scribe:start')]).toEqual([0, true])
})

// The first start is 61 s old when the page becomes ready, so it is dropped. The next is pressed
// at 61 s and again at 101 s; at 141 s the first press is 80 s old but the repeat only 40 s, so
// one start goes out.
it('drops a start that the page could not take within a minute, unless the doctor asks again', () => {
  const { commands, readiness, sent, window } = setUp()
  commands.sendScribeCommand('start', 'tray')
  vi.advanceTimersByTime(61_000)
  readiness.signalled()
  commands.flushCommandQueue(window)
  readiness.reset()
  commands.sendScribeCommand('start', 'tray')
  vi.advanceTimersByTime(40_000)
  commands.sendScribeCommand('start', 'tray')
  vi.advanceTimersByTime(40_000)
  readiness.signalled()
  commands.flushCommandQueue(window)
  expect(sent).toEqual(['scribe:start 141000'])
})

// Each press brings up a window, yet both presses leave a single start in the queue.
it('opens the window for a start when the doctor has closed it, or its page is not ready', () => {
  const { commands, focus, readiness, sent, state, window } = setUp()
  commands.sendScribeCommand('start', 'tray')
  expect(focus).toHaveBeenCalledTimes(1)
  state.window = null
  commands.sendScribeCommand('start', 'tray')
  expect(focus).toHaveBeenCalledTimes(2)
  state.window = window
  readiness.signalled()
  commands.flushCommandQueue(window)
  expect(sent).toEqual(['scribe:start 0'])
})

it('tells the page whether its window had the focus at the press, and not only since it was opened for the start', () => {
  const { commands, focus, isFocused, page, readiness, window } = setUp()
  // From the first press on, the window counts as focused. The queued start must still carry
  // false, the value at its press, although it is sent later; the second press finds the window
  // focused and carries true.
  focus.mockImplementation(() => isFocused.mockReturnValue(true))
  commands.sendScribeCommand('start', 'keyboard-shortcut')
  expect(focus).toHaveBeenCalledOnce()
  readiness.signalled()
  commands.flushCommandQueue(window)
  commands.sendScribeCommand('start', 'keyboard-shortcut')
  expect(page.send.mock.calls).toEqual([
    ['scribe:start', false],
    ['scribe:start', true],
  ])
})

// Only neighbours merge: the last stop follows a pause, so it is kept.
it('collapses consecutive duplicate commands, and keeps the order', () => {
  const { commands, state } = setUp()
  state.window = null
  for (const word of ['stop', 'stop', 'pause', 'stop'] as const) commands.sendScribeCommand(word, 'tray')
  expect(commands.commandQueue).toEqual(['scribe:stop', 'scribe:pause', 'scribe:stop'])
})

it('sends an unacknowledged command three times, then marks the page unresponsive', () => {
  const { commands, readiness, sent, startSettled } = setUp()
  readiness.signalled()
  commands.sendScribeCommand('start', 'tray')
  // Sends happen at 0, 1200 and 2400 ms, and the third gets its own 1200 ms to be acknowledged.
  // The start therefore settles at exactly 3600 ms, which the last millisecond below proves.
  vi.advanceTimersByTime(3599)
  expect(sent).toEqual(['scribe:start 0', 'scribe:start 1200', 'scribe:start 2400'])
  expect(startSettled).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(startSettled).toHaveBeenCalledTimes(1)
  commands.sendScribeCommand('start', 'tray')
  // An unresponsive page gets each command once, without resends: one more send in 5 s makes four.
  vi.advanceTimersByTime(5000)
  expect(sent).toHaveLength(4)
  // The acknowledged word is matched without regard to case or outer spaces. It makes the page
  // responsive again, so the next start is resent after 1200 ms, giving six sends.
  commands.acknowledge(' START ')
  commands.sendScribeCommand('start', 'tray')
  vi.advanceTimersByTime(1200)
  expect(sent).toHaveLength(6)
})

it('requeues a command if the page reloads before acknowledging it', () => {
  const { commands, readiness, sent } = setUp()
  readiness.signalled()
  commands.sendScribeCommand('start', 'tray')
  // The reset comes before the first resend is due. At 1200 ms the command returns to the queue
  // instead of going to a page that isn't ready.
  readiness.reset()
  vi.advanceTimersByTime(1200)
  expect([sent.length, commands.commandQueue]).toEqual([1, ['scribe:start']])
})

// Covers three moments: a start queued before the recording, one pressed during it, and one
// already sent whose resend is still due. The press during the recording still brings the window
// forward, hence two focus calls and no sends.
it('never sends a new, queued or resent start during a recording', () => {
  const { commands, focus, readiness, scribe, sent, window } = setUp()
  commands.sendScribeCommand('start', 'tray')
  readiness.signalled()
  scribe.set({ processingStatus: 'Recording', sessionId: 's' }, 'status')
  commands.flushCommandQueue(window)
  commands.sendScribeCommand('start', 'tray')
  expect([sent, focus.mock.calls.length]).toEqual([[], 2])
  scribe.set({ processingStatus: 'output', sessionId: 's' }, 'completed')
  commands.sendScribeCommand('start', 'tray')
  // A paused recording counts as running, so it cancels the resends of the start sent just before.
  scribe.set({ processingStatus: 'paused', sessionId: 's' }, 'status')
  vi.advanceTimersByTime(5000)
  expect(sent).toHaveLength(1)
})

it('brings the window to the front for a start while signed out, and never starts after the next sign-in', () => {
  const { commands, focus, readiness, sent, tokens, window } = setUp()
  commands.sendScribeCommand('start', 'queued before the sign-out')
  tokens.signedIn = false
  // Flushing while signed out discards the queued start, although the page isn't ready yet. No
  // time passes in this test, so the one-minute limit can't be what removes it.
  commands.flushCommandQueue(window)
  commands.sendScribeCommand('start', 'keyboard-shortcut')
  expect(focus).toHaveBeenCalledTimes(2)
  tokens.signedIn = true
  readiness.signalled()
  commands.flushCommandQueue(window)
  expect(sent).toEqual([])
})

// An empty command parameter still wins over action, because the parser falls back only when
// command is absent. Host, path and command are compared in lower case, and another scheme is
// rejected even with a matching path.
it.each([
  ['nalvodoc://open?command=Start', true],
  ['nalvodoc://open?action=recording.start', true],
  ['nalvodoc://Recording/start-recording', true],
  ['nalvodoc://open?command=&action=start', false],
  ['nalvodoc://recording/stop', false],
  ['https://recording/start', false],
  ['not a link', false],
])('parses %s as a start command: %s', (url, isStart) => {
  expect(parseDeepLinkCommand(url)).toBe(isStart ? 'start-recording' : null)
})

it('a start link starts nothing when it is clicked twice, nor during a recording, as a notification says', () => {
  const { mainWindow, focus, scribe } = setUp()
  const startRecording = vi.fn<(source: string) => void>()
  const showNotification = vi.fn<() => void>()
  const environment = testEnvironment()
  const links = createDeepLinks({ environment, mainWindow, scribe, showNotification, startRecording })
  links.handleDeepLink('nalvodoc://recording/start')
  // The mocked startRecording never changes the scribe state, so only the two-second double-click
  // limit stops this second link.
  links.handleDeepLink('nalvodoc://recording/start')
  expect(startRecording).toHaveBeenCalledTimes(1)
  expect(showNotification).not.toHaveBeenCalled()
  // Moves past the double-click limit, so that the third link reaches the check for a running
  // recording and shows the notification.
  vi.advanceTimersByTime(5000)
  scribe.set({ processingStatus: 'paused', sessionId: 's' }, 'status')
  links.handleDeepLink('nalvodoc://recording/start')
  // Each of the three links focuses the window, whether or not it starts a recording.
  expect([startRecording.mock.calls.length, focus.mock.calls.length]).toEqual([1, 3])
  expect(showNotification).toHaveBeenCalledOnce()
})
