/*
 * Exercises the window code without a real window: an event emitter plays the page, and the tests
 * emit Electron's events on it, then read back what was called or reported. `setUp` builds that
 * page and its window, and `setUpLoader` adds a page loader. What happens outside the page, such
 * as message boxes and URLs opened in the browser, is read from `desk`, whose state is shared
 * between tests. Time is faked, so a wait passes only when a test advances it.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { desk } from '../../dev/shell/desk.ts'
import type { Reporting, WebServer } from '../contracts.ts'
import { silentReporting } from '../testing.ts'
import { reloadAfterCrashes } from './crash-reload.ts'
import { askBeforeLeaving } from './leave-or-stay.ts'
import { createPageLoader } from './load.ts'
import { windowSize } from './main-window.ts'
import { createIsOwnPage, keepOnOwnPages } from './own-pages.ts'
import { createPageReadiness } from './page-readiness.ts'

// The fake clock covers `Date` too, so elapsed times that the code computes, such as the
// watchdog's, move in step with its timers.
beforeEach(() => void vi.useFakeTimers({ now: 1_000_000_000 }))
afterEach(() => void vi.useRealTimers())

const minute = 60_000

/**
 * `reports` holds errors as "component: message" and events by their bare name in a single list,
 * so one comparison checks both what was reported and in which order.
 */
function setUp() {
  const reports: string[] = []
  const reporting: Reporting = {
    ...silentReporting,
    reportError: (error, { component }) => reports.push(`${component}: ${(error as Error).message}`),
    reportEvent: (name) => reports.push(name),
  }
  // Allows everything until `setWindowOpenHandler` replaces it, so an expected "deny" also proves
  // that a handler was installed.
  let openHandler: (details: { url: string }) => { action: string } = () => ({ action: 'allow' })
  const page = Object.assign(new EventEmitter(), {
    reload: vi.fn<() => void>(),
    setWindowOpenHandler: (handler: typeof openHandler) => (openHandler = handler),
  })
  const loadURL = vi.fn<(url: string) => Promise<void>>(async () => {})
  const loadFile = vi.fn<(path: string) => Promise<void>>(async () => {})
  const restore = vi.fn<() => void>()
  // Still claims to be minimised after `restore`, so the mock can count repeated attempts to bring
  // the window forward.
  const minimized = { isMinimized: () => true, restore, show() {}, focus() {} }
  const window = { webContents: page, isDestroyed: () => false, ...minimized, loadURL, loadFile }
  return {
    reporting,
    reports,
    page,
    restore,
    window: window as unknown as BrowserWindow,
    loadURL,
    loadFile,
    // Looks the handler up at the call, since the code under test installs it after `setUp` has
    // returned.
    open: (url: string) => openHandler({ url }).action,
  }
}

function setUpLoader(
  signedIn: boolean,
  start: WebServer['startWebServer'] = async () => 'http://127.0.0.1:1',
) {
  const given = setUp()
  const loader = createPageLoader(given.window, {
    reporting: given.reporting,
    writeOverlayLog: () => {},
    tokens: { isSignedIn: () => signedIn } as never,
    webServer: { startWebServer: start } as WebServer,
    loginPage: '/login.html',
  })
  return { ...given, loader }
}

it('shows the login page when the application can not be served', async () => {
  const quiet = vi.spyOn(console, 'log').mockImplementation(() => {})
  const { loader, reports, loadFile } = setUpLoader(true, () => Promise.reject(new Error('no port')))
  // False although a page is showing, because it is the login page. `createMainWindow` announces
  // `applicationLoaded` only on true.
  expect(await loader.loadFirstPage()).toBe(false)
  expect(reports).toEqual(['window_load_started', 'webserver: no port', 'window_load_completed'])
  expect(loadFile).toHaveBeenCalledWith('/login.html')

  const redirected = setUpLoader(true)
  // -3 is the code of an aborted load, as when another navigation replaces this one. It counts as
  // a success, and no error is reported.
  redirected.loadURL.mockRejectedValue(Object.assign(new Error(' (-3) loading'), { code: '', errno: -3 }))
  expect(await redirected.loader.loadFirstPage()).toBe(true)
  expect(redirected.reports).toEqual(['window_load_started'])
  quiet.mockRestore()
})

