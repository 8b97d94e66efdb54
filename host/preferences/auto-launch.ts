import { app } from 'electron'
import type { HostChannels } from '../bridge/channels.ts'
import type { SettingsStore } from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'

/** Windows passes this argument at login, and the window then opens minimised. */
export const launchedAtLoginArgument = '--launched-at-login'

interface AutoLaunch {
  /** Registers the login item at the first start; later the user may have switched it off in the system's settings. */
  applyAtStart(): void
  getAutoLaunchPref(): boolean
  setAutoLaunchPref(enabled: boolean): void
  register(channels: HostChannels): void
}

/** Whether the app launches at login. On by default. */
export function createAutoLaunch(options: {
  environment: HostEnvironment
  store: SettingsStore
}): AutoLaunch {
  const { environment, store } = options

  function getAutoLaunchPref(): boolean {
    const enabled = store.get('enabled')
    return typeof enabled === 'boolean' ? enabled : true
  }

  function setAutoLaunchPref(enabled: boolean): void {
    store.set('enabled', enabled)
    if (!environment.packaged) return
    if (environment.platform === 'win32')
      app.setLoginItemSettings({ openAtLogin: enabled, args: enabled ? [launchedAtLoginArgument] : [] })
    else if (environment.platform === 'darwin') app.setLoginItemSettings({ openAtLogin: enabled })
  }

  /** What the system's settings show, or null if the program isn't listed there. */
  function readSystemSetting(): boolean | null {
    const { openAtLogin, status, launchItems } = app.getLoginItemSettings()
    if (environment.platform === 'win32') {
      const program = process.execPath.toLowerCase()
      const own = launchItems.filter(({ path }) => path.toLowerCase().includes(program))
      return own.length ? own.some(({ enabled }) => enabled) : null
    }
    if (openAtLogin || status === 'requires-approval') return openAtLogin
    // An item that the user has removed looks like one that was never added.
    return store.get('enabled') === true && status !== 'not-found' ? false : null
  }

  return {
    applyAtStart() {
      const chosen = environment.packaged && environment.platform !== 'linux' ? readSystemSetting() : null
      if (chosen === null) setAutoLaunchPref(getAutoLaunchPref())
      else store.set('enabled', chosen)
    },
    getAutoLaunchPref,
    setAutoLaunchPref,
    register(channels) {
      channels.handle('desktop:auto-launch:get', getAutoLaunchPref)
      channels.handle('desktop:auto-launch:update', (_page, enabled) => setAutoLaunchPref(enabled))
    },
  }
}
