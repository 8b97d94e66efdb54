import type { LocalSyncState } from '../../bridge/contract.ts'
import type { Reporting } from '../../contracts.ts'
import type { LocalStore } from '../store/local-store.ts'
import type { SessionSync } from './session-sync.ts'

/**
 * "Sync everything": runs until each ended session has been uploaded or has hit an error. Retries continue afterwards.
 */
export class CompleteSyncJob {
  private readonly parts: { sync: SessionSync; store: LocalStore; reporting: Reporting }
  private pending = new Set<string>()
  private unsubscribe: (() => void) | null = null
  private lastStartedAt: number | null = null
  private lastFinishedAt: number | null = null

  constructor(parts: CompleteSyncJob['parts']) {
    this.parts = parts
  }

  /** Returns false if the job is already running. */
  start(): boolean {
    if (this.unsubscribe) return false
    const { sync, store, reporting } = this.parts
    this.lastStartedAt = Date.now()
    this.unsubscribe = sync.subscribeSyncStatus(({ localSessionId, state, lastError }) => {
      const isDone = state === 'synced' || state === 'failed' || lastError
      if (isDone && this.pending.delete(localSessionId) && this.pending.size === 0) this.finish()
    })
    try {
      // A session without sync meta is never processed, so the job would wait for it forever
      const isAwaited = (id: string) =>
        store.getSession(id)?.session_status === 'ended' && store.getSyncMeta(id)
      this.pending = new Set(sync.queueUnsyncedSessions().filter(isAwaited))
    } catch (error) {
      reporting.reportError(error, { domain: 'sync', component: 'complete_sync' })
    }
    if (this.pending.size > 0) reporting.reportEvent('complete_sync_started', { sessions: this.pending.size })
    else this.finish()
    return true
  }

  getState(): LocalSyncState {
    const { lastStartedAt, lastFinishedAt } = this
    return { running: !!this.unsubscribe, pending: this.pending.size, lastStartedAt, lastFinishedAt }
  }

  private finish(): void {
    this.unsubscribe?.()
    this.unsubscribe = null
    this.lastFinishedAt = Date.now()
  }
}
