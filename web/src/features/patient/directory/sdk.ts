/*
 * Ties the HTTP client, search, patient calls and helpers together behind one shared instance. All
 * of them are built from one configuration and replaced together when the access token changes.
 * Local search starts with `startLocalSync`, which opens the mirror and then fills it in a worker,
 * or on this thread if no worker can be started. Until that completes, a prefix search has to be
 * forced to the service.
 */
import { messageOf } from '@common/error-text.ts'
import { settings } from '@/core/settings'
import type { PatientDirectoryEnv, SdkConfig } from './config'
import { PatientDirectoryHttpClient } from './http-client'
import type { SyncCallbacks } from './mirror/data-loader'
import type { SyncWorkerMessage, SyncWorkerRequest } from './mirror/sync-worker'
import { PatientSearch } from './patient-search'
import { PatientUtils } from './patient-utils'
import { PatientsApi, type PatientFields } from './patients-api'

const BASE_URLS: Record<PatientDirectoryEnv, string> = {
  PROD: settings.hosts.PROD.api,
  DEV: settings.hosts.DEV.profiles,
}

function buildClients(config: SdkConfig) {
  const http = new PatientDirectoryHttpClient(config)
  const search = new PatientSearch(http)
  // Writes go through the loader's connection. Until `openMirror` has run they reject, and
  // `PatientsApi` merely logs that.
  const { mirror } = search.loader
  const patients = new PatientsApi(http, {
    insert: (entry) => mirror.updatePatient(entry),
    merge: (oid, changes) => mirror.partialUpdatePatient(oid, changes),
  })
  return { http, search, patients, utils: new PatientUtils(http) }
}

/** The client of the patient directory. A page has one; the application reaches it by `withPatientDirectory`. */
export class PatientDirectorySDK {
  private static instance: PatientDirectorySDK | null = null
  private clients: ReturnType<typeof buildClients>
  private worker: Worker | null = null

  /** Only the first call's configuration counts, unless `forceNew` is set. */
  static getInstance(config?: SdkConfig, forceNew = false): PatientDirectorySDK {
    if (forceNew) this.instance = null
    if (this.instance) return this.instance
    if (!config)
      throw new Error('Configuration is required for first initialization. Please provide SdkConfig.')
    return (this.instance = new PatientDirectorySDK(config))
  }

  static resetInstance(): void {
    // Destroyed before it is dropped, so that its worker, running load and database connections
    // don't outlive it.
    this.instance?.destroy()
    this.instance = null
  }

  private constructor(config: SdkConfig) {
    if (!config.workspaceId) throw new Error('workspaceId is required')
    // Anything but "DEV" means production. The base URL always comes from the table and replaces
    // one given in the configuration.
    const env = config.env === 'DEV' ? 'DEV' : 'PROD'
    this.clients = buildClients({ ...config, env, baseUrl: BASE_URLS[env] })
  }

  get patients(): PatientsApi {
    return this.clients.patients
  }

  get search(): PatientSearch {
    return this.clients.search
  }

  get utils(): PatientUtils {
    return this.clients.utils
  }

  getConfig() {
    return this.clients.http.getConfig()
  }

  /** The local search counts as not synced afterwards. */
  updateAccessToken(accessToken: string): void {
    // The old search is shut down while `clients` still points to it. The new mirror starts closed
    // and needs `openMirror` again. References to `patients` or `search` taken earlier keep the
    // old token, so read them from the instance each time.
    this.search.destroy()
    this.clients = buildClients({ ...this.getConfig(), accessToken })
  }

  async testConnection(): Promise<boolean> {
    try {
      // An empty id list is the probe: any successful response counts as connected, whatever it
      // holds.
      await this.search.bulkGet([])
      return true
    } catch (error) {
      throw new Error(`SDK connection test failed: ${messageOf(error)}`, { cause: error })
    }
  }

  searchPatientByPrefix(prefix: string, limit = 50, select?: string, forceApiSearch = false) {
    return this.search.searchByPrefix(prefix, limit, select, forceApiSearch)
  }

  createPatient(patient: PatientFields) {
    return this.patients.create(patient)
  }

  updatePatient({ id, data }: { id: string; data: PatientFields }) {
    return this.patients.update(id, data)
  }

  isLocalSearchEnabled(): boolean {
    return Boolean(this.getConfig().workspaceId)
  }

  shouldUseWorker(): boolean {
    return this.isLocalSearchEnabled() && typeof Worker !== 'undefined'
  }

  /** Opens the mirror and fills it on this thread. */
  async initializeLocalSearch(): Promise<void> {
    await this.search.openMirror()
    await this.search.loadMirror()
  }

  /** With a worker this returns at once; the callbacks report the progress. */
  async startLocalSync(callbacks: SyncCallbacks = {}): Promise<void> {
    // Needed even when a worker does the filling, because searches and write-through use this
    // thread's own connections.
    await this.search.openMirror()
    if (this.shouldUseWorker()) {
      try {
        // `startWorker` is synchronous, so the catch sees only a failure to start. Later worker
        // errors go to `onError` and don't trigger the fallback.
        return this.startWorker(callbacks)
      } catch (error) {
        console.warn('Failed to start Web Worker, falling back to direct sync:', error)
      }
    }
    await this.search.loadMirror(callbacks)
  }

  hasLocalSearchData(): Promise<boolean> {
    return this.search.loader.hasLocalData()
  }

  isSyncComplete(): boolean {
    return this.search.isSyncComplete()
  }

  clearLocalSearchData(): Promise<void> {
    return this.search.clearMirror()
  }

  destroy(): void {
    this.search.destroy()
    this.worker?.terminate()
    this.worker = null
  }

  /**
   * Stops an earlier worker first, so that two don't fill the mirror at once. The worker can't
   * reach this object, so it gets a copy of the configuration, access token included, and reports
   * back by messages.
   */
  private startWorker({ onProgress, onComplete, onError }: SyncCallbacks): void {
    this.worker?.terminate()
    this.worker = new Worker(new URL('./mirror/sync-worker.ts', import.meta.url), { type: 'module' })
    this.worker.addEventListener('message', ({ data }: MessageEvent<SyncWorkerMessage>) => {
      const { type, payload } = data
      if (type === 'progress' && payload?.progress) onProgress?.(payload.progress)
      if (type === 'error' && payload?.error) onError?.(payload.error)
      if (type === 'complete') {
        // The worker has its own loader, so the flag on this side must be set here, before the
        // caller hears of completion.
        this.search.markSynced()
        onComplete?.()
      }
    })
    // Catches what the worker doesn't report itself, such as a script that fails to load.
    this.worker.addEventListener('error', ({ message }) => onError?.(`Worker error: ${message}`))
    const start: SyncWorkerRequest = { type: 'start', payload: { config: this.getConfig() } }
    this.worker.postMessage(start)
  }
}

export const getPatientDirectory = (config?: SdkConfig, forceNew = false) =>
  PatientDirectorySDK.getInstance(config, forceNew)
