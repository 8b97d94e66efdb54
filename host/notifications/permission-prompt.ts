/*
 * Decides once per launch whether to offer notification permission on macOS, and runs the small
 * window that does so. The settings store carries the launch count and the stop flag between
 * launches, while the closure holds the window that is open now. The window's answer arrives
 * separately, closes it, and may set the flag.
 */
import { BrowserWindow, shell } from 'electron'
import type { NotificationPromptAction } from '../bridge/contract.ts'
import type { MainWindow, Notifications, SettingsStore } from '../contracts.ts'
import type { Platform } from '../environment.ts'

const size = { width: 300, height: 210 }
const offset = { right: 16, top: 60 }
const everyNthStart = 3
const systemSettings = 'x-apple.systempreferences:com.apple.preference.notifications'

/**
 * Also set when the permission turns out to be granted or the doctor chooses to allow, so it means
 * that prompting is over, not only that it was refused.
 */
const neverAskKey = 'notification.neverAsk'
const countKey = 'notification.sessionCount'

export interface PermissionPromptOptions {
  platform: Platform
  store: SettingsStore
  mainWindow: Pick<MainWindow, 'get'>
  showNotification: Notifications['showNotification']
  /** Paths of the prompt's page and of its preload script. */
  promptPage: string
  promptPreload: string
}

/**
 * On macOS the doctor has to allow notifications: a small window beside the main one offers it on every third launch.
 */
export function createPermissionPrompt(options: PermissionPromptOptions) {
  const { platform, store, mainWindow, showNotification } = options
  let checked = false
  let prompt: BrowserWindow | null = null

  async function maybeShowNotificationPrompt(): Promise<void> {
    if (platform !== 'darwin' || checked) return
    // Set before the first await, so a second call during the permission check can't count the
    // launch twice.
    checked = true
    if (store.get(neverAskKey) === true) return
    if (await isGranted()) {
      store.set(neverAskKey, true)
      return
    }
    const stored = store.get(countKey)
    // A missing or non-numeric value counts as 0, which makes the first counted launch number 1.
    const count = (typeof stored === 'number' ? stored : 0) + 1
    store.set(countKey, count)
    // Remainder 1 rather than 0 makes the very first launch prompt, then the fourth and the
    // seventh.
    if (count % everyNthStart === 1) await show()
  }

  // Asks the main window's page. Without a window, or if the script fails, the answer is false and
  // the launch counts towards a prompt.
  async function isGranted(): Promise<boolean> {
    try {
      const page = mainWindow.get()?.webContents
      return (await page?.executeJavaScript('Notification.permission')) === 'granted'
    } catch (error) {
      console.error('Failed to check native notification permission:', error)
      return false
    }
  }

  async function show(): Promise<void> {
    const parent = mainWindow.get()
    if (!parent) return
    const window = new BrowserWindow({
      ...size,
      parent,
      title: 'Enable Notifications',
      frame: false,
      resizable: false,
      movable: false,
      minimizable: false,
      maximizable: false,
      skipTaskbar: true,
      alwaysOnTop: true,
      show: false,
      webPreferences: { preload: options.promptPreload },
    })
    prompt = window
    window.on('closed', () => (prompt = null))
    const place = () => {
      // Looked up on each call, since the main window may have moved or gone by then.
      const main = mainWindow.get()?.getBounds()
      if (main)
        window.setBounds({
          ...size,
          x: main.x + main.width - size.width - offset.right,
          y: main.y + offset.top,
        })
    }
    place()
    // The window stays hidden until its page can be painted, and is placed again in case the main
    // window moved while it loaded.
    window.once('ready-to-show', () => {
      place()
      window.show()
    })
    await window.loadFile(options.promptPage)
  }

  function answered(action: NotificationPromptAction): void {
    prompt?.close()
    prompt = null
    // Any other answer just closes the window, so the count leads to another prompt later.
    if (action === 'allow' || action === 'neverAsk') store.set(neverAskKey, true)
    if (action !== 'allow') return
    showNotification({
      title: 'NalvoScribe',
      body: 'Enable notifications in System Settings to receive updates on your sessions.',
    })
    void shell.openExternal(systemSettings)
  }

  return { maybeShowNotificationPrompt: () => void maybeShowNotificationPrompt(), answered }
}
