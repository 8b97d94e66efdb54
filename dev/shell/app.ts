// The application lifecycle: the single-instance lock, folders, ready and quit.
import { EventEmitter } from 'node:events'
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, watch, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import type * as Electron from 'electron'
import { Browser, headless } from './browser.ts'
import { BrowserWindow } from './browser-window.ts'
import { desk } from './desk.ts'

/** The resources folder of a packaged program, with its archive extracted into "app". */
export const resourcesFolder = process.env['SHELL_RESOURCES']

/**
 * Stands in for Electron's app object. The host's first script may set switches and paths; start
 * then launches the browser and announces readiness. Ending goes through quit, which asks the host
 * and the windows, or through exit, which asks nobody. The ending flag ties these paths together:
 * it tells an intended shutdown from a browser that died and from a user closing the last window.
 */
export class App extends EventEmitter {
  isPackaged = !!resourcesFolder
  readonly commandLine = {
    // Switches are merely recorded here. The debugging port is read once in start, so it must be
    // set before then.
    appendSwitch: (name: string, value?: string) => void this.switches.set(name, value),
  }
  /** Resolves with this process's browser once the app is ready. */
  readonly browser: Promise<Browser>
  private readonly switches = new Map<string, string | undefined>()
  /**
   * Known folders and those given to setPath. Names without an entry are derived in getPath.
   */
  private readonly folders: Record<string, string> = {
    appData: join(homedir(), '.config'),
    home: homedir(),
    temp: tmpdir(),
    downloads: join(homedir(), 'Downloads'),
  }
  private browserStarted!: (browser: Browser) => void
  /**
   * Must stay above readiness, whose initializer assigns it: with native class fields, a
   * declaration further down would reset it to undefined.
   */
  private becameReady!: () => void
  private readonly readiness = new Promise<void>((resolve) => (this.becameReady = resolve))
  private ready = false
  /**
   * True while a quit is under way. It goes back to false when a window or a will-quit listener
   * refuses.
   */
  private ending = false

  constructor() {
    super()
    this.browser = new Promise((resolve) => (this.browserStarted = resolve))
  }

  /** Called by launch.mjs once the host's first script has run; it may have moved the user-data folder, or quit. */
  async start(): Promise<void> {
    if (this.ending) return
    const userData = this.getPath('userData')
    mkdirSync(userData, { recursive: true })
    const port = this.switches.get('remote-debugging-port')
    // Null means that no port was asked for; a switch value such as "9222" is passed as the number
    // 9222.
    const browser = await Browser.start(userData, port === undefined ? null : Number(port))
    // Electron reports a permission as granted until it is denied
    await browser.root.send('Browser.setPermission', {
      permission: { name: 'microphone' },
      setting: 'granted',
    })
    if (!headless()) desk.display = await browser.display()
    this.browserStarted(browser)
    // A browser that exits on its own takes the program down with code 1. During a quit its exit
    // is expected, and the quit path sets the code itself.
    void browser.exited.then(() => {
      if (!this.ending) this.exit(1)
    })
    // Set before the event, because listeners create windows right away and the BrowserWindow
    // constructor throws while the app is not ready. Promises from whenReady resolve after the
    // listeners have run.
    this.ready = true
    this.emit('ready', {}, {})
    this.becameReady()
  }

  whenReady(): Promise<void> {
    return this.readiness
  }
  isReady(): boolean {
    return this.ready
  }
  private about(): { name: string; productName?: string; version: string } {
    return JSON.parse(readFileSync(join(this.getAppPath(), 'package.json'), 'utf8')) as ReturnType<
      App['about']
    >
  }
  get name(): string {
    // The product name wins over the package name, which serves when there is none.
    const { name, productName = name } = this.about()
    return productName
  }
  getName(): string {
    return this.name
  }
  getVersion(): string {
    return this.about().version
  }
  getAppPath(): string {
    return resourcesFolder ? join(resourcesFolder, 'app') : process.cwd()
  }
  getPath(name: string): string {
    // A folder that was set comes first. Otherwise the name becomes a folder under appData, with
    // the app's own name standing in for userData. As the result is not stored, moving appData
    // also moves the folders derived from it.
    return this.folders[name] ?? join(this.folders['appData']!, name === 'userData' ? this.name : name)
  }
  setPath(name: string, path: string): void {
    this.folders[name] = path
  }
  getAppMetrics(): Electron.ProcessMetric[] {
    return []
  }
  setAsDefaultProtocolClient(scheme: string, _path?: string, _args?: string[]): boolean {
    desk.schemes.add(scheme)
    return true
  }
  setAppUserModelId(_id: string): void {}
  setLoginItemSettings(settings: Electron.Settings): void {
    desk.loginItem = settings
    // Registering again clears the mark that the user had switched the item off.
    desk.loginItemSwitchedOff = false
  }
  /** What macOS answers together with what Windows answers. */
  getLoginItemSettings(): Pick<
    Electron.LoginItemSettings,
    'openAtLogin' | 'wasOpenedAtLogin' | 'status' | 'launchItems'
  > {
    // A registered item that was switched off gives requires-approval and stays in launchItems
    // with enabled false. Without a registration the status is not-registered and the list is
    // empty.
    const { openAtLogin: isRegistered = false, args = [] } = desk.loginItem
    const enabled = isRegistered && !desk.loginItemSwitchedOff
    return {
      openAtLogin: enabled,
      wasOpenedAtLogin: false,
      status: enabled ? 'enabled' : isRegistered ? 'requires-approval' : 'not-registered',
      launchItems: isRegistered
        ? [{ name: this.getName(), path: process.execPath, args, scope: 'user', enabled }]
        : [],
    }
  }
  focus(_options?: { steal: boolean }): void {
    BrowserWindow.getAllWindows()[0]?.focus()
  }

