/*
 * Works through sessions one at a time, with the queue in memory and the store as the lasting
 * record of what is left to send. Restart, kick and cancel change a session's record and the
 * queue, while the worker takes ids from the front and runs steps until the session waits, ends,
 * fails or needs a retry timer. Both sides share the records, so the worker checks after each step
 * whether the session was cancelled or the sync stopped meanwhile. The triggers must be started
 * once to pick up what an earlier run left, and a stopped instance can't be started again.
 */
import { errorText } from '../../../common/error-text.ts'
import { Listeners } from '../../../common/listeners.ts'
import { sleep } from '../../../common/sleep.ts'
import type { Connectivity } from './connectivity.ts'
import { parseStoredError, RetryableSyncError, TerminalSyncError, type SyncProblem } from './errors.ts'
import { syncStatusSnapshot, type SyncStatusSnapshot } from './status.ts'
import type { SyncServices } from './step-context.ts'
import { isActive, stepSessionSync, type SessionSyncState } from './steps.ts'

/** About 4 s before the first retry, doubling up to a minute, with ±20% jitter. */
export function syncBackoffDelay(attempt: number): number {
  // The jitter is added after the cap, so the longest delay is 72 s, not 60. Attempt 1 gives 2000
  // × 2 = 4000 ms, and with jitter 3200 to 4800.
  const delay = Math.min(60_000, 2000 * 2 ** Math.min(attempt, 10))
  return Math.round(delay + delay * 0.2 * (2 * Math.random() - 1))
}

export type SessionSync = ReturnType<typeof createSessionSync>

/**
 * A cancel is recognised after a restart by its stored "discarded" error. A session with another
 * stored error, even one that had failed for good, begins again at "creating", which makes no
 * second backend session if one is known.
 */
const newRecord = (lastError: SyncProblem | null): SessionSyncState => ({
  state: lastError?.code === 'discarded' ? 'cancelled' : 'creating',
  attempt: 0,
  lastError,
  retryTimer: undefined,
  endUnanswered: false,
})

