import { app } from 'electron'
import type { HostChannels } from '../bridge/channels.ts'
import type { SettingsStore } from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'

/** Windows passes this argument at login, and the window then opens minimised. */
export const launchedAtLoginArgument = '--launched-at-login'

interface AutoLaunch {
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

  return {
    getAutoLaunchPref,
    setAutoLaunchPref,
    register(channels) {
      channels.handle('desktop:auto-launch:get', getAutoLaunchPref)
      channels.handle('desktop:auto-launch:update', (_page, enabled) => setAutoLaunchPref(enabled))
    },
  }
}
