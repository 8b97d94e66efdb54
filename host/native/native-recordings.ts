/*
 * Assembles the parts that record, store and upload macOS sessions, and controls when they run.
 * The recording session and the upload share one store and one record of owners, so both see the
 * same data. Helper events enter through handleNativeSessionEvent, while pages use the channels
 * registered by start(). Reconciliation is ignored until start() has succeeded. On the way out,
 * stop() belongs before closeLocalStore(), since the upload uses the store.
 */
import { join } from 'node:path'
import type { HostChannels } from '../bridge/channels.ts'
import type { ConnectAuthRefresh, SettingsStore, TokenStore } from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'
import { clientFlavour } from '../network/client-flavour.ts'
import { registerLocalSessionsIpc } from './sessions/local-sessions.ts'
import { createNativeSession, type NativeSessionOptions } from './sessions/native-session.ts'
import { createLocalStore } from './store/local-store.ts'
import { createConnectivity } from './sync/connectivity.ts'
import { createRecordingOwners } from './sync/recording-owners.ts'
import { createSessionSync } from './sync/session-sync.ts'
import { createSyncFetch } from './sync/sync-fetch.ts'

/**
 * The omitted parts are created below, so that the session and the upload are sure to share them.
 */
interface NativeRecordingsOptions extends Omit<NativeSessionOptions, 'store' | 'sync' | 'owners'> {
  environment: HostEnvironment
  tokens: Pick<TokenStore, 'getAuthToken'>
  connectAuthRefresh: ConnectAuthRefresh
  /** Remembers which account made each user's recordings. */
  ownerSettings: SettingsStore
  /**
   * Passed on to the session sync together with the other options. Tests use it to shorten the
   * waits between attempts.
   */
  backoffDelay?: (attempt: number) => number
}

/** Recordings that the native helper makes on macOS: the local store, the upload, and the IPC channels for both. */
export function createNativeRecordings(options: NativeRecordingsOptions) {
  const { environment, reporting, tokens, connectAuthRefresh } = options
  const { apiHost } = environment.settings
  const store = createLocalStore({ folder: join(environment.folders.userData, 'localstore'), reporting })
  const connectivity = createConnectivity(apiHost)
  const owners = createRecordingOwners(options.ownerSettings, tokens)
  const syncFetch = createSyncFetch({
    flavour: clientFlavour(environment.platform),
    tokens,
    connectAuthRefresh,
  })
  const sync = createSessionSync({ ...options, apiHost, store, connectivity, owners, syncFetch })
  const session = createNativeSession({ ...options, store, sync, owners })
  // Becomes true only after every step of start() has succeeded. A helper can connect before that,
  // or after the store failed to open, and must not trigger reconciliation then.
  let isStarted = false

  return {
    handleNativeSessionEvent: session.handleNativeSessionEvent,
    // The result is dropped, so callers cannot tell from the return when the recording has
    // stopped.
    stopActiveNativeSession: () => void session.stopActiveNativeSession(),
    reconcileNativeSessions: (): void => {
      if (isStarted) void session.reconcileNativeSessions()
    },

    /** If this fails, the host continues without local sessions. */
    start(channels: HostChannels): void {
      if (environment.platform !== 'darwin') return
      try {
        // The store is opened before the steps that work with it. If this throws, the later steps
        // are skipped, so the session channels stay unregistered.
        store.openLocalStore()
        connectivity.startConnectivityMonitor(channels)
        session.registerNativeSessionIpc(channels)
        registerLocalSessionsIpc(channels, { store, sync, reporting })
        // Must come first, or a session could be ended at the service without its last chunk
        session.adoptOrphanChunks()
        sync.startSessionSyncTriggers()
        isStarted = true
      } catch (error) {
        reporting.reportError(error, { domain: 'localstore', component: 'init' })
        console.error('[main] local store init error:', error)
      }
    },

    stop(): void {
      // Cleared first, so a helper that connects from here on no longer starts a reconciliation.
      isStarted = false
      session.disposeNativeSessionIpc()
      sync.stopSessionSync()
      connectivity.stopConnectivityMonitor()
    },

    closeLocalStore: store.closeLocalStore,
  }
}
