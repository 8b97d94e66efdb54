/*
 * Takes an application update from the first check through the download to the restart that
 * installs it, and tells the windows where it stands. The engine, created at the first check,
 * reports through callbacks that change the shared `state` flags, and those flags decide what the
 * next click or menu choice does. One trigger starts the download and a later one installs, which
 * ends in `restart`. On macOS the restart also waits until the engine reports the update as
 * staged. `setupAutoUpdates` registers the channels and timers; without it, only a direct
 * `runUpdateCheck` looks for updates.
 */
import { app, dialog } from 'electron'
import { singleFlight } from '../../common/single-flight.ts'
import { push, pushToAllWindows, type HostChannels } from '../bridge/channels.ts'
import type { Reporting, Updates, WriteLog } from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'
import { updateFeedUrl } from './feed.ts'
import { createUpdateEngine, type CreateUpdateEngine, type UpdateEngine } from './update-engine.ts'

/**
 * Five hours, or 18,000,000 ms. The reason 'interval-5h' in `setupAutoUpdates` repeats the figure,
 * so change both together.
 */
const checkIntervalMs = 5 * 60 * 60 * 1000
/** Loading the engine takes a moment, and the window comes first. */
const firstCheckDelayMs = 2000

interface UpdatesOptions {
  environment: HostEnvironment
  reporting: Reporting
  channels: HostChannels
  writeUpdaterLog: WriteLog
  /** Also receives the most important log lines. */
  secondLog: WriteLog
  /** False while a recording runs or is still uploading. */
  mayRestart: () => boolean
  /** False if the doctor has unsaved edits, and chose to stay. */
  saveEdits: () => Promise<boolean>
  createEngine?: CreateUpdateEngine
}

