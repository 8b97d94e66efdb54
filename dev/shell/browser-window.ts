// A window backed by a Chromium target. It caches the window's last known state, and emits events when that changes.
import { EventEmitter } from 'node:events'
import { pathToFileURL } from 'node:url'
import type { Protocol } from 'devtools-protocol'
import type * as Electron from 'electron'
import { sleep } from '../../common/sleep.ts'
import type { Browser } from './browser.ts'
import { WebContents, type PageHost } from './web-contents.ts'

/**
 * What a window needs from the application: readiness for the constructor, the browser to open in,
 * and a notice after each close.
 */
interface WindowHost extends PageHost {
  isReady(): boolean
  browser(): Promise<Browser>
  windowClosed(): void
}

/**
 * Must be set before the first window is created, because the constructor asks it for readiness.
 */
let host: WindowHost
export function setWindowHost(given: WindowHost): void {
  host = given
}

/**
 * Open windows in order of creation. The constructor adds a window and gone removes it, and the
 * app's quit logic counts on this list.
 */
const windows = new Set<BrowserWindow>()

/**
 * Methods that change the window return at once and put the work in the page's queue, while
 * getters answer from cached values. Chromium's reports come back through follow and syncState,
 * which update the cache and emit the matching events. Hiding is imitated by minimising, so
 * visible is kept apart from the window state.
 */
export class BrowserWindow extends EventEmitter {
  /**
   * A fresh array, so callers can loop over it while windows close.
   */
  static getAllWindows = () => [...windows]
  static getFocusedWindow = () => [...windows].find((w) => w.isFocused()) ?? null
  static fromWebContents = (page: unknown) => [...windows].find((w) => w.webContents === page) ?? null
  static fromId = (id: number) => [...windows].find((w) => w.id === id) ?? null

  readonly webContents: WebContents
  private state: Protocol.Browser.WindowState = 'normal'
  /**
   * The position and size in the normal state; other states do not overwrite it.
   */
  private bounds: Electron.Rectangle
  private visible: boolean
  /**
   * Stays 0 until follow has asked Chromium, and for offscreen pages throughout. Bounds calls do
   * nothing while it is 0.
   */
  private windowId = 0
  private title: string

  constructor(options: Electron.BrowserWindowConstructorOptions = {}) {
    super()
    if (!host.isReady()) throw new Error('Cannot create BrowserWindow before app is ready')
    // Listed before Chromium has opened anything, so the app counts the window as open from the
    // first moment.
    windows.add(this)
    const { width = 800, height = 600, x, y } = options
    this.bounds = { x: x ?? 0, y: y ?? 0, width, height }
    // A window is shown unless show is explicitly false; leaving it out means visible.
    this.visible = options.show !== false
    this.title = options.title ?? 'Electron'
    const prefs = options.webPreferences ?? {}
    const hidden = !!prefs.offscreen
    // A constructor cannot wait, so the page receives the promise of its target and later work is
    // queued behind it.
    const opened = host
      .browser()
      .then((browser) => (hidden ? browser.openHidden() : browser.openWindow({ width, height, x, y })))
    const page = (this.webContents = new WebContents(host, prefs, opened))
    // A close by the user asks the host's close listeners, just as a close from code does.
    page.onUserClose = () => this.isClosePrevented()
    void page.enqueue(() => this.follow(hidden)).catch(() => {})
    // Announced just once, and just for a window still hidden when its first load finishes, the
    // usual moment for the host to show it.
    page.once('did-finish-load', () => {
      if (!this.visible) this.emit('ready-to-show')
    })
    // Focus changes are passed straight on. Any other notice leads to a comparison with Chromium's
    // actual window.
    page.on('shell-window', (what: string) => {
      if (what === 'focus' || what === 'blur') this.emit(what)
      else void this.syncState()
    })
  }

  get id(): number {
    return this.webContents.id
  }

  private async follow(hidden: boolean): Promise<void> {
    const { root } = await host.browser()
    const { targetId } = this.webContents
    // Registered before the offscreen case returns, so offscreen windows also learn that their
    // target is gone.
    root.when('Target.targetDestroyed', (e) => {
      if (e.targetId === targetId) this.gone()
    })
    if (hidden) return
    root.when('Target.targetInfoChanged', ({ targetInfo }) => {
      if (targetInfo.targetId === targetId) this.onTitleChanged(targetInfo.title)
    })
    this.windowId = (await root.send('Browser.getWindowForTarget', { targetId })).windowId
    if (this.visible) return
    // A window created hidden is opened and then minimised. The state is recorded by hand, since
    // no sync follows here.
    await this.setBrowserBounds({ windowState: 'minimized' })
    this.state = 'minimized'
  }