  /**
   * A second instance quits immediately, so taking the lock and notifying the first instance must both be synchronous.
   * The lock is a file, and each message is a file next to it.
   */
  requestSingleInstanceLock(): boolean {
    // The lock lives in the user-data folder, so instances with different folders do not compete.
    // Set that folder before asking for the lock.
    const folder = join(this.getPath('userData'), 'instance')
    const owner = join(folder, 'owner')
    mkdirSync(folder, { recursive: true })
    // Each round either takes the lock, reports to a living owner and gives up, or removes a dead
    // owner's file and tries again.
    while (!tryToOwn(owner)) {
      if (isAlive(owner)) {
        const message = join(folder, String(process.pid))
        // Written under another name and then renamed, so the watching instance cannot read a
        // half-written message. The process id in the name keeps several starting instances from
        // overwriting each other.
        writeFileSync(`${message}.new`, JSON.stringify({ argv: process.argv, cwd: process.cwd() }))
        renameSync(`${message}.new`, `${message}.start`)
        return false
      }
      rmSync(owner, { force: true })
    }
    watch(folder, (_event, name) => {
      // Deleting a message also triggers the watcher, and one file may be reported more than once,
      // so a name whose file is gone is ignored.
      if (!name?.endsWith('.start') || !existsSync(join(folder, name))) return
      const { argv, cwd } = JSON.parse(readFileSync(join(folder, name), 'utf8')) as {
        argv: string[]
        cwd: string
      }
      rmSync(join(folder, name))
      this.emit('second-instance', {}, argv, cwd)
    }).unref()
    // Frees the lock on a normal exit. After a crash the file remains, and the next instance finds
    // its process gone.
    process.once('exit', () => rmSync(owner, { force: true }))
    return true
  }

  quit(): void {
    if (this.prevented('before-quit')) return
    const windows = BrowserWindow.getAllWindows()
    // Set before any window closes, so that windowClosed does not announce window-all-closed
    // during a quit.
    this.ending = true
    for (const window of windows) {
      // Each closing window checks whether it was the last. It has already left the window list
      // when closed is emitted.
      window.once('closed', () => this.endWithoutWindows())
      // A window that refuses to close cancels the quit
      void window.tryToClose().then((closes) => {
        if (!closes) this.ending = false
      })
    }
    // Covers a quit without open windows; with windows still open this call does nothing.
    this.endWithoutWindows()
  }

  private endWithoutWindows(): void {
    if (!this.ending || BrowserWindow.getAllWindows().length) return
    if (this.prevented('will-quit')) {
      this.ending = false
      return
    }
    // Before readiness the browser promise may still be pending, so waiting for it could hang the
    // quit.
    if (!this.ready) {
      this.exit(0)
      return
    }
    // The browser is closed first, then listeners hear quit, and the process ends last.
    void this.browser
      .then((browser) => browser.close())
      .then(() => {
        this.emit('quit', {}, 0)
        this.exit(0)
      })
  }

  windowClosed(): void {
    if (this.ending || BrowserWindow.getAllWindows().length) return
    // An emit without listeners returns false, so an app that does not handle the event quits with
    // its last window.
    if (!this.emit('window-all-closed')) this.quit()
  }

  /**
   * Listeners run synchronously inside emit, so one that calls preventDefault after an await is
   * too late.
   */
  private prevented(event: string): boolean {
    let prevented = false
    this.emit(event, { preventDefault: () => (prevented = true) })
    return prevented
  }

  exit(code = 0): void {
    this.ending = true
    process.exit(code)
  }
}

function tryToOwn(file: string): boolean {
  try {
    // The wx flag makes creation fail if the file exists, so of several processes just one can
    // create it.
    writeFileSync(file, String(process.pid), { flag: 'wx' })
    return true
  } catch {
    return false // held, or left by a process that died
  }
}

function isAlive(ownerFile: string): boolean {
  try {
    // Signal 0 delivers nothing and merely tests whether the process exists. A missing owner file
    // also ends in the catch and counts as not alive.
    process.kill(Number(readFileSync(ownerFile, 'utf8')), 0)
    return true
  } catch {
    return false
  }
}