it('retries a failed load three times, and resets the count after a successful load', async () => {
  const { loader, loadURL, reports } = setUpLoader(true)
  const attempts: number[] = []
  for (const wait of [1000, 3000, 8000]) {
    loader.scheduleLoadRetry('did-fail-load')
    await vi.advanceTimersByTimeAsync(wait - 1)
    // Counted from one millisecond before the wait is over, so a retry that came early would leave
    // 0 here instead of 1.
    const before = loadURL.mock.calls.length
    await vi.advanceTimersByTimeAsync(1)
    attempts.push(loadURL.mock.calls.length - before)
  }
  expect(attempts).toEqual([1, 1, 1])
  loader.scheduleLoadRetry('did-fail-load')
  expect(reports.at(-1)).toBe('webserver: Main window load retries exhausted')
  loader.loaded(true)
  loader.scheduleLoadRetry('did-fail-load')
  await vi.advanceTimersByTimeAsync(1000)
  // Three retries plus one: after `loaded(true)` the first wait is 1000 ms again.
  expect(loadURL).toHaveBeenCalledTimes(4)
})

it('skips the retry when the application has loaded, but not when the login page has', async () => {
  const { loader, loadFile, loadURL } = setUpLoader(true)
  loader.scheduleLoadRetry('did-fail-load')
  loader.loaded(true)
  await vi.advanceTimersByTimeAsync(minute)
  expect(loadURL).not.toHaveBeenCalled()
  loader.scheduleLoadRetry('did-fail-load')
  loader.loaded(false)
  await vi.advanceTimersByTimeAsync(minute)
  expect(loadURL).toHaveBeenCalledTimes(1)

  const quiet = vi.spyOn(console, 'log').mockReturnValue()
  // With the application refused and the login page's load aborted, `loadFirstPage` must still
  // resolve to false instead of rejecting.
  loadURL.mockRejectedValue(new Error('ERR_CONNECTION_REFUSED (-102)'))
  loadFile.mockRejectedValue(new Error('ERR_ABORTED (-3)'))
  expect(await loader.loadFirstPage()).toBe(false)
  quiet.mockRestore()
})

it('reloads a crashed page three times in five minutes, and then when the doctor starts it again', async () => {
  const { page, window, reporting, reports } = setUp()
  reloadAfterCrashes(window, { reporting, writeOverlayLog: () => {} })
  const crash = (reason = 'crashed') => {
    page.emit('render-process-gone', {}, { reason, exitCode: 1 })
    // Fires timers that have no delay without moving the clock, so a reload put off by such a
    // timer is counted before `crash` returns.
    vi.advanceTimersByTime(0)
  }
  crash('clean-exit')
  for (let i = 0; i < 4; i++) {
    crash()
    vi.advanceTimersByTime(minute)
  }
  expect([page.reload.mock.calls.length, reports.at(-1), desk.messages.splice(0)]).toEqual([
    3,
    'renderer: Renderer crash loop — not reloading',
    ['NalvoScribe has stopped several times'],
  ])
  // Lets pending promises settle, so that the answer to the message box can lead to the fourth
  // reload.
  await vi.advanceTimersByTimeAsync(0)
  expect(page.reload).toHaveBeenCalledTimes(4)
  // Only four minutes have passed since the first crash, so this reload shows that the doctor's
  // restart also cleared the count.
  crash()
  expect(page.reload).toHaveBeenCalledTimes(5)
})

it('reports a page that never becomes ready, but not one that was ready early or is gone', () => {
  const { reporting, reports } = setUp()
  const readiness = createPageReadiness(reporting)
  // Ready before the watchdog is armed: arming then does nothing, and no "renderer_ready" is
  // reported, as there is no start time to measure from.
  readiness.signalled()
  readiness.armRendererReadyWatchdog('http://127.0.0.1:1/')
  vi.advanceTimersByTime(minute)
  readiness.reset()
  readiness.armRendererReadyWatchdog('http://127.0.0.1:1/')
  readiness.reset()
  vi.advanceTimersByTime(minute)
  expect(reports).toEqual([])
  readiness.armRendererReadyWatchdog('http://127.0.0.1:1/')
  // Exactly the watchdog's limit, so it fires and reports the error. Arming again starts a new
  // wait, which the signal ends after 3 seconds with "renderer_ready".
  vi.advanceTimersByTime(20_000)
  readiness.armRendererReadyWatchdog('http://127.0.0.1:1/')
  vi.advanceTimersByTime(3000)
  readiness.signalled()
  expect(reports).toEqual(['renderer: Renderer never signalled ready after load', 'renderer_ready'])
})

