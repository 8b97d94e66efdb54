/*
 * Starts the process in one of three ways: an installer launch only shuts the native helper down,
 * a second instance quits at once, and the first instance runs the host. The host registers its
 * application events straight away and waits for Electron to be ready. It then runs one list of
 * steps, creates the window, and runs a second list only if that succeeded. A third list runs on
 * will-quit and undoes much of what the first two set up.
 */
import { app, autoUpdater, crashReporter, session } from 'electron'
import { channelSteps } from './channel-steps.ts'
import { findDeepLink } from './commands/deep-links.ts'
import { readEnvironment } from './environment.ts'
import { installMediaPermissions } from './media-permissions.ts'
import { setApplicationMenu } from './menu/application-menu.ts'
import { createModules } from './modules.ts'
import { installHeaderHook } from './network/maker-headers.ts'
import { startEventLoopMonitor } from './process/event-loop-monitor.ts'
import { isInstallerLaunch } from './process/installer-event.ts'
import { runSteps, type Steps } from './process/steps.ts'
import { createReporting } from './reporting.ts'

// The host's lifecycle: process start, the ready sequence, and teardown. modules.ts creates and wires the modules.

const environment = readEnvironment()
const reporting = createReporting(environment)
reporting.initCrashReporting()
/**
 * Taken after the environment and reporting are set up, so the reported startup time leaves those
 * out.
 */
const processStartTime = Date.now()
// With a listener here, Node no longer ends the process on an uncaught exception: it is reported
// and the host keeps running.
process.on('uncaughtException', (error) =>
  reporting.reportError(error, { domain: 'crash', component: 'uncaught_exception' }),
)
// Also receives failures of the promises that are started with void below, such as an error thrown
// in onAppReady().
process.on('unhandledRejection', (error) =>
  reporting.reportError(error, { domain: 'crash', component: 'unhandled_rejection' }),
)

// Decided before the single-instance lock is requested, so this works even while a running host
// holds the lock. No application events are registered on this path.
if (isInstallerLaunch(environment)) {
  createModules(environment, reporting).nativeHelper.shutDown()
  app.quit()
} else {
  // Crash dumps stay on this computer.
  crashReporter.start({ uploadToServer: false })
  // If another instance holds the lock, this process quits, and the holder receives its command
  // line through second-instance.
  const singleInstanceLock = app.requestSingleInstanceLock()
  if (singleInstanceLock) startHost()
  else app.quit()
}

