import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { createAuth } from './auth/auth.ts'
import { createTokenStore } from './auth/token-store.ts'
import { createBlobStore } from './blob-store.ts'
import { bridgeArguments } from './bridge/arguments.ts'
import { createHostChannels } from './bridge/channels.ts'
import { createCommandQueue } from './commands/command-queue.ts'
import { createDeepLinks } from './commands/deep-links.ts'
import type { HelperLink, Reporting } from './contracts.ts'
import type { HostEnvironment } from './environment.ts'
import { createLogFile } from './log-files.ts'
import { refreshToggleItem } from './menu/application-menu.ts'
import { createShortcuts } from './menu/shortcuts.ts'
import { createTrayKeeper } from './menu/tray.ts'
import { createNativeHelper } from './native/native-helper.ts'
import { createNativeRecordings } from './native/native-recordings.ts'
import { createConnectivity } from './native/sync/connectivity.ts'
import { createHeaderProxy } from './network/header-proxy.ts'
import { createNotifications } from './notifications/notifications.ts'
import { createAutoLaunch } from './preferences/auto-launch.ts'
import { createHelperPreferences } from './preferences/helper-preferences.ts'
import { createQuitControl } from './process/quit.ts'
import { createSessionEnds } from './process/session-end.ts'
import { createSleepBlocker } from './process/sleep-blocker.ts'
import { createPageStorage } from './page-storage.ts'
import { createPush } from './push/push.ts'
import { createSettingsStore, defaultStoreName } from './settings-store.ts'
import { createResultNavigation } from './status/result-navigation.ts'
import { createScribeState } from './status/scribe-state.ts'
import { createUpdates } from './updates/updates.ts'
import { createWebServer } from './web-server.ts'
import { createLinkedDeviceClient } from './whatsapp/baileys-client.ts'
import { createWhatsApp } from './whatsapp/whatsapp.ts'
import { saveEdits } from './window/leave-or-stay.ts'
import { createMainWindowKeeper } from './window/main-window.ts'
import { createIsOwnPage } from './window/own-pages.ts'
import { createPageReadiness } from './window/page-readiness.ts'

/** Lets the application appear before the prompt does. */
const notificationPromptDelayMs = 1500