/** Uploads natively recorded sessions: a queue, and one worker that takes each session through steps.ts. */
export function createSessionSync(
  options: SyncServices & { connectivity: Connectivity; backoffDelay?: (attempt: number) => number },
) {
  const { store, reporting, connectivity, backoffDelay = syncBackoffDelay } = options
  const records = new Map<string, SessionSyncState>()
  const lastSnapshots = new Map<string, SyncStatusSnapshot>()
  const statusChanged = new Listeners<[SyncStatusSnapshot]>()
  const stopping = new AbortController()
  const stopped = stopping.signal
  let queue: string[] = []
  let workedOn: string | null = null
  let isWorkerRunning = false
  let networkWait: AbortController | null = null

  const report = (error: unknown, extra: Record<string, unknown>) =>
    reporting.reportError(error, { domain: 'sync', component: 'session_sync', extra })
  const snapshotOf = (id: string) =>
    syncStatusSnapshot(store, id, records.get(id), connectivity.isConnectivityOnline())

  function emitStatus(id: string): void {
    const snapshot = snapshotOf(id)
    if (!snapshot) return
    lastSnapshots.set(id, snapshot)
    statusChanged.emit(snapshot)
  }

  /** Undefined for a session that the host was never asked to upload. */
  function recordOf(id: string): SessionSyncState | undefined {
    const meta = records.has(id) ? null : store.getSyncMeta(id)
    if (meta) records.set(id, newRecord(parseStoredError(meta.last_error)))
    return records.get(id)
  }

  function setLastError(id: string, record: SessionSyncState, problem: SyncProblem | null): void {
    // This runs after each successful step, so the early return saves a store write when there is
    // no error to clear.
    if (!problem && !record.lastError) return
    record.lastError = problem && { code: problem.code, message: problem.message }
    store.updateSyncMeta(id, {
      last_error: problem && JSON.stringify({ ...record.lastError, at: Date.now() }),
    })
  }

  function stopRetryTimer(record: SessionSyncState): void {
    clearTimeout(record.retryTimer)
    record.retryTimer = undefined
  }

  function scheduleSyncRetry(id: string, record: SessionSyncState): void {
    stopRetryTimer(record)
    record.retryTimer = setTimeout(() => {
      record.retryTimer = undefined
      enqueueSessionSync(id)
    }, backoffDelay(record.attempt))
  }

  function enqueueSessionSync(id: string, urgent = false): void {
    if (stopped.aborted) return
    const record = recordOf(id)
    if (!record) return report(new Error('session sync without sync meta'), { localSessionId: id })
    // A pending retry timer holds back even an urgent call, so news from the helper doesn't cut
    // the backoff short; a restart clears the timer first. The session being worked on needs no
    // place in the queue, because its loop reads the store again at each step.
    if (!isActive(record) || record.retryTimer || workedOn === id) return
    if (urgent) queue = [id, ...queue.filter((queued) => queued !== id)]
    else if (!queue.includes(id)) queue.push(id)
    // The worker sets its flag before its first await, so a second call right after this one can't
    // start another worker.
    if (!isWorkerRunning) void runSyncWorker()
  }

  async function runSyncWorker(): Promise<void> {
    isWorkerRunning = true
    const releasePolling = connectivity.acquireConnectivityPolling()
    for (let id = queue.shift(); id !== undefined; id = queue.shift()) {
      const record = records.get(id)
      if (!record) continue
      workedOn = id
      try {
        await runSessionSync(id, record)
      } catch (error) {
        report(error, { localSessionId: id })
        // Errors land here when the handling of a failed step throws too, for example on a store
        // write. Without the timer the session would drop out, as its id has already left the
        // queue.
        if (goesOn(record)) scheduleSyncRetry(id, record)
      }
      workedOn = null
    }
    isWorkerRunning = false
    releasePolling()
  }

  const goesOn = (record: SessionSyncState) => !stopped.aborted && isActive(record)

  async function runSessionSync(id: string, record: SessionSyncState): Promise<void> {
    while (goesOn(record)) {
      try {
        const next = await stepSessionSync(options, id, record, stopped)
        // The session may have been cancelled while the step ran. Its result is then dropped, so
        // that it can't overwrite the "cancelled" state.
        if (!goesOn(record)) return
        record.state = next
        record.attempt = 0
        setLastError(id, record, null)
        emitStatus(id)
        // An open recording has nothing more to send for now. Returning frees the worker for other
        // sessions, and the next kick brings this one back.
        if (next === 'waiting') return
      } catch (error) {
        if (!goesOn(record)) return
        if (error instanceof TerminalSyncError) return failSessionSync(id, record, error)
        countFailedAttempt(id, record, error)
        // Other errors concern this session alone, so it waits on its own timer while the worker
        // goes on with the queue. A network error keeps the worker here, and the same step is
        // repeated after the wait.
        if (!(error instanceof RetryableSyncError && error.network)) return scheduleSyncRetry(id, record)
        await waitForNetwork(record)
      }
    }
  }

  function failSessionSync(id: string, record: SessionSyncState, error: TerminalSyncError): void {
    record.state = 'failed'
    setLastError(id, record, error)
    report(new Error(`session sync failed: ${error.code}: ${error.message}`), { localSessionId: id })
    emitStatus(id)
  }

  function countFailedAttempt(id: string, record: SessionSyncState, error: unknown): void {
    record.attempt++
    const attempts = store.bumpSyncAttempts(id)
    setLastError(
      id,
      record,
      error instanceof RetryableSyncError ? error : { code: 'unknown', message: errorText(error) },
    )
    // Reports the 3rd, 6th, 9th failure and so on, by the store's count. `record.attempt` would
    // not do, as each successful step sets it back to 0.
    if (attempts % 3 === 0) report(error, { localSessionId: id, state: record.state, attempts })
    emitStatus(id)
  }

  /** Blocks the whole queue: without a network no other session could make progress. */
  async function waitForNetwork(record: SessionSyncState): Promise<void> {
    networkWait = new AbortController()
    const { signal } = networkWait
    connectivity.markOfflineAndProbe()
    await connectivity.waitForOnline(signal)
    // The delay also applies once the network is back, so a connection that looks online but still
    // fails doesn't cause a tight loop. An abort just ends the sleep, and the caller's loop then
    // checks whether to go on.
    await sleep(backoffDelay(record.attempt), signal).catch(() => {})
    networkWait = null
  }

  /** Starts over, also after a failure or a cancel. A synced session is checked once more. */
  function restartSessionSync(id: string, urgent = false): void {
    if (stopped.aborted) return
    const record = recordOf(id)
    try {
      if (!record) return
      // A session in the middle of its upload keeps its state and goes on from there.
      if (!isActive(record)) record.state = 'creating'
      record.attempt = 0
      stopRetryTimer(record)
      setLastError(id, record, null)
      // A row marked "synced" decides the shown status before anything else, so it has to change
      // for the page to see the new upload.
      if (hasLateChunk(id)) store.setSessionSyncStatus(id, 'syncing')
    } finally {
      // A busy store must not keep the session out of the queue
      enqueueSessionSync(id, urgent)
    }
  }

  const hasLateChunk = (id: string) =>
    store.getSession(id)?.sync_status === 'synced' && !!store.nextUnsyncedChunk(id)

  function queueUnsyncedSessions(): string[] {
    if (stopped.aborted) return []
    // Sessions without sync meta pass this filter, and `enqueueSessionSync` then reports them.
    // Cancelled ones stay out until they are restarted by id.
    const ids = store
      .listUnsyncedSessions()
      .map((session) => session.local_session_id)
      .filter((id) => recordOf(id)?.state !== 'cancelled')
    for (const id of ids) {
      try {
        restartSessionSync(id)
      } catch (error) {
        // A store error for one session must not keep the later ones out of the queue
        report(error, { localSessionId: id })
      }
    }
    if (ids.length > 0) reporting.reportEvent('session_sync_pending', { sessions: ids.length })
    return ids
  }

  return {
    restartSessionSync: (id: string) => restartSessionSync(id),
    queueUnsyncedSessions,
    subscribeSyncStatus: (listener: (snapshot: SyncStatusSnapshot) => void) => statusChanged.add(listener),
    getSyncStatus: (id: string) => lastSnapshots.get(id) ?? snapshotOf(id),

    /** The helper reported a change to this session, so move it to the front of the queue. */
    kickSessionSync(id: string): void {
      const record = stopped.aborted ? undefined : recordOf(id)
      if (!record) return
      // The helper may write a session's row only after it has accepted the start
      const wasTooEarly = record.state === 'failed' && record.lastError?.code === 'missing_rows'
      // An example: the first step ran before the row existed and failed with "missing_rows". The
      // next kick finds the row and starts over. Sessions that failed for another reason stay
      // failed, as enqueueing ignores inactive records.
      if (wasTooEarly ? store.getSession(id) : record.state === 'synced' && hasLateChunk(id))
        restartSessionSync(id, true)
      else enqueueSessionSync(id, true)
    },

    cancelSessionSync(id: string): void {
      if (stopped.aborted) return
      // The record is made even without sync meta, so that a later enqueue finds the session
      // cancelled.
      const record = records.get(id) ?? newRecord(null)
      records.set(id, record)
      record.state = 'cancelled'
      stopRetryTimer(record)
      queue = queue.filter((queued) => queued !== id)
      // The wait belongs to the session being worked on, so cancelling a different one must not
      // end it. A request already under way is not aborted; the worker ignores its outcome.
      if (workedOn === id) networkWait?.abort()
      // The store is written last. If that throws, the session is already out of the queue and its
      // timer is stopped.
      setLastError(id, record, { code: 'discarded', message: 'Session discarded by user' })
      emitStatus(id)
    },

    startSessionSyncTriggers(): void {
      const guarded = (trigger: string, work: () => unknown) => () => {
        try {
          if (!stopped.aborted) work()
        } catch (error) {
          report(error, { trigger })
        }
      }
      const emitUnsynced = guarded('connectivity', () => {
        // Synced sessions are left out, because their state stays "synced" with or without a
        // network.
        for (const [id, { state }] of records) if (state !== 'synced') emitStatus(id)
      })
      connectivity.onConnectivityOnline(guarded('online', queueUnsyncedSessions))
      connectivity.onConnectivityOnline(emitUnsynced)
      connectivity.onConnectivityOffline(emitUnsynced)
      guarded('launch', queueUnsyncedSessions)()
    },

    stopSessionSync(): void {
      // This comes first, so that nothing can join the queue or set a new timer while the rest is
      // being cleared.
      stopping.abort()
      records.forEach(stopRetryTimer)
      queue = []
      networkWait?.abort()
      statusChanged.clear()
    },
  }
}
