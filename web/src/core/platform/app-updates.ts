import { hostMember, nothing } from './bridge'

/** Update events. Past events are replayed to a late subscriber, except the progress. */
export const appUpdates = {
  onUpdateAvailable: (handler: (update: { version: string }) => void): (() => void) =>
    hostMember('desktopSettingsApi', 'onUpdateAvailable')?.(handler) ?? nothing,
  onUpdateProgress: (handler: (progress: { percent: number }) => void): (() => void) =>
    hostMember('desktopSettingsApi', 'onUpdateProgress')?.(handler) ?? nothing,
  onUpdateReady: (handler: () => void): (() => void) =>
    hostMember('desktopSettingsApi', 'onUpdateReady')?.(handler) ?? nothing,
  onUpdateInstalling: (handler: () => void): (() => void) =>
    hostMember('desktopSettingsApi', 'onUpdateInstalling')?.(handler) ?? nothing,

  /** Restarts the application into the new version. */
  async install(): Promise<void> {
    await hostMember('desktopSettingsApi', 'relaunchAndInstall')?.()
  },
}
export type AppUpdatesAdapter = typeof appUpdates