function startHost(): void {
  const { platform, packaged, version, arch, argv, folders, settings } = environment
  // Chromium reads its switches at startup, so this must happen before the application is ready.
  if (settings.remoteDebuggingPort !== null)
    app.commandLine.appendSwitch('remote-debugging-port', String(settings.remoteDebuggingPort))
  // Windows only shows notifications if this id matches the installer's shortcut.
  if (platform === 'win32') app.setAppUserModelId(settings.bundleIdentifier)

  const modules = createModules(environment, reporting)
  const { autoLaunch, commands, deepLinks, helperPreferences, mainWindow, quit } = modules
  const { nativeHelper, shortcuts, tokens, tray, webServer, writeOverlayLog } = modules
  const { updates, whatsApp } = modules
  const runUpdateCheck = (reason: string) => updates.runUpdateCheck(reason)

  // These steps run once Electron is ready, which session.defaultSession requires, and before the
  // window is created, so that permissions, headers and channels are set up before its page loads.
  // A start link on the command line is also acted on here, while there is no window yet.
  const beforeTheWindow: Steps = {
    'start at login': () => autoLaunch.applyAtStart(),
    'application menu': () => setApplicationMenu({ environment, ...modules, runUpdateCheck }),
    tray: () => tray.createTray(),
    'launch event': () => {
      // The name is also the key in the reported event. A process start at 1000 and a launch event
      // at 1850 give 850.
      const startup_duration_ms = Date.now() - processStartTime
      reporting.reportEvent('app_launched', { version, platform, arch, startup_duration_ms })
      const { app: appPath, resources: resourcesPath } = folders
      writeOverlayLog('main app ready', { isPackaged: packaged, resourcesPath, appPath })
    },
    'header proxy': () => modules.headerProxy.install(),
    updates: () => updates.setupAutoUpdates(),
    'URL scheme': () => deepLinks.registerUrlScheme(),
    'deep link of the command line': () => deepLinks.takeFromArguments(argv),
    // It would underline the names of medicines, without offering a correction
    'spell checker': () => session.defaultSession.setSpellCheckerEnabled(false),
    'media permissions': () => installMediaPermissions(platform, modules.isOwnPage),
    'headers for the maker': () => installHeaderHook({ environment, tokens, pageKey: modules.pageKey }),
    ...channelSteps({ environment, reporting, modules }),
    'push registration': () => modules.push.start(),
    'helper link': () => nativeHelper.connect(),
    'ends of sessions': () => modules.sessionEnds.watch(),
  }

  // Nothing here runs if the window could not be created, so a step that must happen in any case
  // belongs in the list above.
  const afterTheWindow: Steps = {
    'owner of the native helper': () => nativeHelper.writeOwnerPidFile(),
    shortcuts: () => {
      helperPreferences.applyShortcut()
      shortcuts.registerPauseShortcut()
    },
    'event-loop monitor': () => startEventLoopMonitor(reporting),
    'native helper': () => nativeHelper.launch(),
    // Its library takes about 250 ms to load
    'WhatsApp of a linked phone': () => whatsApp.autoConnectWhatsApp(),
  }

  // Where one module is taken down in two steps, the order counts: recordings stop before their
  // local store closes, and the helper is shut down before its link is disconnected.
  const atTheEnd: Steps = {
    'tray title': () => tray.stopTitleTimer(),
    'sleep blocker': () => modules.sleepBlocker.releaseSleepBlocker(),
    tray: () => tray.destroy(),
    'header proxy': () => modules.headerProxy.remove(),
    'web server': () => webServer.stopWebServer(),
    'native helper': () => nativeHelper.shutDown(),
    'command timers': () => commands.dispose(),
    push: () => modules.push.stop(),
    'native recordings': () => modules.nativeRecordings.stop(),
    'helper link': () => nativeHelper.disconnect(),
    'local store': () => modules.nativeRecordings.closeLocalStore(),
    shortcuts: () => shortcuts.unregisterAll(),
    'update checks': () => updates.stopUpdateChecks(),
  }

  /** Quits if the window can't be created: a windowless process would keep the single-instance lock. */
  async function openMainWindow(): Promise<boolean> {
    try {
      // Awaited inside the try, so that a rejected promise also reaches the catch.
      await mainWindow.createMainWindow()
      return true
    } catch (error) {
      reporting.reportError(error, { domain: 'crash', component: 'window_create' })
      // Quitting only begins here and the function still returns, so false is what keeps
      // onAppReady() from running the later steps.
      app.quit()
      return false
    }
  }

  async function onAppReady(): Promise<void> {
    runSteps('ready', beforeTheWindow, reporting)
    if (await openMainWindow()) runSteps('ready', afterTheWindow, reporting)
  }

  // Electron does not wait for promises at will-quit, so whatever must be finished before the exit
  // has to happen synchronously in its step.
  const onWillQuit = () => runSteps('quit', atTheEnd, reporting)

  void app.whenReady().then(onAppReady)
  // The arguments are those of the process that failed to get the lock. Without a main window, a
  // link is kept as pending, and the window opened at the end gets it once its page has loaded.
  app.on('second-instance', (_event, given) => {
    runUpdateCheck('second-instance')
    const url = findDeepLink(given)
    // Handling a link focuses the window itself, so only a launch without one needs the other
    // branch.
    if (url) deepLinks.handleDeepLink(url)
    else mainWindow.focusMainWindow()
    // A hidden print window or the print settings can keep the program running after its main window has closed.
    if (app.isReady() && !mainWindow.get() && !quit.isQuitting()) void openMainWindow()
  })
  // Registered before the application is ready, because macOS can emit it that early. Preventing
  // the default tells the system that the link is handled here.
  app.on('open-url', (event, url) => {
    event.preventDefault()
    // The link may have started the program: neither the doctor's login nor a window is there yet.
    void app.whenReady().then(() => deepLinks.handleDeepLink(url))
  })
  app.on('activate', () => {
    // macOS can emit this during launch, before a window can be created.
    if (!app.isReady()) return
    runUpdateCheck('app-activate')
    // On macOS the host outlives its windows, so a click on its Dock icon may have to open a new
    // one.
    if (mainWindow.get()) mainWindow.focusMainWindow()
    else void openMainWindow()
  })
  // Listening to this event replaces Electron's default of quitting, hence the explicit quit on
  // the other systems.
  app.on('window-all-closed', () => {
    if (platform !== 'darwin') app.quit()
  })
  // The event is passed on because calling preventDefault() on it is the way to hold off a quit.
  app.on('before-quit', (event) => quit.onBeforeQuit(event))
  // An update closes the windows before before-quit is emitted, so it needs this earlier signal of
  // its own.
  autoUpdater.on('before-quit-for-update', () => quit.onBeforeUpdate())
  app.once('will-quit', onWillQuit)
}
