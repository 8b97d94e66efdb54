/*
 * Joins a session's rows, its chunk counts and its upload record in memory into the one status
 * that the page sees. The stored row and the record can disagree, so the order of the checks in
 * `state()` decides which one wins.
 */
import type { SessionSyncStatus } from '../../bridge/contract.ts'
import type { LocalStore } from '../store/local-store.ts'
import { parseStoredError } from './errors.ts'
import type { SessionSyncState } from './steps.ts'

export type SyncStatusSnapshot = SessionSyncStatus

/** A session's upload status, for the page. Null while the helper has not written the session's row. */
export function syncStatusSnapshot(
  store: LocalStore,
  id: string,
  record: SessionSyncState | undefined,
  online: boolean,
): SyncStatusSnapshot | null {
  const session = store.getSession(id)
  if (!session) return null
  const meta = store.getSyncMeta(id)
  const { total, synced } = store.chunkCounts(id)
  // A record's null means that the error was cleared, so the stored one is used only when there is
  // no record.
  const lastError = record ? record.lastError : parseStoredError(meta?.last_error)

  function state(): SyncStatusSnapshot['state'] {
    if (session?.sync_status === 'synced') return 'synced'
    if (!record) return lastError?.code === 'discarded' ? 'failed' : 'idle'
    if (record.state === 'failed' || record.state === 'cancelled') return 'failed'
    // This comes before the network check, so a user who has to sign in is told so even while
    // offline.
    if (lastError?.code === 'auth_required') return 'auth_required'
    return online ? record.state : 'offline'
  }

  return {
    localSessionId: id,
    backendSessionId: meta?.backend_session_id ?? null,
    state: state(),
    sessionSync: session.sync_status,
    chunksTotal: total,
    chunksUploaded: synced,
    online,
    ended: session.session_status === 'ended',
    lastError,
  }
}
