import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Notifications } from '../contracts.ts'
import { createScribeState } from '../status/scribe-state.ts'
import { silentReporting } from '../testing.ts'
import { createFocusTracker } from './focus-tracker.ts'
import { createHelperEvents } from './helper-events.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function setUp(processingStatus = 'not-started') {
  const calls: unknown[][] = []
  const call =
    (name: string) =>
    (...args: unknown[]) =>
      void calls.push([name, ...args])
  const showNotification = vi.fn<Notifications['showNotification']>()
  const scribe = createScribeState()
  scribe.set({ processingStatus, sessionId: 's1' }, 'status')
  vi.advanceTimersByTime(1000)
  const open = { window: null as BrowserWindow | null }
  const events = createHelperEvents({
    scribe,
    reporting: silentReporting,
    writeOverlayLog: () => {},
    sendScribeCommand: call('command'),
    mainWindow: { get: () => open.window, focusMainWindow: call('focus') },
    results: { openWindowFor: call('open for') },
    notifications: { showNotification },
    countPendingStartCommands: () => 2,
  })
  return { ...events, scribe, calls, open, showNotification }
}

const usage = 'microphone.usage.changed'
it.each([
  ['not-started', 'recording.start', {}, ['start']],
  ['Recording', 'recording.start', {}, []],
  ['paused', 'recording.start', {}, []],
  ['not-started', 'recording.stop', {}, []],
  ['recording', 'recording.pause', {}, ['pause']],
  ['paused', 'recording.resume', {}, ['resume']],
  ['recording', usage, { isInUse: ' FALSE ' }, ['stop']],
  ['recording_paused', usage, { isInUse: 0 }, ['stop']],
  ['paused', usage, { isInUse: false }, [], 'The recording is still paused'],
  ['not-started', usage, { isInUse: false }, []],
  ['recording', usage, { isInUse: 'perhaps' }, []],
  ['recording', usage, undefined, []],
])('while %s, %s %j sends the commands %j', (status, name, payload, words, notification?: string) => {
  const { onHelperEvent, calls, showNotification } = setUp(status)
  onHelperEvent(name, payload)
  vi.advanceTimersByTime(3000)
  expect(calls).toEqual(words.map((word) => ['command', word, name]))
  expect(showNotification.mock.lastCall?.[0].title).toBe(notification)
})

it.each([
  ['a voice message', 20_000, ['The recording has ended']],
  ['a call', 600_000, []],
])('says after %s whether that ended the recording', (_what, duration, titles) => {
  const { onHelperEvent, showNotification } = setUp('recording')
  onHelperEvent(usage, { isInUse: true })
  vi.advanceTimersByTime(duration)
  onHelperEvent(usage, { isInUse: false })
  vi.advanceTimersByTime(3000)
  expect(showNotification.mock.calls.map(([{ title }]) => title)).toEqual(titles)
})

it("keeps recording the next patient when the last one's call is closed", () => {
  const { onHelperEvent, scribe, calls } = setUp()
  const callIsOpen = (isInUse: boolean) => {
    onHelperEvent('microphone.usage.changed', { isInUse })
    vi.advanceTimersByTime(3000)
  }
  const record = (sessionId: string) => scribe.set({ processingStatus: 'recording', sessionId }, 'status')
  callIsOpen(true)
  record('s1')
  record('s2')
  callIsOpen(true)
  callIsOpen(false)
  expect(calls).toEqual([])
  callIsOpen(true)
  callIsOpen(false)
  expect(calls).toEqual([['command', 'stop', 'microphone.usage.changed']])
})

it('keeps recording a call that releases the microphone for a moment', () => {
  const { onHelperEvent, calls } = setUp('recording')
  for (const isInUse of [true, false, true]) {
    onHelperEvent('microphone.usage.changed', { isInUse })
    vi.advanceTimersByTime(2000)
  }
  expect(calls).toEqual([])
})

it.each([
  ['just after', ['free', 'recording']],
  ['just before', ['recording', 'free']],
])('keeps a recording that is resumed %s a private call has released the microphone', (_when, steps) => {
  const { onHelperEvent, scribe, calls } = setUp('recording')
  for (const step of ['paused', 'in use', ...steps]) {
    if (step === 'in use' || step === 'free')
      onHelperEvent('microphone.usage.changed', { isInUse: step === 'in use' })
    else scribe.set({ processingStatus: step, sessionId: 's1' }, 'status')
    vi.advanceTimersByTime(1000)
  }
  vi.advanceTimersByTime(3000)
  expect(calls).toEqual([])
})