  private onTitleChanged(title: string): void {
    // Target information also arrives for other changes, so an unchanged title stops here.
    if (title === this.webContents.getTitle()) return
    this.webContents.titleChanged(title)
    // A listener can keep the window's title as it is, though the page has already taken the new
    // one.
    let kept = false
    this.emit('page-title-updated', { preventDefault: () => (kept = true) }, title, true)
    if (!kept) this.title = title
  }

  private isClosePrevented(): boolean {
    let stay = false
    this.emit('close', { preventDefault: () => (stay = true) })
    return stay
  }

  private gone(): void {
    // The set tells whether the window was still listed, so a second notice does not emit closed
    // again. Removal comes before the event because the app's listeners check whether any windows
    // are left.
    if (!windows.delete(this)) return
    this.webContents.gone()
    this.emit('closed')
    host.windowClosed()
  }

  private async setBrowserBounds(bounds: Protocol.Browser.Bounds): Promise<void> {
    if (!this.windowId) return
    const { root } = await host.browser()
    await root.send('Browser.setWindowBounds', { windowId: this.windowId, bounds })
  }

  /** Compares Chromium's window with the cached state, and emits events for the changes. */
  private async syncState(): Promise<void> {
    if (!this.windowId || this.isDestroyed()) return
    const { root } = await host.browser()
    const seen = await root.send('Browser.getWindowBounds', { windowId: this.windowId }).catch(() => null)
    if (!seen) return // closed meanwhile
    const { windowState: now = 'normal', left = 0, top = 0, width = 0, height = 0 } = seen.bounds
    const before = this.state
    this.state = now
    // Maximised, minimised and full-screen sizes are not recorded, so the normal bounds survive
    // those states.
    if (now === 'normal') this.bounds = { x: left, y: top, width, height }
    // The new state is kept even for a hidden window, but without events; otherwise hide would be
    // reported as a minimise.
    if (now === before || !this.visible) return
    // Events for leaving a state come before those for entering one. Going from full screen to
    // minimised emits leave-full-screen, then minimize. Going from maximised to minimised emits
    // minimize alone, because unmaximize requires the normal state.
    if (before === 'minimized') this.emit('restore')
    if (before === 'fullscreen') this.emit('leave-full-screen')
    if (before === 'maximized' && now === 'normal') this.emit('unmaximize')
    if (now === 'minimized') this.emit('minimize')
    if (now === 'maximized') this.emit('maximize')
    if (now === 'fullscreen') this.emit('enter-full-screen')
  }

  private change(windowState: Protocol.Browser.WindowState): void {
    const job = async () => {
      // Chromium requires going through the normal state
      if (this.state !== 'normal' && windowState !== 'normal')
        await this.setBrowserBounds({ windowState: 'normal' })
      // From maximised to full screen this is the second request, after the step to normal; from
      // normal it is the first.
      await this.setBrowserBounds({ windowState })
      await sleep(60) // the window manager applies it asynchronously
      // Events follow what Chromium reports, so a change that the window manager refused is not
      // announced.
      await this.syncState()
    }
    this.webContents.enqueue(job).catch(() => {})
  }

