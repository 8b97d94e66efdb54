/*
 * Runs the quit control against a real scribe state, with fake timers and a mocked `app.quit`.
 * `report` moves the recording through its phases, `ask` plays Electron's before-quit event, and
 * the tests check whether and when the quit is repeated.
 */
import { app } from 'electron'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createScribeState } from '../status/scribe-state.ts'
import { createQuitControl } from './quit.ts'

const quitApp = vi.spyOn(app, 'quit')
beforeEach(() => {
  vi.useFakeTimers()
  // By default a repeated quit is only counted; tests that need the event to follow call `ask`
  // from the mock.
  quitApp.mockReset().mockImplementation(() => {})
})
afterEach(() => void vi.useRealTimers())

function setUp(phase = 'recording') {
  const scribe = createScribeState()
  const sendScribeCommand = vi.fn<() => void>()
  const destroy = vi.fn<() => void>()
  const stopActiveNativeSession = vi.fn<() => void>()
  const quit = createQuitControl({
    scribe,
    mainWindow: { destroy },
    sendScribeCommand,
    writeOverlayLog: () => {},
    stopActiveNativeSession,
  })
  const report = (processingStatus: string) => scribe.set({ processingStatus, sessionId: 's1' }, 'status')
  report(phase)
  /** Requests a quit, and returns whether it proceeds immediately. */
  const ask = () => {
    let prevented = false
    quit.onBeforeQuit({ preventDefault: () => (prevented = true) })
    return !prevented
  }
  return { ask, destroy, quit, report, scribe, sendScribeCommand, stopActiveNativeSession }
}

it('waits for the end call after the page has stopped recording', () => {
  const { ask, quit, report, sendScribeCommand } = setUp('paused')
  expect(ask()).toBe(false)
  expect(sendScribeCommand).toHaveBeenCalledWith('stop', 'app-quit')
  report('processing')
  // The end of another session must not release the quit.
  quit.sessionEnded('another')
  expect(quitApp).not.toHaveBeenCalled()
  quit.sessionEnded('s1')
  expect(quitApp).toHaveBeenCalledTimes(1)
  expect(ask()).toBe(true)
  // Passes the 10 s limit, to show that resuming has cleared its timer.
  vi.advanceTimersByTime(20_000)
  expect(quitApp).toHaveBeenCalledTimes(1)
})

it('also waits when the recording was stopped right before the quit', () => {
  const { ask, quit, report, sendScribeCommand } = setUp()
  report('processing')
  // Nothing is recording any more, so the page gets no stop command, but the upload still holds
  // the quit.
  expect([ask(), sendScribeCommand.mock.calls.length]).toEqual([false, 0])
  quit.sessionEnded('s1')
  expect(quitApp).toHaveBeenCalledTimes(1)
})

it.each(['completed', 'error', 'discarded'] as const)('resumes the quit when the session is %s', (cause) => {
  const { ask, report, scribe } = setUp()
  ask()
  report('processing')
  scribe.set({ processingStatus: cause, sessionId: '' }, cause)
  expect(quitApp).toHaveBeenCalledTimes(1)
})

it('stops waiting after ten seconds, and does not wait again', () => {
  const { ask, destroy, stopActiveNativeSession } = setUp()
  ask()
  // The helper is stopped at 10,000 - 3500 = 6500 ms, while the window stays open.
  vi.advanceTimersByTime(6500)
  expect([stopActiveNativeSession.mock.calls.length, destroy.mock.calls.length]).toEqual([1, 0])
  vi.advanceTimersByTime(3500)
  expect([destroy.mock.calls.length, quitApp.mock.calls.length, ask()]).toEqual([1, 1, true])
})

it('gives up an upload after ten seconds, but still lets the page save its edits', () => {
  const { ask, destroy, quit, report } = setUp()
  ask()
  report('processing')
  // Lets the repeated quit raise its event, without which `isQuitting` would stay false and
  // `waitForSaves` would refuse.
  quitApp.mockImplementation(() => void ask())
  vi.advanceTimersByTime(10_000)
  // The window is destroyed only if a recording still runs, so here the page survives to save.
  expect([destroy.mock.calls.length, quit.waitForSaves()]).toEqual([0, true])
})

it('does not defer a second request, or a quit without a recording', () => {
  const recording = setUp()
  expect([recording.ask(), recording.ask()]).toEqual([false, true])
  const idle = setUp('output')
  expect([idle.ask(), idle.quit.isQuitting()]).toEqual([true, true])
  // A quit that got no further is forgotten after a second, so that closing the window hides it
  // again.
  vi.advanceTimersByTime(1000)
  expect(idle.quit.isQuitting()).toBe(false)
})

it('gives a page four seconds to save its edits, and then leaves the decision to the doctor', () => {
  const { ask, quit } = setUp('idle')
  const waits: boolean[] = []
  quitApp.mockImplementation(() => {
    ask()
    waits.push(quit.waitForSaves())
  })
  app.quit()
  vi.advanceTimersByTime(4000)
  // Checks at 0, 500 and so on to 3500 ms make eight; the ninth, at 4000 ms, ends the quit.
  expect(waits).toEqual([...Array<boolean>(8).fill(true), false])
  expect(quit.isQuitting()).toBe(false)
})
