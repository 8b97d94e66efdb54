// Replaces the 'electron' module when the host runs outside Electron. It has only what the host uses; anything else is
// undefined, so using it fails immediately. Importing this has no side effects.
import { EventEmitter } from 'node:events'
import type * as Electron from 'electron'
import { App } from './app.ts'
import { BrowserWindow, setWindowHost } from './browser-window.ts'
import {
  desk,
  dialog,
  globalShortcut as shortcuts,
  Menu,
  MenuItem,
  nativeImage,
  Notification,
  powerSaveBlocker,
  pushNotifications,
  roles,
  systemPreferences,
  Tray,
} from './desk.ts'
import { ipcMain } from './ipc-main.ts'
import { netRequest, sessionCookies } from './net-request.ts'
import { createSafeStorage } from './safe-storage.ts'
import { Session } from './session.ts'
import type { WebContents } from './web-contents.ts'

export const app = new App()
// MenuItem.click calls this for an item with the quit role; until this assignment it does nothing.
roles.quit = () => app.quit()

/** Throws before the app is ready, as Electron does. In unit tests it never becomes ready. */
const afterReady = <T extends object>(name: string, api: T): T =>
  new Proxy(api, {
    // The check runs on each property access, not when wrapping, so the exports below can be built
    // at import time.
    get(target, key, receiver) {
      if (process.versions['electron'] && !app.isReady())
        throw new Error(`${name} cannot be used before the app is ready`)
      return Reflect.get(target, key, receiver) as unknown
    },
  })

/**
 * The browser is passed as a function, so nothing asks for it while this module loads.
 */
const defaultSession = new Session(() => app.browser)
// Before the app is ready there is no waiting for the browser; the request simply gets no cookies
// from it.
sessionCookies.headerFor = async (url) => (app.isReady() ? (await app.browser).cookieHeader(url) : '')
export const session = {
  get defaultSession() {
    // In unit tests the app never becomes ready
    if (process.versions['electron'] && !app.isReady())
      throw new TypeError('Session can only be received when app is ready')
    return defaultSession
  },
  // Every partition shares the one default session, and going through the getter applies the same
  // readiness check.
  fromPartition: (_name: string, _options?: object) => session.defaultSession,
}
/**
 * Read from the constant and not through the getter above, which can throw while the app is not
 * ready.
 */
export const protocol = defaultSession.protocol

/** Node's fetch never passes through Chromium, so a handler's own forwarding is not intercepted again. */
export const net = {
  fetch: (input: string | Request, init?: RequestInit & { bypassCustomProtocolHandlers?: boolean }) =>
    fetch(input, init),
  isOnline: () => desk.online,
  request: netRequest,
}

export const clipboard = {
  // The desk copy is set synchronously, so a readText straight after sees the new text while the
  // browser is still copying. Each write replaces both formats.
  write({ text = '', html = '' }: Electron.Data): void {
    desk.clipboard = { text, html }
    void app.browser.then((browser) => browser.copy(text, html))
  },
  readText: () => desk.clipboard.text,
}

export const shell = {
  // The URL is recorded first, so it is listed even if openOutside is null or fails. A failure
  // there rejects this call.
  openExternal: async (url: string) => {
    desk.opened.push(url)
    await desk.openOutside?.(url)
  },
  // The path is only recorded; nothing is opened.
  openPath: async (path: string) => {
    desk.opened.push(path)
    return ''
  },
}

export const globalShortcut = afterReady('globalShortcut', shortcuts)
export const safeStorage = afterReady(
  'safeStorage',
  createSafeStorage(() => app.getPath('userData')),
)
export const powerMonitor = new EventEmitter()
export const nativeTheme = Object.assign(new EventEmitter(), {
  shouldUseDarkColors: false,
  shouldUseDarkColorsForSystemIntegratedUI: false,
})
export const crashReporter = { start: (_options: Electron.CrashReporterStartOptions) => {} }
export const autoUpdater = new EventEmitter()
/**
 * Each call reads desk.display afresh, because that object is replaced once the real display is
 * known. A stored reference would keep the initial 1600 by 1000.
 */
