/*
 * Answers patient lookups, by prefix from the local mirror where possible and otherwise from the
 * service. It uses two connections to the same store: `mirror` for searching, and the loader's own
 * for filling and clearing. `openMirror` has to open both before local use. The `synced` flag
 * decides whether local results may be used, and is set once a load has finished, here or in a
 * worker.
 */
import type { PatientRecord } from '@/core/store'
import { PATIENT_PATH } from './config'
import type { PatientDirectoryHttpClient } from './http-client'
import { PatientDataLoader, type SyncCallbacks } from './mirror/data-loader'
import { PatientProfilesDb } from './mirror/profiles-db'

interface SearchParameters {
  prefix: string
  limit?: number | undefined
  /** Extra fields, joined by ",". */
  select?: string | undefined
}

const DEFAULT_LIMIT = 50

/** Finds patients at the service, or in the local mirror once that is complete. */
export class PatientSearch {
  readonly loader: PatientDataLoader
  private readonly http: PatientDirectoryHttpClient
  private readonly mirror: PatientProfilesDb
  /**
   * Lives in memory only, so after a page load it is false even if the database still holds
   * patients.
   */
  private synced = false

  constructor(http: PatientDirectoryHttpClient) {
    this.http = http
    this.mirror = new PatientProfilesDb(http.getConfig().workspaceId)
    this.loader = new PatientDataLoader(http)
  }

  bulkGet(oids: readonly string[]): Promise<PatientRecord[]> {
    return this.list('bulk', { oid_list: oids.join(',') })
  }

  getByMobile(mobile: string): Promise<PatientRecord[]> {
    return this.list('by-mobile', { mob: mobile })
  }

  async search(parameters: SearchParameters, forceApiSearch = false): Promise<PatientRecord[]> {
    const { prefix, limit = DEFAULT_LIMIT, select } = parameters
    if (!prefix) throw new Error('prefix is required for search')
    if (!forceApiSearch) {
      // An incomplete mirror would silently miss patients, so the search refuses instead of giving
      // partial results.
      if (!this.synced)
        throw new Error('Data is still syncing. Please wait for sync to complete or use forceApiSearch=true')
      try {
        const wid = this.http.getConfig().workspaceId
        const entries = await this.mirror.searchByPrefix(prefix, limit)
        // Mirror entries carry no `wid`, so it is filled in from the configuration. They hold just
        // the mirrored fields, and `select` has no effect here.
        return entries.map((entry) => ({ ...entry, wid, ps: 'P' }))
      } catch (error) {
        console.warn('Local search failed, falling back to API:', error)
      }
    }
    // Reached when the service is forced or the mirror fails, for example because it isn't open.
    return this.list('search', { prefix, limit, select })
  }

  searchByPrefix(prefix: string, limit?: number, select?: string, forceApiSearch = false) {
    return this.search({ prefix, limit, select }, forceApiSearch)
  }

  async openMirror(): Promise<void> {
    await Promise.all([this.mirror.init(), this.loader.mirror.init()])
  }

  /** Fills the mirror on this thread. */
  loadMirror(callbacks: SyncCallbacks = {}): Promise<void> {
    return this.loader.loadAllData({
      ...callbacks,
      onComplete: () => {
        // Set before the caller's callback, so that the callback can already search locally.
        this.markSynced()
        callbacks.onComplete?.()
      },
    })
  }

  markSynced(): void {
    this.synced = true
  }

  isSyncComplete(): boolean {
    return this.synced
  }

  async clearMirror(): Promise<void> {
    // Reset first, so that no search starts on a mirror that is being emptied. The loader's mirror
    // must be open, or the clearing rejects.
    this.synced = false
    await this.loader.clearLocalData()
  }

  destroy(): void {
    this.synced = false
    this.loader.stopLoading()
    this.mirror.close()
    this.loader.mirror.close()
  }

  private async list(path: string, query: Record<string, string | number | undefined>) {
    return (await this.http.get<PatientRecord[]>(`${PATIENT_PATH}/${path}`, query)).data
  }
}
