// The simulated desktop apart from windows (menus, tray, dialogs and so on), as plain state in Electron's shapes. Tests
// read and drive it; the host never sees it.
import { EventEmitter } from 'node:events'
import { existsSync } from 'node:fs'
import type * as Electron from 'electron'

export const desk = {
  /** Replaced by the real display if there is one. */
  display: {
    size: { width: 1600, height: 1000 },
    workArea: { x: 0, y: 0, width: 1600, height: 1000 },
    scaleFactor: 1,
  },
  menu: null as Menu | null,
  trays: [] as Tray[],
  notifications: [] as Notification[],
  shortcuts: new Map<string, () => void>(),
  /** Shortcuts that another program holds. */
  takenShortcuts: new Set<string>(),
  /** URLs that were opened externally. */
  opened: [] as string[],
  /** Opens a URL externally, if the machine has a browser for it. */
  openOutside: null as ((url: string) => void | Promise<void>) | null,
  /** URL schemes that the app has registered. */
  schemes: new Set<string>(),
  clipboard: { text: '', html: '' },
  blockers: new Map<number, string>(),
  loginItem: {} as Electron.Settings,
  /** The user has switched the login item off in the system's settings. */
  loginItemSwitchedOff: false,
  /** What the user will choose in the next file dialogs; an empty list cancels. */
  chosenFiles: [] as string[][],
  /** Which button the user will press in the next message boxes; the cancel button if none is queued. */
  pressedButtons: [] as number[],
  messages: [] as string[],
  microphone: 'granted' as ReturnType<Electron.SystemPreferences['getMediaAccessStatus']>,
  online: true,
  phone: null as LinkedPhone | null,
}

/** The phone that the host has linked WhatsApp with, or is linking. */
interface LinkedPhone {
  scan(): void
  /** Ends the connection, as a lost network (408) or the phone itself (401) does. */
  hangUp(statusCode: number): void
  messages: { to: string; fileName: string; caption?: string; text: string }[]
}

/** Set by electron.ts: the actions of menu items that have a role. */
export const roles = { quit: () => {} }

export class MenuItem {
  label: string
  enabled: boolean
  checked: boolean
  visible: boolean
  readonly id: string | undefined
  readonly type: string
  readonly role: string | undefined
  readonly accelerator: string | undefined
  readonly sublabel: string | undefined
  readonly submenu: Menu | undefined
  private readonly onClick: Electron.MenuItemConstructorOptions['click']

  constructor(options: Electron.MenuItemConstructorOptions) {
    const { submenu } = options
    this.label = options.label ?? options.role ?? ''
    this.enabled = options.enabled ?? true
    this.checked = options.checked ?? false
    this.visible = options.visible ?? true
    this.id = options.id
    this.type = options.type ?? (submenu ? 'submenu' : 'normal')
    this.role = options.role
    this.accelerator = options.accelerator ?? undefined
    this.sublabel = options.sublabel
    if (Array.isArray(submenu)) this.submenu = Menu.buildFromTemplate(submenu)
    else if (submenu) this.submenu = submenu as unknown as Menu
    this.onClick = options.click
  }

  /** Simulates a user's click: a disabled item does nothing, and a checkbox toggles first. */
  click(): void {
    if (!this.enabled) return
    if (this.type === 'checkbox') this.checked = !this.checked
    if (this.role === 'quit') roles.quit()
    else this.onClick?.(this as unknown as Electron.MenuItem, undefined, {})
  }
}

export class Menu {
  items: MenuItem[] = []
  static buildFromTemplate(template: (Electron.MenuItemConstructorOptions | Electron.MenuItem)[]): Menu {
    const menu = new Menu()
    menu.items = template.map((item) => new MenuItem(item as Electron.MenuItemConstructorOptions))
    return menu
  }
  static setApplicationMenu(menu: Menu | null): void {
    desk.menu = menu
  }
  static getApplicationMenu(): Menu | null {
    return desk.menu
  }
  getMenuItemById(id: string): MenuItem | null {
    return this.find((item) => item.id === id)
  }
  /** The first matching item in this menu or its submenus. */
  find(matches: (item: MenuItem) => boolean): MenuItem | null {
    for (const item of this.items) {
      const found = matches(item) ? item : item.submenu?.find(matches)
      if (found) return found
    }
    return null
  }
}

export class Tray extends EventEmitter {
  title = ''
  toolTip = ''
  menu: Menu | null = null
  image: unknown
  private destroyed = false