it('says what matters only in a call once there is one, before or during the recording', () => {
  const { onHelperEvent, whenInCall, scribe } = setUp()
  const shown: string[] = []
  const callIsOpen = (isInUse: boolean) => {
    onHelperEvent('microphone.usage.changed', { isInUse })
    vi.advanceTimersByTime(3000)
  }
  const report = (processingStatus: string) => scribe.set({ processingStatus, sessionId: 's' }, 'status')
  report('recording')
  whenInCall(() => shown.push('of an earlier recording'))
  report('processing')
  report('recording')
  callIsOpen(true)
  callIsOpen(false)
  whenInCall(() => shown.push('joined later'))
  expect(shown).toEqual([])
  callIsOpen(true)
  whenInCall(() => shown.push('joined before'))
  callIsOpen(false)
  callIsOpen(true)
  expect(shown).toEqual(['joined later', 'joined before'])
})

it('does not end a recording that has just begun', () => {
  const { onHelperEvent, scribe, calls } = setUp()
  scribe.set({ processingStatus: 'recording', sessionId: 's1' }, 'status')
  vi.advanceTimersByTime(300)
  onHelperEvent('recording.stop', {})
  expect(calls).toEqual([])
  vi.advanceTimersByTime(700)
  onHelperEvent('recording.stop', {})
  expect(calls).toHaveLength(1)
})

it('treats a burst of identical events as one', () => {
  const { onHelperEvent, calls } = setUp()
  onHelperEvent('recording.start', { from: 'pill' })
  for (let i = 0; i < 3; i++) {
    vi.advanceTimersByTime(300)
    onHelperEvent('recording.start', { from: 'pill' })
  }
  expect(calls).toHaveLength(1)
  onHelperEvent('recording.start', { from: 'menu' })
  vi.setSystemTime(Date.now() - 3_600_000) // by the user, which is no reason to ignore the next press
  vi.advanceTimersByTime(500)
  onHelperEvent('recording.start', { from: 'pill' })
  expect(calls).toHaveLength(3)
})

it('opens a window for a result only if none is open', () => {
  const { onHelperEvent, calls, open } = setUp()
  onHelperEvent('scribe.result.view', { transactionId: 't1' })
  open.window = {} as BrowserWindow
  onHelperEvent('scribe.result.view', { transactionId: 't2' })
  expect(calls).toEqual([['focus'], ['open for', { transactionId: 't1' }], ['focus']])
})

it('responds to status requests, and rejects unknown ones', () => {
  const { onHelperRequest } = setUp('paused')
  const responder = { ok: vi.fn(), error: vi.fn() }
  onHelperRequest('scribe.getStatus', undefined, responder)
  expect(responder.ok).toHaveBeenCalledWith({
    processingStatus: 'paused',
    sessionId: 's1',
    hasPendingStartCommand: true,
    pendingStartCommandCount: 2,
  })
  onHelperRequest('scribe.reset', undefined, responder)
  expect(responder.error).toHaveBeenCalledWith({
    code: 'UNKNOWN_REQUEST',
    message: 'Unknown request: scribe.reset',
  })
})

it('debounces focus changes sent to the helper', () => {
  const window = Object.assign(new EventEmitter(), { isDestroyed: () => false, isFocused: () => true })
  const bridge = { isConnected: () => true, sendEvent: vi.fn() }
  const { trackWindowFocus, untrackWindowFocus } = createFocusTracker()
  trackWindowFocus(window as unknown as BrowserWindow, bridge)
  for (const event of ['focus', 'blur', 'restore']) window.emit(event)
  vi.advanceTimersByTime(50)
  for (const event of ['blur', 'focus']) window.emit(event)
  vi.advanceTimersByTime(50)
  window.emit('minimize')
  vi.advanceTimersByTime(50)
  expect(bridge.sendEvent.mock.calls).toEqual([
    ['app.focus.changed', { isFocused: true }],
    ['app.focus.changed', { isFocused: false }],
  ])
  untrackWindowFocus()
  expect(window.eventNames()).toEqual([])
})
