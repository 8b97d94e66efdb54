/*
 * Defines the upload as a state machine whose usual path is creating, uploading once per chunk,
 * ending and synced, with waiting in between while the recording is open. The steps only return
 * the next state or throw; the caller stores it in the record and handles retries. Rows are read
 * afresh for each step, so a step sees what the one before it saved.
 */
import type { LocalSessionRow } from '../store/schema.ts'
import { createBackendSession, endBackendSession } from './backend-session.ts'
import { TerminalSyncError, type SyncProblem } from './errors.ts'
import { createStepContext, type StepContext, type SyncServices } from './step-context.ts'
import { uploadChunk } from './upload-chunk.ts'

type ActiveState = 'creating' | 'waiting' | 'uploading' | 'ending'

/** One session's upload, in memory. After a restart of the host it is rebuilt from the store. */
export interface SessionSyncState {
  state: ActiveState | 'synced' | 'failed' | 'cancelled'
  /** Failed attempts since the last successful step. */
  attempt: number
  lastError: SyncProblem | null
  retryTimer: NodeJS.Timeout | undefined
  endUnanswered: boolean
}

type Step = (
  step: StepContext,
  session: LocalSessionRow,
  record: SessionSyncState,
) => Promise<ActiveState | 'synced'>

/** Each state's step, which returns the next state. */
const steps: Record<ActiveState, Step> = {
  async creating(step) {
    if (!step.meta.backend_session_id) await createBackendSession(step)
    return 'uploading'
  },

  waiting: async () => 'uploading',

  async uploading(step, session) {
    if (!step.meta.backend_session_id) return 'creating'
    const chunk = step.store.nextUnsyncedChunk(step.id)
    if (!chunk) return session.session_status === 'ended' ? 'ending' : 'waiting'
    await uploadChunk(step, chunk)
    // Marked only after the upload has succeeded. If the host stops in between, the chunk is sent
    // again rather than lost.
    step.store.markChunkSynced(chunk.chunk_id, Date.now())
    return 'uploading'
  },

  async ending(step, session, record) {
    const { id, meta, store, reporting } = step
    if (session.session_status !== 'ended') return 'waiting'
    // A chunk may have turned up since the last look, and it has to be sent before the session is
    // ended.
    if (!meta.backend_session_id || store.nextUnsyncedChunk(id)) return 'uploading'
    // Once the end has been recorded it isn't requested again, for instance when a late chunk
    // reopens a synced session.
    if (meta.ended_synced_at === null) await endBackendSession(step, record)
    if (!store.markSessionSynced(id)) return 'uploading'
    reporting.reportEvent('native_session_synced', {
      local_session_id: id,
      chunks: store.chunkCounts(id).total,
    })
    return 'synced'
  },
}

/**
 * "synced", "failed" and "cancelled" have no step, so they count as inactive.
 */
export const isActive = (record: SessionSyncState | null | undefined): boolean =>
  !!record && record.state in steps

/** Runs the step for the session's current state, and returns the next state. */
export async function stepSessionSync(
  services: SyncServices,
  id: string,
  record: SessionSyncState,
  stopped: AbortSignal,
) {
  const session = services.store.getSession(id)
  const meta = services.store.getSyncMeta(id)
  if (!session || !meta)
    throw new TerminalSyncError({ code: 'missing_rows', message: 'session or sync meta missing' })
  const step = createStepContext(services, { meta, userOid: session.user_oid, stopped })
  return steps[record.state as ActiveState](step, session, record)
}
