/*
 * Tests the notifications and the permission prompt together against a fake Electron. The fakes
 * record shown notifications, prompt windows and opened links in one shared object, which is reset
 * before each test. A helper builds a fresh instance per simulated launch and routes channel
 * messages through an emitter, so a test can play the part of a page or of the prompt.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { beforeEach, expect, it, vi } from 'vitest'
import type { HostChannels } from '../bridge/channels.ts'
import type { NotificationPromptAction } from '../bridge/contract.ts'
import { memoryStore } from '../testing.ts'
import { createNotifications } from './notifications.ts'

/**
 * Hoisted because vi.mock is moved above the imports, and its factory needs this object to exist
 * by then.
 */
const system = vi.hoisted(() => ({
  focused: null as object | null,
  shown: [] as { options: { title: string }; emit(event: string): void }[],
  prompts: [] as { options: object; page: string; closed: boolean }[],
  opened: [] as string[],
}))
vi.mock('electron', async () => {
  // Imported in here because the hoisted factory can't rely on the file's own import of
  // EventEmitter being ready.
  const { EventEmitter: Emitter } = await import('node:events')
  return {
    Notification: class extends Emitter {
      static isSupported = () => true
      readonly options: { title: string }
      constructor(options: { title: string }) {
        super()
        this.options = options
      }
      /**
       * Records the instance itself, so that a test can emit "click" on it.
       */
      show = () => void system.shown.push(this)
    },
    BrowserWindow: class extends Emitter {
      static getFocusedWindow = () => system.focused
      readonly state: (typeof system.prompts)[number]
      constructor(options: object) {
        super()
        this.state = { options, page: '', closed: false }
        system.prompts.push(this.state)
      }
      /**
       * Merges the position into the recorded options, where the test of the prompt's placement
       * looks for x and y.
       */
      setBounds = (bounds: object) => Object.assign(this.state.options, bounds)
      show = () => {}
      loadFile = async (page: string) => void (this.state.page = page)
      close() {
        this.state.closed = true
        // The code under test drops its reference to the window on this event, as it would with a
        // real one.
        this.emit('closed')
      }
    },
    shell: { openExternal: async (url: string) => void system.opened.push(url) },
  }
})

beforeEach(() => {
  // Changes the object in place, because the fakes hold a reference to it.
  Object.assign(system, { focused: null, shown: [], prompts: [], opened: [] })
})

/** Simulates one launch of the app. The store persists across launches. */
function start(store = memoryStore(), permission = 'default') {
  const clicked = vi.fn()
  // Stands for the main page's answer to the permission query, whatever script is passed.
  const webContents = { executeJavaScript: async () => permission }
  const main = { webContents, getBounds: () => ({ x: 100, y: 50, width: 1000, height: 700 }) }
  const notifications = createNotifications({
    platform: 'darwin',
    store,
    mainWindow: { get: () => main as unknown as BrowserWindow },
    promptPage: 'prompt.html',
    promptPreload: 'prompt.cjs',
    clicked,
    // Drops the callback, which amounts to no call being in progress.
    whenInCall: () => {},
  })
  const pages = new EventEmitter()
  notifications.registerChannels({
    on: (channel: string, handler: () => void) => pages.on(channel, handler),
    handle: (channel: string, handler: () => void) => pages.on(channel, handler),
  } as unknown as HostChannels)
  const answer = (action: NotificationPromptAction) => pages.emit('notification-prompt:action', null, action)
  return { ...notifications, clicked, pages, answer }
}

/**
 * Pending promise callbacks run before setImmediate fires, so the prompt's chain of awaits on the
 * fakes has finished by then.
 */
const settled = () => new Promise((done) => setImmediate(done))

it('suppresses the host’s own notifications while the app has the focus', () => {
  const { showNotification, pages, clicked } = start()
  system.focused = {}
  showNotification({ title: 'Analysis Complete', body: 'Ready' })
  pages.emit('notification:show', null, { title: 'Of a page', body: 'Now', data: { sessionId: 's1' } })
  // Held back by whenInCall, not by the focus, since requests from pages ignore the focus.
  pages.emit('notification:show', null, { title: 'Nobody is in a call', onlyInCall: true })
  expect(system.shown.map(({ options }) => options.title)).toEqual(['Of a page'])
  system.shown[0]!.emit('click')
  expect(clicked).toHaveBeenCalledWith({ sessionId: 's1' })
})

it('prompts for the permission once on every third launch', async () => {
  const store = memoryStore()
  const prompts: number[] = []
  for (let i = 1; i <= 7; i++) {
    const { maybeShowNotificationPrompt, answer } = start(store)
    maybeShowNotificationPrompt()
    // The second call in the same launch must neither open a window nor raise the count.
    maybeShowNotificationPrompt()
    await settled()
    prompts.push(system.prompts.length)
    // A denial closes the window but stores nothing, so later launches may prompt again.
    answer('deny')
  }
  // Running totals: windows open at launches 1, 4 and 7, where the count modulo 3 is 1.
  expect(prompts).toEqual([1, 1, 1, 2, 2, 2, 3])
  // x is 100 + 1000 - 300 - 16 = 784, and y is 50 + 60 = 110.
  expect(system.prompts[0]).toMatchObject({
    options: { x: 784, y: 110, width: 300, height: 210 },
    page: 'prompt.html',
    closed: true,
  })
})

it.each(['allow', 'neverAsk', 'granted'] as const)('stops prompting after: %s', async (end) => {
  const store = memoryStore()
  const first = start(store, end)
  first.maybeShowNotificationPrompt()
  await settled()
  if (end !== 'granted') first.answer(end)
  expect(system.opened).toHaveLength(end === 'allow' ? 1 : 0)
  // Four more launches would include the next prompting one, the fourth, if the stored flag didn't
  // stop it. They report "default", so after "granted" too only the flag can hold them back.
  for (let i = 0; i < 4; i++) start(store).maybeShowNotificationPrompt()
  await settled()
  expect(system.prompts).toHaveLength(end === 'granted' ? 0 : 1)
})
