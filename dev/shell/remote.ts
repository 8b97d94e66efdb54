// Lets the test that started this process inspect and operate the simulated desktop (desk.ts).
import { app, BrowserWindow, powerMonitor } from './electron.ts'
import { desk, type Menu, type MenuItem } from './desk.ts'

interface MenuEntry {
  id?: string | undefined
  label: string
  sublabel?: string | undefined
  enabled: boolean
  checked: boolean
  items?: MenuEntry[] | undefined
}

interface WindowState {
  id: number
  url: string
  title: string
  visible: boolean
  focused: boolean
  minimized: boolean
  maximized: boolean
  bounds: { x: number; y: number; width: number; height: number }
}

/**
 * Copies a menu into plain data, since click functions and menu objects can't cross the process
 * channel. Hidden items are left out along with their submenus. A missing menu gives undefined,
 * which ends the recursion, while an empty one gives an empty list.
 */
const menuEntries = (menu: Menu | null | undefined): MenuEntry[] | undefined =>
  menu?.items
    .filter((item) => item.visible)
    .map(({ id, label, sublabel, enabled, checked, submenu }) => ({
      id,
      label,
      sublabel,
      enabled,
      checked,
      items: menuEntries(submenu),
    }))

/**
 * Accepts an item's id or its label. A missing or disabled item throws, so the test's call fails
 * instead of silently doing nothing.
 */
function pressItem(menu: Menu | null | undefined, name: string): void {
  const item: MenuItem | null | undefined = menu?.find((i) => i.id === name || i.label === name)
  if (!item) throw new Error(`There is no menu item ${name}`)
  if (!item.enabled) throw new Error(`The menu item ${name} is disabled`)
  item.click()
}

/**
 * Without an id, takes the first window in the list. Throws if there is none, so callers can use
 * the result unchecked.
 */
const windowOf = (id: number | undefined) => {
  const window = id === undefined ? BrowserWindow.getAllWindows()[0] : BrowserWindow.fromId(id)
  if (!window) throw new Error('There is no such window')
  return window
}

/** What a test can call, by name, over the process's message channel. */
const remoteCalls = {
  // A snapshot for one reply: later changes to the desktop show up only in another call. Maps are
  // turned into arrays because they would not survive JSON.
  desk: () => ({
    menu: menuEntries(desk.menu),
    trays: desk.trays.map(({ title, toolTip, menu }) => ({ title, toolTip, items: menuEntries(menu) })),
    notifications: desk.notifications.map(({ options }) => ({ title: options.title, body: options.body })),
    shortcuts: [...desk.shortcuts.keys()],
    opened: desk.opened,
    clipboard: desk.clipboard,
    blockers: [...desk.blockers.values()],
    messages: desk.messages,
    loginItem: desk.loginItem,
  }),
  windows: (): WindowState[] =>
    BrowserWindow.getAllWindows().map((window) => ({
      id: window.id,
      url: window.webContents.getURL(),
      title: window.getTitle(),
      visible: window.isVisible(),
      focused: window.isFocused(),
      minimized: window.isMinimized(),
      maximized: window.isMaximized(),
      bounds: window.getBounds(),
    })),
  pressMenu: (name: string) => pressItem(desk.menu, name),
  pressTray: (name: string) => pressItem(desk.trays[0]?.menu, name),
  pressShortcut(accelerator: string) {
    // The lookup is by exact key, so the accelerator must be spelled as it was registered.
    const pressed = desk.shortcuts.get(accelerator)
    if (!pressed) throw new Error(`Nothing is registered for ${accelerator}`)
    pressed()
  },
  // Adds one entry per call, so two calls queue two choices. The void drops the new length that
  // push() returns, which would otherwise be sent as the reply's value.
  chooseFiles: (paths: string[]) => void desk.chosenFiles.push(paths),
  pressButton: (index: number) => void desk.pressedButtons.push(index),
  setMicrophone: (state: typeof desk.microphone) => void (desk.microphone = state),
  /** Emits an application event, such as "activate" or "open-url". */
  emitApp: (event: string, ...args: unknown[]) => void app.emit(event, { preventDefault() {} }, ...args),
  wakeUp: () => void powerMonitor.emit('resume'),
  /** Shuts the computer down, as Windows does: a program that doesn't hold it is ended without "before-quit". */
  shutDown() {
    let isHeld = false
    // Every window is asked, even after one has objected, and a single preventDefault() is enough
    // to keep the program running. It must be called during the event, because isHeld is read
    // right after the loop.
    for (const window of BrowserWindow.getAllWindows())
      window.emit('query-session-end', { preventDefault: () => (isHeld = true), reasons: ['shutdown'] })
    if (!isHeld) app.exit(0)
  },
  /** Like clicking the window's close button. */
  async closeWindow(id?: number) {
    const { webContents } = windowOf(id)
    if (!webContents.onUserClose()) await webContents.closeUnlessBlocked()
  },
  crashPage: (id?: number) =>
    void windowOf(id)
      .webContents.session.send('Page.crash')
      .catch(() => {}),
  evaluate: (code: string, id?: number) => windowOf(id).webContents.executeJavaScript(code, true),
  // Base64, because the reply travels as a message and text passes through it unchanged.
  picture: async (id?: number) => (await windowOf(id).webContents.capturePage()).toPNG().toString('base64'),
  scanWhatsAppCode: () => desk.phone?.scan(),
  endWhatsApp: (statusCode: number) => desk.phone?.hangUp(statusCode),
  whatsAppMessages: () => desk.phone?.messages ?? [],
  debuggingUrl: async () => (await app.browser).debuggingUrl(),
  quit: () => app.quit(),
  /** Ends the host and its pages at once, as a crash or a power cut does. Never answers: wait for `program.exited`. */
  async kill() {
    ;(await app.browser).kill()
    process.kill(process.pid, 'SIGKILL')
  },
} as const

/**
 * Derived from the object itself, so a call added or changed there changes the type that a test is
 * checked against.
 */
export type RemoteCalls = typeof remoteCalls
type RemoteCall = { id: number; call: keyof RemoteCalls; args: unknown[] }
export type RemoteReply = { id: number; value?: unknown; error?: string }

export function serveTest(): void {
  // process.send exists only if the parent opened a message channel. Started by hand, the host
  // runs without any of this.
  if (!process.send) return
  const reply = (message: RemoteReply) => process.send?.(message)
  process.on('message', (message: RemoteCall) => {
    const call = remoteCalls[message.call] as (...args: unknown[]) => unknown
    // The async wrapper turns a synchronous throw, such as that of windowOf(), into a rejection,
    // so it is answered like a failed promise rather than ending the process as an uncaught
    // exception. Calls are not queued: a slow one can be answered after a later one, so the id
    // pairs each reply with its request.
    void (async () => call(...message.args))().then(
      (value) => reply({ id: message.id, value }),
      (error: unknown) => reply({ id: message.id, error: String(error) }),
    )
  })
  // The channel must not keep the process alive. If it disconnects, the test is gone
  process.channel?.unref()
  process.once('disconnect', () => app.exit(1))
}
