/*
 * Builds the application menu and keeps its recording item in step with the recording state.
 * setApplicationMenu builds and installs the whole menu once from the given options;
 * refreshToggleItem later finds the recording item by its id in the installed menu and changes its
 * label. Clicks go out in three ways: as scribe commands, as messages pushed to the main window's
 * page, or as direct calls such as the update check. Items that macOS expects in the app menu sit
 * in File on other platforms.
 */
import { Menu, type MenuItemConstructorOptions } from 'electron'
import { push } from '../bridge/channels.ts'
import type { MainWindow, ScribeState, SendScribeCommand } from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'
import { openInBrowser } from '../window/own-pages.ts'

const toggleItemId = 'recording-toggle'
/**
 * Without `as const` the type would widen to string and no longer fit Electron's template types.
 */
const separator = { type: 'separator' as const }

interface ApplicationMenuOptions {
  environment: HostEnvironment
  mainWindow: Pick<MainWindow, 'openMainWindow' | 'page'>
  scribe: ScribeState
  commands: { sendScribeCommand: SendScribeCommand }
  autoLaunch: { getAutoLaunchPref(): boolean; setAutoLaunchPref(enabled: boolean): void }
  runUpdateCheck: (reason: string) => void
}

const toggleLabel = (scribe: ScribeState) => (scribe.recordingRunning ? 'Stop Recording' : 'Start Recording')

/** Updates the label of the Start/Stop Recording item. */
export function refreshToggleItem(scribe: ScribeState): void {
  const menu = Menu.getApplicationMenu()
  const item = menu?.getMenuItemById(toggleItemId)
  // Does nothing before a menu is installed, and skips the reinstall when the label is already
  // right, so it can be called on any state change.
  if (!menu || !item || item.label === toggleLabel(scribe)) return
  item.label = toggleLabel(scribe)
  // Installs the same menu object again with its new label, so the items and their click handlers
  // stay as they were built.
  Menu.setApplicationMenu(menu)
}

export function setApplicationMenu(options: ApplicationMenuOptions): void {
  Menu.setApplicationMenu(buildApplicationMenu(options))
}

function buildApplicationMenu(options: ApplicationMenuOptions): Menu {
  const { environment, mainWindow, scribe, commands, autoLaunch } = options
  const isMac = environment.platform === 'darwin'
  // Returns a click handler for the channel. The window is opened first and the page is looked up
  // after that, at the time of the click, so the message goes to the page the window has then.
  const toPage = (channel: 'app:open-user-defaults' | 'app:logout') => () => {
    // On macOS it may be hidden
    mainWindow.openMainWindow()
    push(mainWindow.page(), channel)
  }

  const launchAtLogin: MenuItemConstructorOptions = {
    label: 'Launch at Login',
    type: 'checkbox',
    checked: autoLaunch.getAutoLaunchPref(),
    // Electron flips a checkbox before calling click, so `checked` is already the new value to
    // store.
    click: ({ checked }) => autoLaunch.setAutoLaunchPref(checked),
  }
  const toggle: MenuItemConstructorOptions = {
    id: toggleItemId,
    label: toggleLabel(scribe),
    accelerator: environment.platform === 'win32' ? 'Alt+S' : 'Ctrl+S',
    // The state is read at the click, not when the menu was built, so the command fits the current
    // state even if the label has not been refreshed.
    click: () => commands.sendScribeCommand(scribe.recordingRunning ? 'stop' : 'start', 'menu'),
  }

  // The conditional spreads keep Launch at Login and Quit in one place each: in the app menu on
  // macOS, in File elsewhere. Force Reload and the developer tools appear in unpackaged builds
  // alone.
  return Menu.buildFromTemplate([
    ...(isMac ? [macMenu(options, launchAtLogin, toPage('app:open-user-defaults'))] : []),
    {
      label: 'File',
      submenu: [
        toggle,
        separator,
        ...(isMac ? [] : [launchAtLogin, separator]),
        { role: 'close' },
        ...(isMac ? [] : [{ role: 'quit' as const }]),
      ],
    },
    {
      label: 'Edit',
      submenu: [
        { role: 'undo' },
        { role: 'redo' },
        separator,
        { role: 'cut' },
        { role: 'copy' },
        { role: 'paste' },
        { role: 'pasteAndMatchStyle' },
        { role: 'delete' },
        { role: 'selectAll' },
      ],
    },
    {
      label: 'View',
      submenu: [
        { role: 'togglefullscreen' },
        separator,
        { role: 'reload' },
        ...(environment.packaged
          ? []
          : [{ role: 'forceReload' as const }, { role: 'toggleDevTools' as const }]),
      ],
    },
    {
      label: 'Window',
      submenu: [
        { role: 'minimize' },
        { role: 'zoom' },
        ...(isMac ? [separator, { role: 'front' as const }] : [{ role: 'close' as const }]),
      ],
    },
    {
      role: 'help',
      submenu: [
        { label: 'Learn More', click: () => openInBrowser(environment.settings.productSite) },
        { label: 'Logout', click: toPage('app:logout') },
      ],
    },
  ])
}

/**
 * Receives the Launch at Login item and the settings handler ready-made, because
 * buildApplicationMenu also needs the first for File and the function behind the second for
 * Logout.
 */
function macMenu(
  { runUpdateCheck }: ApplicationMenuOptions,
  launchAtLogin: MenuItemConstructorOptions,
  openSettings: () => void,
): MenuItemConstructorOptions {
  return {
    role: 'appMenu',
    submenu: [
      { role: 'about' },
      { label: 'Check for Updates...', click: () => runUpdateCheck('menu') },
      separator,
      { label: 'Settings…', accelerator: 'CmdOrCtrl+,', click: openSettings },
      separator,
      launchAtLogin,
      { role: 'services' },
      separator,
      { role: 'hide' },
      { role: 'hideOthers' },
      { role: 'unhide' },
      separator,
      { role: 'quit' },
    ],
  }
}