  loadURL(url: string): Promise<void> {
    return this.webContents.loadURL(url)
  }
  loadFile(path: string, options?: { hash?: string }): Promise<void> {
    // The path is escaped before the hash is added, so a # within a file name is not mistaken for
    // the start of the hash.
    return this.loadURL(pathToFileURL(path).href + (options?.hash ? `#${options.hash}` : ''))
  }
  show(): void {
    const was = this.visible
    this.visible = true
    // Whatever `state` says: the minimising that `hide` queued may not have happened yet
    if (!was) this.change('normal')
    this.focus()
    if (!was) this.emit('show')
  }
  hide(): void {
    const was = this.visible
    // Cleared before the change is queued, so that the sync after it stays silent and the host
    // receives hide alone.
    this.visible = false
    this.change('minimized')
    if (was) this.emit('hide')
  }
  focus(): void {
    const { webContents } = this
    const job = async () => {
      const { root } = await host.browser()
      // The target id is read when the job runs, not when focus is called, as the page may not
      // have opened by then.
      await root.send('Target.activateTarget', { targetId: webContents.targetId })
    }
    webContents.enqueue(job).catch(() => {})
  }
  blur(): void {}
  minimize(): void {
    this.change('minimized')
  }
  restore(): void {
    this.change('normal')
  }
  /**
   * Maximising a hidden window also shows it. The show event is emitted at once, whereas maximize
   * follows from the sync.
   */
  maximize(): void {
    const was = this.visible
    this.visible = true
    this.change('maximized')
    if (!was) this.emit('show')
  }
  unmaximize(): void {
    this.change('normal')
  }
  setFullScreen(on: boolean): void {
    // Leaving full screen leads to the normal state, even if the window was maximised before.
    this.change(on ? 'fullscreen' : 'normal')
  }
  close(): void {
    void this.tryToClose()
  }
  /** Returns whether the window closes; the host or the page may prevent it. */
  async tryToClose(): Promise<boolean> {
    // The host is asked first, and the page is not consulted once the host has refused. A failure
    // in the queued close counts as closed, so a quit is not cancelled by a page that has already
    // gone.
    if (this.isClosePrevented()) return false
    return this.webContents.enqueue(() => this.webContents.closeUnlessBlocked()).catch(() => true)
  }
  destroy(): void {
    // The load is abandoned directly, outside the queue, and closing is then queued. Neither the
    // host's close listeners nor closeUnlessBlocked gets a say.
    this.webContents.abandonLoad()
    this.webContents.enqueue(() => this.webContents.close()).catch(() => {})
  }

  isVisible(): boolean {
    return this.visible && this.state !== 'minimized'
  }
  isFocused(): boolean {
    return this.webContents.isFocused()
  }
  isMinimized(): boolean {
    // A hidden window is minimised in Chromium too, but to the host it is hidden, not minimised.
    return this.visible && this.state === 'minimized'
  }
  isMaximized(): boolean {
    return this.state === 'maximized'
  }
  isFullScreen(): boolean {
    return this.state === 'fullscreen'
  }
  isDestroyed(): boolean {
    return this.webContents.isDestroyed()
  }

  getBounds(): Electron.Rectangle {
    // A copy, so a caller that changes the result does not alter the cached bounds.
    return { ...this.bounds }
  }
  setBounds(bounds: Partial<Electron.Rectangle>): void {
    // Merges a partial change into the cache: a width of 500 on an 800 by 600 window gives 500 by
    // 600 at the old position. Getters return the new bounds at once, before Chromium has applied
    // them.
    Object.assign(this.bounds, bounds)
    const { x: left, y: top, width, height } = this.bounds
    this.webContents.enqueue(() => this.setBrowserBounds({ left, top, width, height })).catch(() => {})
  }
  /** Where the window is when it is neither maximised nor full screen. */
  getNormalBounds(): Electron.Rectangle {
    return { ...this.bounds }
  }
  getTitle(): string {
    return this.title
  }
  setTitle(title: string): void {
    // Kept in the cache without telling Chromium. A later title change in the page replaces it
    // unless a listener prevents that.
    this.title = title
  }

  // Chromium's windows have no such settings, so they are only stored for the getters
  private readonly settings = {
    minimumSize: [0, 0] as [number, number],
    resizable: true,
    minimizable: true,
    maximizable: true,
  }
  getMinimumSize(): [number, number] {
    return this.settings.minimumSize
  }
  setMinimumSize(width: number, height: number): void {
    this.settings.minimumSize = [width, height]
  }
  isResizable(): boolean {
    return this.settings.resizable
  }
  setResizable(on: boolean): void {
    this.settings.resizable = on
  }
  isMinimizable(): boolean {
    return this.settings.minimizable
  }
  setMinimizable(on: boolean): void {
    this.settings.minimizable = on
  }
  isMaximizable(): boolean {
    return this.settings.maximizable
  }
  setMaximizable(on: boolean): void {
    this.settings.maximizable = on
  }
  setAlwaysOnTop(_on: boolean, _level?: string): void {}
  center(): void {}
}
