import { createRequire } from 'node:module'
import { join } from 'node:path'
import { autoUpdater as nativeUpdater } from 'electron'
import type * as ElectronUpdater from 'electron-updater'
import type { HostEnvironment } from '../environment.ts'

/** Checks a feed for a new version, and downloads, verifies and installs it. */
export interface UpdateEngine {
  /** Null when this installation can't be updated. */
  check(): Promise<{ version: string; isNewer: boolean } | null>
  download(): Promise<unknown>
  /** Quits, installs the downloaded version and launches it. */
  quitAndInstall(): void
}

export interface UpdateEvents {
  available(version: string): void
  notAvailable(version: string): void
  progress(percent: number): void
  downloaded(version: string): void
  /** macOS has unpacked the download, so a restart will install it immediately. */
  staged(): void
  failed(error: Error): void
  log(message: string): void
}

export type CreateUpdateEngine = (
  environment: HostEnvironment,
  feedUrl: string,
  events: UpdateEvents,
) => UpdateEngine

export const createUpdateEngine: CreateUpdateEngine = (environment, feedUrl, events) => {
  const { platform, packaged, folders } = environment
  // Loaded lazily: it is large, and only an installed program needs it
  const library = createRequire(import.meta.url)('electron-updater') as typeof ElectronUpdater
  const Updater = { win32: library.NsisUpdater, darwin: library.MacUpdater, linux: library.AppImageUpdater }
  const updater = new Updater[platform]()
  updater.autoDownload = false
  updater.disableWebInstaller = true
  // On Windows a shutdown right after the quit could cut the installer off when it has removed the old version. macOS
  // needs this to stage the download
  updater.autoInstallOnAppQuit = platform === 'darwin'
  // Written by the packager; names the publisher who must have signed an update
  updater.updateConfigPath = join(folders.resources, 'app-update.yml')
  updater.forceDevUpdateConfig = packaged
  updater.logger = { info: log, warn: log, error: log }
  updater.setFeedURL({ provider: 'generic', url: feedUrl })

  updater.on('update-available', ({ version }) => events.available(version))
  updater.on('update-not-available', ({ version }) => events.notAvailable(version))
  updater.on('download-progress', ({ percent }) => events.progress(percent))
  updater.on('update-downloaded', ({ version }) => events.downloaded(version))
  updater.on('error', (error) => events.failed(error))
  if (platform === 'darwin') nativeUpdater.on('update-downloaded', () => events.staged())

  function log(message: unknown): void {
    events.log(String(message))
  }

  return {
    async check() {
      const result = await updater.checkForUpdates()
      return result && { version: result.updateInfo.version, isNewer: result.isUpdateAvailable }
    },
    download: () => updater.downloadUpdate(),
    quitAndInstall: () => updater.quitAndInstall(),
  }
}