const displays = {
  getPrimaryDisplay: () => desk.display,
  getDisplayMatching: () => desk.display,
  getDisplayNearestPoint: () => desk.display,
  getAllDisplays: () => [desk.display],
}
export const screen = afterReady('screen', Object.assign(new EventEmitter(), displays))
export const webContents = {
  getAllWebContents: () => BrowserWindow.getAllWindows().map((w) => w.webContents),
}

// Windows reach the app, the browser and the session's handlers through these callbacks.
setWindowHost({
  isReady: () => app.isReady(),
  browser: () => app.browser,
  message: (from, message) => ipcMain.receive(from, message),
  windowClosed: () => app.windowClosed(),
  // The window is returned while its page is still loading, so a failed load can only be logged
  // here.
  openAllowed(url, options) {
    const window = new BrowserWindow(options)
    window.loadURL(url).catch((error: unknown) => console.error('[shell] window', url, error))
    return window
  },
  // The app decides first, then Chromium is told the same answer. Both finish before this
  // resolves, so the setting is in place when the caller goes on.
  async permission(from, name, mediaTypes) {
    const allowed = await askPermission(from, name, mediaTypes)
    const { root } = await app.browser
    const url = new URL(from.getURL())
    // One call per requested type: ['audio', 'video'] sets microphone, then camera. An origin is
    // passed for http and https pages only, as a file URL has no usable one.
    for (const type of mediaTypes)
      await root.send('Browser.setPermission', {
        permission: { name: type === 'audio' ? 'microphone' : 'camera' },
        setting: allowed ? 'granted' : 'denied',
        ...(url.protocol.startsWith('http') ? { origin: url.origin } : {}),
      })
    return allowed
  },
  permissionCheck(from, name, mediaType) {
    const requestingUrl = from.getURL()
    const details = { isMainFrame: true, requestingUrl, mediaType: mediaType as 'audio' }
    const page = from as unknown as Electron.WebContents
    // Only a missing handler, or one that returns null or undefined, falls back to true; an
    // explicit false is kept.
    return defaultSession.permissionCheck?.(page, name as 'media', requestingUrl, details) ?? true
  },
  displayMedia: (_from, videoRequested, audioRequested) =>
    new Promise((done) => {
      const request = { videoRequested, audioRequested, userGesture: true, frame: null, securityOrigin: '' }
      // Reduces the handler's streams to flags: a video source alone gives video true and audio
      // false. Null, or streams with neither, resolves to null.
      const answer = (streams: Electron.Streams | null) =>
        done(
          streams && (streams.video || streams.audio)
            ? { video: !!streams.video, audio: !!streams.audio }
            : null,
        )
      // Without a handler the capture is refused, whereas askPermission grants when none is set.
      if (defaultSession.display) defaultSession.display(request, answer)
      else done(null)
    }),
})

function askPermission(from: WebContents, name: string, mediaTypes: string[]): Promise<boolean> {
  const { permission } = defaultSession
  if (!permission) return Promise.resolve(true)
  const details = { mediaTypes, isMainFrame: true, requestingUrl: from.getURL() }
  // The handler answers by calling done, possibly much later; the promise stays pending until
  // then.
  return new Promise((done) =>
    permission(from as unknown as Electron.WebContents, name as 'media', done, details),
  )
}

export {
  BrowserWindow,
  dialog,
  ipcMain,
  Menu,
  MenuItem,
  nativeImage,
  Notification,
  powerSaveBlocker,
  pushNotifications,
  systemPreferences,
  Tray,
}
/**
 * Serves code that uses the default import. A new named export must be added here as well to be
 * reachable that way.
 */
export default {
  app,
  autoUpdater,
  BrowserWindow,
  clipboard,
  crashReporter,
  dialog,
  globalShortcut,
  ipcMain,
  Menu,
  MenuItem,
  nativeImage,
  nativeTheme,
  net,
  Notification,
  powerMonitor,
  powerSaveBlocker,
  protocol,
  pushNotifications,
  safeStorage,
  screen,
  session,
  shell,
  systemPreferences,
  Tray,
  webContents,
}