/** Creates and wires the host's modules. Nothing starts here: main.ts does that. */
export function createModules(environment: HostEnvironment, reporting: Reporting) {
  const { platform, folders } = environment
  const storeOf = (name: string) => createSettingsStore(folders.userData, name)
  const writeOverlayLog = createLogFile({
    folder: folders.userData,
    name: 'overlay-helper.log',
    breadcrumbs: { reporting, category: 'overlay' },
    echo: true,
  })

  // Account, storage and network
  const store = storeOf(defaultStoreName)
  const tokens = createTokenStore({ store, reporting })
  const blobs = createBlobStore({ userData: folders.userData, store })
  const webServer = createWebServer({ environment, reporting })
  const pages = join(import.meta.dirname, '../renderer')
  const loginPage = join(pages, 'main_window/index.html')
  const isOwnPage = createIsOwnPage({
    ownFolder: pages,
    webServerUrl: () => webServer.getWebServerUrl(),
  })
  const channels = createHostChannels(isOwnPage)
  const pageStorage = createPageStorage()
  const sessionEnds = createSessionEnds(environment.settings.makerDomain)
  const pageKey = randomUUID()
  const headerProxy = createHeaderProxy({
    environment,
    reporting,
    tokens,
    pageKey,
    isOwnPage,
    onCompleted: sessionEnds.requestCompleted,
  })
  const helper = (): HelperLink => nativeHelper.link
  const notifications = createNotifications({
    platform,
    store,
    mainWindow: { get: () => mainWindow.get() },
    clicked: (data) => results.notificationClicked(data),
    whenInCall: (show) => nativeHelper.whenInCall(show),
    promptPage: join(pages, 'notification_prompt/index.html'),
    promptPreload: join(import.meta.dirname, 'notification-prompt.cjs'),
  })
  const { showNotification } = notifications
  const push = createPush({ environment, reporting, tokens, store, showNotification })
  const auth = createAuth({
    environment,
    reporting,
    writeLoginLog: createLogFile({ folder: folders.userData, name: 'login.log', echo: true }),
    tokens,
    blobs,
    webServer,
    notifications,
    mainWindow: { page: () => mainWindow.page(), showLoginPage: () => mainWindow.showLoginPage() },
    pageStorage,
    isRecording: () => scribe.recordingRunning,
    signInChanged() {
      // The next doctor must not see the previous doctor's patients in the tray.
      tray.setAppointments([])
      push.signInChanged()
    },
  })

  // Main window and recording
  const scribe = createScribeState()
  const readiness = createPageReadiness(reporting)
  const mainWindow = createMainWindowKeeper({
    environment,
    reporting,
    writeOverlayLog,
    tokens,
    webServer,
    scribe,
    readiness,
    isOwnPage,
    bridge: {
      preload: join(import.meta.dirname, 'bridge.cjs'),
      additionalArguments: bridgeArguments(environment, pageKey),
      // Recording must continue while the window is in the background.
      backgroundThrottling: false,
      // Chromium's PDF viewer, for the assistant's file preview.
      plugins: true,
    },
    loginPage,
    isEnding: () => quit.isQuitting() || updates.isInstallingUpdate(),
    waitForSaves: () => !updates.isInstallingUpdate() && quit.waitForSaves(),
    closesLast: () => quit.onLastClose(),
  })
  const commands = createCommandQueue({
    mainWindow,
    readiness,
    scribe,
    tokens,
    writeOverlayLog,
    startSettled: () => nativeHelper.completeDeferredHelperRestart(),
  })
  const { sendScribeCommand } = commands
  const nativeRecordings = createNativeRecordings({
    environment,
    reporting,
    writeOverlayLog,
    tokens,
    connectAuthRefresh: auth.connectAuthRefresh,
    ownerSettings: storeOf('native-recording-owners'),
    getBridge: helper,
    getPage: () => mainWindow.page(),
    getScribeStatus: () => scribe.hostScribeStatus,
  })
  const { stopActiveNativeSession, handleNativeSessionEvent, reconcileNativeSessions } = nativeRecordings
  const quit = createQuitControl({
    scribe,
    mainWindow,
    sendScribeCommand,
    writeOverlayLog,
    ...(platform === 'darwin' && { stopActiveNativeSession }),
  })
  const deepLinks = createDeepLinks({
    environment,
    mainWindow,
    scribe,
    showNotification,
    startRecording: (source) => nativeHelper.startRecordingAfterHelperRestart(source),
  })
  const results = createResultNavigation({ mainWindow, readiness, writeOverlayLog })
  const sleepBlocker = createSleepBlocker({ platform, scribe, reporting })
  const nativeHelper = createNativeHelper({
    environment,
    reporting,
    writeOverlayLog,
    commands,
    scribe,
    mainWindow,
    results,
    handleNativeSessionEvent,
    reconcileNativeSessions,
    notifications,
  })

  const updates = createUpdates({
    environment,
    reporting,
    channels,
    writeUpdaterLog: createLogFile({
      folder: folders.userData,
      name: 'updater.log',
      breadcrumbs: { reporting, category: 'updater' },
    }),
    secondLog: writeOverlayLog,
    mayRestart: () => !quit.isBusy(),
    saveEdits: () => saveEdits(mainWindow.get()),
  })
  const whatsApp = createWhatsApp({
    client: createLinkedDeviceClient(folders.userData),
    reporting,
    showNotification,
    connectivity: createConnectivity(environment.settings.apiHost),
  })

  // Tray, shortcuts and their preferences
  const autoLaunch = createAutoLaunch({ environment, store: storeOf('auto-launch-prefs') })
  const shortcuts = createShortcuts({ platform, scribe, reporting, sendScribeCommand, writeOverlayLog })
  const helperPreferences = createHelperPreferences({
    platform,
    helper,
    store: storeOf('helper-prefs'),
    shortcuts,
    writeOverlayLog,
  })
  const tray = createTrayKeeper({ environment, mainWindow, tokens, scribe, reporting, sendScribeCommand })

  scribe.changed.add(() => {
    refreshToggleItem(scribe)
    tray.refresh()
  })
  nativeHelper.connected.add(() => void helperPreferences.syncWithHelper())
  mainWindow.loadFinished.add((window) => {
    commands.flushCommandQueue(window)
    results.flushPendingNotification(window)
    deepLinks.deliverPending()
    updates.resendUpdateState(window.webContents)
  })
  // A page still counts as loading briefly after "did-finish-load", so commands can be queued in between.
  mainWindow.loadStopped.add((window) => commands.flushCommandQueue(window))
  mainWindow.applicationLoaded.add(() => {
    setTimeout(() => {
      if (mainWindow.get()) notifications.maybeShowNotificationPrompt()
    }, notificationPromptDelayMs)
  })
  mainWindow.pageLost.add(() => {
    quit.pageLost()
    headerProxy.pageLost()
  })
  sessionEnds.ended.add((sessionId) => {
    quit.sessionEnded(sessionId)
    void blobs.markSent(sessionId)
  })

  return {
    auth,
    autoLaunch,
    blobs,
    channels,
    commands,
    deepLinks,
    headerProxy,
    helper,
    helperPreferences,
    isOwnPage,
    mainWindow,
    nativeHelper,
    nativeRecordings,
    notifications,
    pageKey,
    pageStorage,
    push,
    quit,
    readiness,
    results,
    scribe,
    sessionEnds,
    shortcuts,
    sleepBlocker,
    storeOf,
    tokens,
    tray,
    updates,
    webServer,
    whatsApp,
    writeOverlayLog,
  }
}
