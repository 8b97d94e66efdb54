/*
 * Pulls the workspace's patient list from the service page by page and writes each page to the
 * local mirror. One `loadAllData` runs at a time, and `running` holds its abort controller for as
 * long as it counts as active. A failure reaches the caller twice, through `onError` and as a
 * rejection. Pages stored before a failure stay in the mirror.
 */
import { messageOf } from '@common/error-text.ts'
import type { PatientDirectoryHttpClient } from '../http-client'
import { MinifiedPatientList } from './minified-list'
import { MINIFIED_FIELDS, PatientProfilesDb, type MinifiedPatient } from './profiles-db'

export interface SyncProgress {
  progress: number
  total: number
  isComplete: boolean
}

export interface SyncCallbacks {
  onProgress?: (progress: SyncProgress) => void
  onComplete?: () => void
  onError?: (message: string) => void
}

const PAGE_SIZE = 1000

/** Copies all of a workspace's patients into the local mirror. */
export class PatientDataLoader {
  readonly mirror: PatientProfilesDb
  private readonly list: MinifiedPatientList
  private running: AbortController | null = null

  constructor(http: PatientDirectoryHttpClient) {
    this.mirror = new PatientProfilesDb(http.getConfig().workspaceId)
    this.list = new MinifiedPatientList(http)
  }

  async loadAllData({ onProgress, onComplete, onError }: SyncCallbacks = {}): Promise<void> {
    if (this.running) throw new Error('Data loading is already in progress')
    const run = (this.running = new AbortController())
    try {
      let count = 0
      // A page shorter than `PAGE_SIZE` is the last one. With exactly 2000 patients, a third,
      // empty page ends the loop.
      for (let page = 1; ; page++) {
        if (run.signal.aborted) throw new Error('Data loading was aborted')
        const entries = (await this.list.getPage(page, PAGE_SIZE)).data ?? []
        await this.mirror.batchStore(entries.map(minified))
        count += entries.length
        // The full size isn't known in advance, so `total` just repeats the count so far.
        onProgress?.({ progress: count, total: count, isComplete: false })
        if (entries.length < PAGE_SIZE) break
      }
      onProgress?.({ progress: count, total: count, isComplete: true })
      onComplete?.()
    } catch (error) {
      onError?.(messageOf(error))
      throw error
    } finally {
      // After `stopLoading` a new run may already have set its own controller, which this older
      // run must not clear.
      if (this.running === run) this.running = null
    }
  }

  /** Takes effect before the next page. */
  stopLoading(): void {
    this.running?.abort()
    this.running = null
  }

  isLoadingData(): boolean {
    return this.running !== null
  }

  hasLocalData(): Promise<boolean> {
    return this.mirror.hasData()
  }

  clearLocalData(): Promise<void> {
    return this.mirror.clearData()
  }
}

/**
 * Keeps a field only if the patient has it, so that no undefined values are stored.
 */
function minified(patient: MinifiedPatient): MinifiedPatient {
  const present = MINIFIED_FIELDS.filter((field) => field in patient)
  return Object.fromEntries(present.map((field) => [field, patient[field]])) as MinifiedPatient
}