/** Checks for new versions automatically. The doctor decides whether to download and install one. */
export function createUpdates(options: UpdatesOptions): Updates {
  const { environment, reporting, channels, writeUpdaterLog, secondLog, mayRestart, saveEdits } = options
  const { platform, packaged, version: ownVersion, arch } = environment
  // The flags are not exclusive: `available` stays true beside `downloaded`. When `installing` is
  // set before staging, the restart is promised but has not begun.
  const state = { available: false, downloading: false, downloaded: false, installing: false, staged: false }
  let availableVersion: string | null = null
  let engine: UpdateEngine | null = null
  let feedUrl: string | null = null
  let timers: NodeJS.Timeout[] = []

  // With `downloaded` true and `staged` false this is true on Windows but false on macOS.
  const isReady = () => state.downloaded && (platform !== 'darwin' || state.staged)

  function writeBothLogs(message: string, data?: unknown): void {
    writeUpdaterLog(message, data)
    secondLog(message, data)
  }

  const report = (error: unknown, extra: Record<string, unknown>) =>
    reporting.reportError(error, { domain: 'infra', component: 'updater', extra })

  const pushAvailable = () => {
    if (availableVersion) pushToAllWindows('desktop:update-available', { version: availableVersion })
  }
  const pushReady = () =>
    pushToAllWindows(state.installing ? 'desktop:update-installing' : 'desktop:update-ready')

  /** Cached, so that an invalid URL is reported only once. */
  const getFeedUrl = () => (feedUrl ??= updateFeedUrl(environment, reporting))

  const startEngine = () =>
    (options.createEngine ?? createUpdateEngine)(environment, getFeedUrl(), {
      available(version) {
        // A later check can announce the same version again. Resetting the flags during its
        // download would let another click start a second one.
        if (version === availableVersion && state.downloading) return
        if (version === availableVersion && state.downloaded) {
          writeUpdaterLog('update available for already-downloaded version; keeping ready state', { version })
          if (isReady()) pushReady()
          return
        }
        // A finished download and its staging belong to the previous version, so a newly announced
        // one has to be downloaded from the start.
        Object.assign(state, { available: true, downloaded: false, downloading: false, staged: false })
        availableVersion = version
        writeBothLogs('update available', { version })
        pushAvailable()
      },
      notAvailable: (version) => writeBothLogs('update not available', { version }),
      progress(exactPercent) {
        const percent = Math.round(exactPercent)
        writeUpdaterLog('download progress', { percent })
        pushToAllWindows('desktop:update-progress', { percent })
      },
      downloaded(version) {
        // A newer one may have been announced since the download began
        availableVersion = version
        Object.assign(state, { downloaded: true, downloading: false })
        reporting.reportEvent('app_updated', { version })
        writeBothLogs('update downloaded', { version })
        if (isReady()) pushToAllWindows('desktop:update-ready')
        else writeUpdaterLog('update downloaded; waiting for native staging before arming restart')
      },
      staged() {
        state.staged = true
        writeUpdaterLog('native update staged; restart is now instant')
        // An install requested before staging has been waiting for this callback and goes on
        // without another click. `restart` asks again about recordings and unsaved edits.
        if (state.installing) void restart()
        else if (state.downloaded) pushReady()
      },
      // `wasBusy` is computed before the flags change, because it depends on them. It is false
      // during a plain download, where the catch in `download` offers the update again.
      failed(error) {
        // `download` offers a failed download again, once the engine can start another
        const wasBusy = state.installing || (state.downloaded && !state.staged)
        state.installing = false
        // An update that is ready stays ready after a failure. Otherwise the next trigger has to
        // download again instead of installing.
        if (!isReady()) state.downloaded = false
        if (wasBusy && state.available && isReady()) pushToAllWindows('desktop:update-ready')
        else if (wasBusy && state.available) pushAvailable()
        report(error, { version: ownVersion })
        writeBothLogs('auto updater error', { message: error.message })
      },
      log: (message) => writeUpdaterLog(message),
    })

  async function check(reason: string): Promise<void> {
    try {
      // Kept for later checks. If creating the engine throws, `engine` stays null and the next
      // check tries again.
      engine ??= startEngine()
      const found = await engine.check()
      // Someone who used the menu expects an answer; timed checks that find nothing stay silent.
      if (reason === 'menu' && !found?.isNewer) await tellUpToDate()
      writeBothLogs('auto update check completed', { reason, updateInfo: found?.version ?? null })
    } catch (error) {
      report(error, { reason })
      writeBothLogs('auto update check failed', { reason, error: String(error) })
    }
  }

  const tellUpToDate = () =>
    dialog.showMessageBox({
      type: 'info',
      title: 'No Updates Available',
      message: `You're using the latest version of ${app.getName()}.`,
      detail: `Current version: ${ownVersion}`,
      buttons: ['OK'],
    })

  // The reason is more than a log label: with 'menu', an update already known is downloaded or
  // installed instead of being looked for again.
  function runUpdateCheck(reason: string): void {
    // Development builds have no update feed
    if (!packaged) writeUpdaterLog('a development build looks for no updates', { reason })
    else if (reason === 'menu' && state.available) installOrDownloadUpdate()
    else void check(reason)
  }

  // One trigger serves both steps. The first call starts the download, calls during the download
  // do nothing, and a call after it installs.
  function installOrDownloadUpdate(): void {
    if (!state.available || !engine) return
    if (state.installing) writeUpdaterLog('install already in progress; ignoring repeat trigger')
    else if (state.downloaded) void install()
    else if (!state.downloading) void download(engine)
  }

  // When the update is not ready yet, this only records the wish to install; the `staged` callback
  // carries it out and `failed` cancels it.
  async function install(): Promise<void> {
    if (!mayRestart()) {
      writeUpdaterLog('install refused during a recording')
      await dialog.showMessageBox({
        type: 'info',
        title: 'Recording in Progress',
        message: 'NalvoScribe has to restart to install the update.',
        detail: 'Finish your recording first, then install the update.',
        buttons: ['OK'],
      })
      return
    }
    writeUpdaterLog('quit and install triggered')
    if (isReady()) return restart()
    // Before staging the engine would wait and then restart, even if a recording had started by then
    state.installing = true
    pushReady()
  }

  /** The installer may start before the windows close, so the doctor's edits are saved first. */
  const restart = singleFlight(async () => {
    // Cleared while the edits are being saved, so that `isInstallingUpdate` stays false until it
    // is certain that the restart goes ahead.
    state.installing = false
    const mayLeave = mayRestart() && (await saveEdits())
    // A recording may have begun since the doctor asked for the restart
    state.installing = mayLeave && mayRestart()
    // Has to follow the assignment above, because `pushReady` reads the flag: windows hear
    // "installing" if the restart goes ahead, or "ready" again if it was refused.
    pushReady()
    if (state.installing) engine?.quitAndInstall()
  })

  // Success is not handled here; the engine's `downloaded` callback clears `downloading`.
  async function download(found: UpdateEngine): Promise<void> {
    writeUpdaterLog('download triggered by user')
    state.downloading = true
    try {
      await found.download()
    } catch (error) {
      state.downloading = false
      pushAvailable()
      report(error, { version: ownVersion, action: 'download' })
      writeBothLogs('auto update download failed', { error: String(error) })
    }
  }

  function stopUpdateChecks(): void {
    // One of the timers is an interval, and Node's `clearTimeout` stops that kind too.
    for (const timer of timers) clearTimeout(timer)
    timers = []
  }

  return {
    // Until the update is staged, the doctor goes on working.
    isInstallingUpdate: () => state.installing && isReady(),
    runUpdateCheck,
    stopUpdateChecks,
    setupAutoUpdates() {
      // Comes before the `packaged` test, so development builds log these values as well.
      const about = { isPackaged: packaged, version: ownVersion, arch, feedUrl: getFeedUrl() }
      writeUpdaterLog('setupAutoUpdates called', about)
      if (!packaged) return
      channels.handle('desktop:relaunch-and-install', installOrDownloadUpdate)
      channels.on('updater:log', (_page, message, data) => writeUpdaterLog(message, data))
      timers = [
        setTimeout(() => runUpdateCheck('app-ready'), firstCheckDelayMs),
        setInterval(() => runUpdateCheck('interval-5h'), checkIntervalMs),
      ]
    },
    // Brings a single page up to date if it missed the earlier pushes. Several flags can be true
    // at once, so the furthest stage is tested first: with `available`, `downloaded` and
    // `installing` all set, the page hears only "installing". A download that is not ready yet is
    // sent as available.
    resendUpdateState(page) {
      const url = page.getURL()
      if (state.installing) {
        push(page, 'desktop:update-installing')
        writeUpdaterLog('reflush: sending update-installing to window', { url })
      } else if (isReady()) {
        push(page, 'desktop:update-ready')
        writeUpdaterLog('reflush: sending update-ready to window', { url })
      } else if (state.available && availableVersion) {
        push(page, 'desktop:update-available', { version: availableVersion })
        writeUpdaterLog('reflush: sending update-available to window', { version: availableVersion, url })
      }
    },
  }
}
