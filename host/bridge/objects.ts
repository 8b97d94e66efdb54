/*
 * Turns the typed channel functions into the page's API: a member either asks the host and awaits
 * an answer, notifies it one way, or subscribes to its pushes. Building the objects already has
 * effects. Tokens, the application version and the page's storage are asked for synchronously, and
 * the relays start to listen, so that pushes which arrive before the page's own handlers are kept
 * for them. The other channels stay idle until the page calls a member. A few members wrap their
 * channel to fill in defaults or to turn a failing page handler into a usable reply.
 */
import type { BridgeSettings } from './arguments.ts'
import type { BridgeObjects, ScribeStatus, TokenSnapshot } from './contract.ts'
import { typedChannels, type RendererIpc, type TypedChannels } from './ipc.ts'
import { relayCommand, relaySetup, relaySyncStatus, relayUpdates, relayWhatsApp } from './relays.ts'

/** The objects exposed on a page's `window`. Each member maps to one channel of the host. */
export function createBridgeObjects(
  ipc: RendererIpc,
  { platform }: Pick<BridgeSettings, 'platform'>,
): BridgeObjects {
  // The channel functions are curried: `invoke('auth:logout')` only binds the channel and calls
  // nothing until the page calls the result. `askNow` is the exception, since it blocks until the
  // host has answered, so each use of it delays the page's start.
  const channels = typedChannels(ipc)
  const { invoke, send, subscribe } = channels
  // Elsewhere `...(isMac && { … })` spreads `false`, which adds no keys at all. The members for
  // macOS are then absent, so a page has to check that they exist before it calls them.
  const isMac = platform === 'darwin'
  // Made while the objects are built, not when the page first subscribes, because the relay can
  // only replay pushes that it has heard itself.
  const updates = relayUpdates(channels)
  return {
    authApi: {
      initialTokens: readTokens(channels),
      onAuthSuccess: send('auth:onAuthSuccess'),
      getRefreshToken: invoke('auth:getRefreshToken'),
      getAuthToken: invoke('auth:getAuthToken'),
      getTokens: invoke('auth:getTokens'),
      startOidcLogin: invoke('auth:startOidcLogin'),
      refreshOidcToken: invoke('auth:refreshOidcToken'),
      persistTokens: invoke('auth:persistTokens'),
      refreshConnectToken: invoke('auth:refreshConnectToken'),
      logout: invoke('auth:logout'),
    },
    recordingApi: {
      startSystemAudio: invoke('recording:start'),
      stopSystemAudio: invoke('recording:stop'),
      getMicrophonePermission: invoke('recording:get-mic-permission'),
      openMicrophoneSettings: invoke('recording:open-mic-settings'),
      getSystemAudioPermission: invoke('recording:get-system-audio-permission'),
      openSystemAudioSettings: invoke('recording:open-system-audio-settings'),
      ...(isMac && { nativeSessions: nativeSessions(channels), localSessions: localSessions(channels) }),
    },
    scribeApi: {
      onStartRequest: relayCommand(channels, 'start'),
      onPauseRequest: relayCommand(channels, 'pause'),
      onResumeRequest: relayCommand(channels, 'resume'),
      onStopRequest: relayCommand(channels, 'stop'),
      onSetupScribeApp: relaySetup(channels),
      updateStatus: send('scribe:statusUpdate'),
      // The host's request id goes back with the status, so that the host can match the reply to
      // its question. Each subscribed handler sends its own reply: with two handlers, one request
      // gets two replies with the same id.
      onGetStatusRequest: (handler) =>
        subscribe('scribe:get-status')((requestId) => {
          // The page's handler may be asynchronous, so the reply can come later than the request's
          // event. `statusOf` turns a handler's failure into a status, so a throwing handler still
          // leads to a reply.
          void statusOf(handler).then((status) => send('scribe:get-status-reply')(requestId, status))
        }),
      onViewTransaction: subscribe('scribe:view-transaction'),
      notifyProcessingCompleted: send('scribe:processingCompleted'),
      notifySessionDiscarded: send('scribe:session-discarded'),
      notifyError: send('scribe:error'),
      notifyRendererReady: send('scribe:renderer-ready'),
      // Anything but an array is sent as an empty list, so `null` from the page becomes `[]` and
      // the host is not handed some other shape.
      sendAppointments: (appointments) =>
        send('scribe:appointments-update')(Array.isArray(appointments) ? appointments : []),
      onStartWithAppointmentRequest: subscribe('scribe:start-with-appointment'),
    },
    nalvoscribeWebApi: {
      start: invoke('nalvoscribe-web:start'),
      stop: invoke('nalvoscribe-web:stop'),
      getUrl: invoke('nalvoscribe-web:url'),
    },
    networkApi: { request: invoke('network:request'), abort: send('network:abort') },
    deepLinkApi: { onDeepLink: (handler) => subscribe('app:deep-link')(({ url }) => handler(url)) },
    printApi: { htmlToPdf: invoke('print:htmlToPdf') },
    logApi: { log: invoke('log:write') },
    systemApi: {
      appVersion: channels.askNow('app:getVersionSync') || '',
      getDotnetRuntimeStatus: invoke('system:getDotnetRuntimeStatus'),
      openExternal: invoke('system:openExternal'),
      onOpenUserDefaults: subscribe('app:open-user-defaults'),
      onLogout: subscribe('app:logout'),
    },
    whatsappApi: {
      connect: invoke('whatsapp:connect'),
      disconnect: invoke('whatsapp:disconnect'),
      getStatus: invoke('whatsapp:status'),
      sendDocument: invoke('whatsapp:send-document'),
      ...relayWhatsApp(channels),
    },
    pageStorageApi: {
      initial: channels.askNow('page-storage:read') ?? {},
      write: send('page-storage:write'),
    },
    notificationApi: { show: invoke('notification:show'), onClick: subscribe('notification:clicked') },
    clipboardApi: { write: invoke('clipboard:write') },
    fileApi: { openFile: (options) => invoke('dialog:open-file')(options ?? { type: 'document' }) },
    blobApi: {
      put: invoke('storage:saveAudio'),
      get: invoke('storage:fetchAudio'),
      list: invoke('storage:listFiles'),
      // The wrapper drops whatever the page passes. With the bare `invoke` function, an argument
      // such as a click event would be sent along, and Electron rejects values that it can't
      // clone.
      delete: () => invoke('storage:deleteAll')(),
    },
    desktopSettingsApi: {
      getNotificationPreferences: invoke('desktop:notification-prefs:get'),
      updateNotificationPreferences: invoke('desktop:notification-prefs:update'),
      getShortcutPreferences: invoke('desktop:shortcut-prefs:get'),
      updateShortcutPreferences: invoke('desktop:shortcut-prefs:update'),
      getWhatsAppAutoSendPrefs: invoke('desktop:whatsapp-auto-send-prefs:get'),
      updateWhatsAppAutoSendPrefs: invoke('desktop:whatsapp-auto-send-prefs:update'),
      onWhatsAppPrefsUpdated: subscribe('desktop:whatsapp-prefs-updated'),
      getSystemAudioPrefs: invoke('desktop:system-audio-prefs:get'),
      updateSystemAudioPrefs: invoke('desktop:system-audio-prefs:update'),
      onSystemAudioPrefsUpdated: subscribe('desktop:system-audio-prefs-updated'),
      ...(isMac && {
        getNoiseSuppression: invoke('desktop:noise-suppression:get'),
        updateNoiseSuppression: invoke('desktop:noise-suppression:update'),
      }),
      ...updates,
      relaunchAndInstall: invoke('desktop:relaunch-and-install'),
      logDebug: send('updater:log'),
      getAutoLaunchPref: invoke('desktop:auto-launch:get'),
      setAutoLaunchPref: invoke('desktop:auto-launch:update'),
    },
    loginPipApi: {
      onEnter: subscribe('login-pip:enter'),
      onExit: subscribe('login-pip:exit'),
      onState: subscribe('login-pip:state'),
      cancelLogin: send('login-pip:cancel'),
    },
  }
}