  constructor(image: unknown) {
    super()
    this.image = image
    desk.trays.push(this)
  }
  setTitle(title: string): void {
    this.title = title
  }
  getTitle(): string {
    return this.title
  }
  setToolTip(text: string): void {
    this.toolTip = text
  }
  setContextMenu(menu: Menu | null): void {
    this.menu = menu
  }
  setImage(image: unknown): void {
    this.image = image
  }
  isDestroyed(): boolean {
    return this.destroyed
  }
  destroy(): void {
    this.destroyed = true
    desk.trays = desk.trays.filter((tray) => tray !== this)
  }
}

export class Notification extends EventEmitter {
  static isSupported = () => true
  readonly options: Electron.NotificationConstructorOptions
  constructor(options: Electron.NotificationConstructorOptions) {
    super()
    this.options = options
  }
  show(): void {
    desk.notifications.push(this)
    this.emit('show', {})
  }
  close(): void {
    desk.notifications = desk.notifications.filter((notification) => notification !== this)
    this.emit('close', {})
  }
}

const modifiers = /^(command|cmd|control|ctrl|commandorcontrol|cmdorctrl|alt|option|altgr|shift|super|meta)$/i
const keys =
  /^([\x21-\x2a\x2c-\x7e]|f([1-9]|1\d|2[0-4])|plus|space|tab|capslock|numlock|scrolllock|backspace|delete|insert|return|enter|up|down|left|right|home|end|pageup|pagedown|esc(ape)?|volume(up|down|mute)|media(nexttrack|previoustrack|stop|playpause)|printscreen|num(\d|dec|add|sub|mult|div))$/i

function isAccelerator(text: string): boolean {
  const parts = text.split('+')
  const key = parts.pop() ?? ''
  return keys.test(key) && parts.every((part) => modifiers.test(part))
}

export const globalShortcut = {
  register(accelerator: string, pressed: () => void): boolean {
    if (!isAccelerator(accelerator))
      throw new TypeError(`Error processing argument at index 0, conversion failure from ${accelerator}`)
    if (desk.takenShortcuts.has(accelerator) || desk.shortcuts.has(accelerator)) return false
    desk.shortcuts.set(accelerator, pressed)
    return true
  },
  unregister: (accelerator: string) => void desk.shortcuts.delete(accelerator),
  isRegistered: (accelerator: string) => desk.shortcuts.has(accelerator),
  unregisterAll: () => desk.shortcuts.clear(),
}

/** Dialog calls take an optional parent window before their options. */
const lastOf = <T>(args: unknown[]) => args.at(-1) as T

export const dialog = {
  showOpenDialog: async (..._args: unknown[]) => {
    const filePaths = desk.chosenFiles.shift() ?? []
    return { canceled: !filePaths.length, filePaths }
  },
  showSaveDialog: async (..._args: unknown[]) => {
    const [filePath = ''] = desk.chosenFiles.shift() ?? []
    return { canceled: !filePath, filePath }
  },
  showMessageBox: async (...args: unknown[]) => ({
    response: press(lastOf<Electron.MessageBoxOptions>(args)),
    checkboxChecked: false,
  }),
  showMessageBoxSync: (...args: unknown[]) => press(lastOf<Electron.MessageBoxSyncOptions>(args)),
  showErrorBox: (title: string, content: string) => void desk.messages.push(`${title}: ${content}`),
}

function press(options: Electron.MessageBoxSyncOptions): number {
  desk.messages.push(options.message)
  return desk.pressedButtons.shift() ?? options.cancelId ?? 0
}

export const powerSaveBlocker = {
  start(type: string): number {
    const id = Math.max(0, ...desk.blockers.keys()) + 1
    desk.blockers.set(id, type)
    return id
  },
  stop: (id: number) => desk.blockers.delete(id),
  isStarted: (id: number) => desk.blockers.has(id),
}

export const pushNotifications = Object.assign(new EventEmitter(), {
  /** As on a Mac without the entitlement for push messages. */
  registerForAPNSNotifications: async (): Promise<string> => {
    throw new Error('no valid “aps-environment” entitlement string found for application')
  },
  unregisterForAPNSNotifications: () => {},
})

export const systemPreferences = {
  getMediaAccessStatus: (_kind: string) => desk.microphone,
  askForMediaAccess: async (_kind: string) => desk.microphone === 'granted',
}

export const nativeImage = {
  createFromPath: (path: string) => image(existsSync(path) ? path : ''),
}

function image(path: string) {
  const self = {
    path,
    template: false,
    setTemplateImage: (template: boolean) => void (self.template = template),
    resize: () => self,
  }
  return self
}