// The second and third rows name the same file with different escapes, which only a comparison of
// decoded paths treats alike. An escaped slash makes `fileURLToPath` throw, which counts as
// foreign. The folder `pages-of-another` shares a prefix with `pages`, but its relative path
// starts with "..". A port that isn't a number makes the whole URL unparsable.
it.each([
  ['http://127.0.0.1:3876/session?id=1', true],
  ['file:///DRRAO~1/app%20[%C3%A9]/pages/index.html#/main/', true],
  ['file:///DRRAO%7E1/app%20%5B%C3%A9%5D/pages/index.html', true],
  ['file:///DRRAO~1/app%20[%C3%A9]/pages/..%2Fsecret.html', false],
  ['http://127.0.0.1:3877/', false],
  ['http://127.0.0.1:3876.evil.test/', false],
  ['http://user@evil.test/', false],
  ['file:///DRRAO~1/app%20[%C3%A9]/pages/../secret.html', false],
  ['file:///DRRAO~1/app%20[%C3%A9]/pages-of-another/index.html', false],
  ['data:text/html,x', false],
  ['', false],
])('decides whether %s is its own page', (url, own) => {
  const isOwnPage = createIsOwnPage({
    ownFolder: '/DRRAO~1/app [é]/pages',
    webServerUrl: () => 'http://127.0.0.1:3876',
  })
  expect(isOwnPage(url)).toBe(own)
})

it('fits the window on a scaled screen', () => {
  expect(windowSize()).toMatchObject({ minWidth: 1024, minHeight: 660 })
  const { display } = desk
  // Runs even if an expectation below fails, so later tests don't inherit the small screen.
  onTestFinished(() => void (desk.display = display))
  // 1366 x 768 pixels at 125 %, less the taskbar
  desk.display = { ...display, workArea: { x: 0, y: 0, width: 1093, height: 574 } }
  // The width stays at 1024, since 1093 is available; the height drops from 660 to 574, and the
  // minimum with it.
  expect(windowSize()).toEqual({ width: 1024, height: 574, minWidth: 1024, minHeight: 574 })
})

it('opens the print settings in its own window, and other URLs in the browser', () => {
  desk.opened.length = 0
  const { page, window, open } = setUp()
  keepOnOwnPages(
    window,
    (url) => url.startsWith('http://own'),
    () => ({}),
  )
  const actions = [
    'http://own/settings/print',
    'http://own/session',
    'https://elsewhere.test/',
    'file:///etc/passwd',
  ].map(open)
  expect(actions).toEqual(['allow', 'deny', 'deny', 'deny'])
  const preventDefault = vi.fn<() => void>()
  page.emit('will-navigate', { preventDefault }, 'http://own/queue')
  page.emit('will-navigate', { preventDefault }, 'https://other.test/')
  page.emit('will-redirect', { preventDefault, isMainFrame: false }, 'https://embedded.test/')
  expect(preventDefault).toHaveBeenCalledTimes(1)
  expect(desk.opened).toEqual(['https://elsewhere.test/', 'https://other.test/'])
})

it('asks in the restored window before it closes a page that blocks unload, except at a quit', () => {
  const { page, restore, window } = setUp()
  let ending = false
  askBeforeLeaving(window, { records: () => false, isEnding: () => ending, waitForSaves: () => false })
  // In Electron, `preventDefault` on this event lets the page unload despite its objection, so
  // true means that the page goes. It is read right after the emit, so the decision has to be made
  // synchronously.
  const goes = () => {
    let gone = false
    page.emit('will-prevent-unload', { preventDefault: () => (gone = true) })
    return gone
  }
  // Button 0 leaves and button 1 stays. The third question has no answer listed and must stay too.
  desk.pressedButtons = [0, 1]
  expect([goes(), goes(), goes()]).toEqual([true, false, false])
  expect(restore).toHaveBeenCalledTimes(3)
  ending = true
  expect(goes()).toBe(true)
})