/**
 * Called only for macOS. `onSyncStatus` goes through a relay that listens from now on, while the
 * other subscriptions here deliver only what is pushed after the page has subscribed.
 */
function nativeSessions(channels: TypedChannels): BridgeObjects['recordingApi']['nativeSessions'] {
  const { invoke, subscribe } = channels
  return {
    start: invoke('native-session:start'),
    pause: invoke('native-session:pause'),
    resume: invoke('native-session:resume'),
    stop: invoke('native-session:stop'),
    // Without an id the host gets an explicit null: `getState()` sends null, and `getState('a')`
    // sends 'a'.
    getState: (localSessionId) => invoke('native-session:get-state')(localSessionId ?? null),
    retry: invoke('native-session:retry'),
    cancelSync: invoke('native-session:cancel-sync'),
    onAudioLevel: subscribe('native-session:audio-level'),
    onChunk: subscribe('native-session:chunk'),
    onSessionEnded: subscribe('native-session:ended'),
    onError: subscribe('native-session:error'),
    onSyncStatus: relaySyncStatus(channels),
  }
}

/**
 * These calls only ask the host and need no subscription. Progress of the sync reaches the page
 * through `onSyncStatus` of the native sessions.
 */
function localSessions({ invoke }: TypedChannels): BridgeObjects['recordingApi']['localSessions'] {
  return {
    // `list()` asks for page 1. Only null and undefined are replaced, so `list(0)` still asks for
    // page 0.
    list: (page) => invoke('local-sessions:list')(page ?? 1),
    syncAll: invoke('local-sessions:sync-all'),
    getSyncState: invoke('local-sessions:sync-state'),
    syncSession: invoke('local-sessions:sync-session'),
    getAudio: invoke('local-sessions:get-audio'),
    exportAudio: invoke('local-sessions:export-audio'),
  }
}

/** The page must load even if the host can't provide the tokens. */
function readTokens({ askNow }: TypedChannels): TokenSnapshot {
  // Catches two cases: the synchronous call throws, or it returns undefined or null, which can't
  // be destructured. An error that got out of here would stop `createBridgeObjects`, and the page
  // would get none of its objects.
  try {
    const { authToken, refreshToken } = askNow('auth:getTokensSync')
    // A token that is missing becomes null, so the page has one value to test for. One token can
    // be null while the other is set.
    return { authToken: authToken ?? null, refreshToken: refreshToken ?? null }
  } catch {
    return { authToken: null, refreshToken: null }
  }
}

async function statusOf(handler: () => ScribeStatus | Promise<ScribeStatus>): Promise<ScribeStatus> {
  try {
    // The `await` is needed inside the `try`: if the promise were returned as it is, its rejection
    // would pass the `catch` by.
    return await handler()
  } catch {
    return { processingStatus: 'not-started', sessionId: '' }
  }
}
