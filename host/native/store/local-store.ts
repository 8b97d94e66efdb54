/*
 * Reads and writes the tables of recorded sessions, their chunks and their upload state, and finds
 * the audio files that belong to them. Writes go through runTransaction, which takes the write
 * lock and retries when the database is busy; reads run directly. Because work may be repeated
 * after a rollback, the callbacks do nothing but database calls. openLocalStore has to come first:
 * until then the queries throw.
 */
import { randomUUID } from 'node:crypto'
import { readdirSync, readFileSync, lstatSync, type Dirent } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { resolveInside } from '../../inside-folder.ts'
import { createDatabase, type DatabaseOptions } from './database.ts'
import {
  syncMetaColumns,
  type ChunkRow,
  type LocalSessionRow,
  type SessionSyncMeta,
  type SyncMetaChange,
} from './schema.ts'

export type LocalStore = ReturnType<typeof createLocalStore>

/**
 * The columns a caller must supply. The chunk id is generated on insert, and the upload columns
 * are left to the table's defaults.
 */
type NewChunk = Pick<
  ChunkRow,
  'local_session_id' | 'session_chunk_serial_number' | 'chunk_name' | 'chunk_time'
>

/**
 * Refers to the outer sessions row, so it can only stand in a statement on that table.
 */
const hasUnsentChunk = `EXISTS (SELECT 1 FROM chunks WHERE chunks.local_session_id = sessions.local_session_id AND chunks.sync_status = 'not_synced')`

/** Natively recorded sessions on disk. The helper writes sessions and chunks; the host keeps their upload state. */
export function createLocalStore(options: DatabaseOptions) {
  const { chunkFolder, openLocalStore, closeLocalStore, runTransaction, all, get, run } =
    createDatabase(options)

  const getSession = (id: string) =>
    get<LocalSessionRow>('SELECT * FROM sessions WHERE local_session_id = ?', id)

  // Column names can't be bound as parameters and go into the SQL text, so each is checked against
  // the known list first; the values are bound. An undefined value is stored as NULL. An empty
  // change returns early, since an UPDATE without assignments is a syntax error. It opens no
  // transaction itself: its callers already hold one, and SQLite doesn't nest BEGIN.
  function writeSyncMeta(id: string, change: SyncMetaChange): void {
    const columns = Object.keys(change) as (keyof SyncMetaChange)[]
    const unknown = columns.find((column) => !syncMetaColumns.includes(column))
    if (unknown !== undefined) throw new Error(`[localStore] Unknown sync meta column: ${unknown}`)
    if (columns.length === 0) return
    const assignments = columns.map((column) => `${column} = ?`).join(', ')
    run(
      `UPDATE session_sync_meta SET ${assignments} WHERE local_session_id = ?`,
      ...columns.map((column) => change[column] ?? null),
      id,
    )
  }

  // Returns true only if a row was added. If the helper has registered the same serial number
  // meanwhile, its row stays as it is, including its upload state.
  const insertChunkIfMissing = (chunk: NewChunk) =>
    runTransaction(
      'insertChunkIfMissing',
      () =>
        run(
          `INSERT INTO chunks (chunk_id, local_session_id, session_chunk_serial_number, chunk_name, chunk_time)
         VALUES (?, ?, ?, ?, ?) ON CONFLICT (local_session_id, session_chunk_serial_number) DO NOTHING`,
          randomUUID(),
          chunk.local_session_id,
          chunk.session_chunk_serial_number,
          chunk.chunk_name,
          chunk.chunk_time,
        ) > 0,
    )

  const listChunks = (id: string) =>
    all<ChunkRow>('SELECT * FROM chunks WHERE local_session_id = ? ORDER BY session_chunk_serial_number', id)

  function adoptChunkFilesOf(id: string): number {
    // Checked first, since a write transaction for every old chunk would slow each start
    const known = new Set(listChunks(id).map((chunk) => chunk.session_chunk_serial_number))
    let adopted = 0
    for (const entry of entriesOf(join(chunkFolder, id))) {
      // The pattern below decides whether the name is valid; parseInt alone would also accept
      // "12abc". For "0012.mp3" the serial is 12, so the file is skipped if chunk 12 has a row.
      const serial = parseInt(entry.name, 10)
      if (!entry.isFile() || !/^\d+\.mp3$/.test(entry.name) || known.has(serial)) continue
      try {
        // The file's modification time stands in for the unrecorded chunk time, rounded down
        // because mtimeMs can have a fraction. finalizeOrphanSessions may later use it as the end
        // of the session.
        const chunk_time = Math.floor(lstatSync(join(chunkFolder, id, entry.name)).mtimeMs)
        if (
          insertChunkIfMissing({
            local_session_id: id,
            session_chunk_serial_number: serial,
            chunk_name: entry.name,
            chunk_time,
          })
        )
          adopted++
      } catch (error) {
        // Caught for each file, so that one bad file doesn't keep the others from being adopted.
        options.reporting.reportError(error, {
          domain: 'localstore',
          component: 'reconcile',
          extra: { localSessionId: id, file: entry.name },
        })
      }
    }
    return adopted
  }

  return {
    openLocalStore,
    closeLocalStore,
    getSession,
    listChunks,
    insertChunkIfMissing,

    // The id breaks ties between equal start times, so that pages neither repeat nor skip a
    // session while the table is unchanged.
    listSessions: (limit: number, offset: number) =>
      all<LocalSessionRow>(
        'SELECT * FROM sessions ORDER BY start_time DESC, local_session_id DESC LIMIT ? OFFSET ?',
        limit,
        offset,
      ),
    countSessions: () => get<{ count: number }>('SELECT COUNT(*) AS count FROM sessions')!.count,
    // The chunk test also finds a session that was marked as synced before a late chunk was added.
    // Oldest sessions come first.
    listUnsyncedSessions: () =>
      all<LocalSessionRow>(
        `SELECT * FROM sessions WHERE sync_status != 'synced' OR ${hasUnsentChunk} ORDER BY start_time`,
      ),
    // Null once nothing is left to send. Chunks come in recording order, so an unsent chunk 3 is
    // returned before chunk 4.
    nextUnsyncedChunk: (id: string) =>
      get<ChunkRow>(
        `SELECT * FROM chunks WHERE local_session_id = ? AND sync_status = 'not_synced'
         ORDER BY session_chunk_serial_number LIMIT 1`,
        id,
      ),
    // A query with only aggregates returns a row even without chunks: both counts are then 0.
    chunkCounts: (id: string) =>
      get<{ total: number; synced: number }>(
        `SELECT COUNT(*) AS total, COUNT(*) FILTER (WHERE sync_status = 'synced') AS synced
         FROM chunks WHERE local_session_id = ?`,
        id,
      )!,
    getSyncMeta: (id: string) =>
      get<SessionSyncMeta>('SELECT * FROM session_sync_meta WHERE local_session_id = ?', id),

    readChunkFile(id: string, chunkName: string): Buffer<ArrayBuffer> {
      // An id such as "." stays inside but names the chunk folder itself, hence the second test.
      // basename drops any folders from the chunk name, so "../unknown/1.mp3" reads 1.mp3 of this
      // session.
      const folder = resolveInside(chunkFolder, id)
      if (!folder || folder === resolve(chunkFolder))
        throw new Error(`[localStore] Invalid session id: ${id}`)
      return readFileSync(join(folder, basename(chunkName)))
    },

    // The type leaves out 'synced', because that state must go through markSessionSynced, which
    // checks for unsent chunks in the same statement.
    setSessionSyncStatus: (id: string, status: 'not_synced' | 'syncing') =>
      void runTransaction('setSessionSyncStatus', () =>
        run('UPDATE sessions SET sync_status = ? WHERE local_session_id = ?', status, id),
      ),

    /** Returns false, and changes nothing, if a new chunk has arrived meanwhile. */
    markSessionSynced: (id: string) =>
      runTransaction(
        'setSessionSyncStatus',
        () =>
          run(
            `UPDATE sessions SET sync_status = 'synced' WHERE local_session_id = ? AND NOT ${hasUnsentChunk}`,
            id,
          ) > 0,
      ),

    /** Ends the open sessions that began before `startedBefore`, except the active one, and returns their ids. */
    finalizeOrphanSessions: (activeId: string | null, startedBefore: number) =>
      runTransaction('finalizeOrphanSessions', () =>
        all<Pick<LocalSessionRow, 'local_session_id'>>(
          `UPDATE sessions SET session_status = 'ended', end_time = COALESCE(
             (SELECT MAX(chunk_time) FROM chunks WHERE chunks.local_session_id = sessions.local_session_id), start_time)
           WHERE session_status != 'ended' AND local_session_id IS NOT ? AND start_time < ?
           RETURNING local_session_id`,
          activeId,
          startedBefore,
        ).map((row) => row.local_session_id),
      ),

    markChunkSynced: (chunkId: string, time: number) =>
      void runTransaction('markChunkSynced', () =>
        run(`UPDATE chunks SET sync_status = 'synced', sync_time = ? WHERE chunk_id = ?`, time, chunkId),
      ),

    /** Marks every chunk as unsent and updates the sync meta in one transaction. */
    resetChunksForResync: (id: string, change: SyncMetaChange = {}) =>
      runTransaction('resetChunksForResync', () => {
        // If writeSyncMeta throws afterwards, the rollback also restores the chunk states, so
        // chunks and sync meta can't disagree.
        run(`UPDATE chunks SET sync_status = 'not_synced', sync_time = NULL WHERE local_session_id = ?`, id)
        writeSyncMeta(id, change)
      }),

    // For an existing row only the payload and client id are replaced. Other columns, such as the
    // attempt count, keep their values.
    createSyncMeta: (meta: { localSessionId: string; createPayload: string; clientId: string }) =>
      void runTransaction('createSyncMeta', () =>
        run(
          `INSERT INTO session_sync_meta (local_session_id, create_payload, client_id) VALUES (?, ?, ?)
           ON CONFLICT (local_session_id) DO UPDATE SET create_payload = excluded.create_payload, client_id = excluded.client_id`,
          meta.localSessionId,
          meta.createPayload,
          meta.clientId,
        ),
      ),

    updateSyncMeta: (id: string, change: SyncMetaChange) =>
      runTransaction('updateSyncMeta', () => writeSyncMeta(id, change)),

    // Raises and reads the counter in one statement, and returns the new value: 1 after the first
    // attempt. Without a sync meta row nothing changes and the result is 0.
    bumpSyncAttempts: (id: string) =>
      runTransaction(
        'bumpSyncAttempts',
        () =>
          get<{ attempts: number }>(
            'UPDATE session_sync_meta SET attempts = attempts + 1 WHERE local_session_id = ? RETURNING attempts',
            id,
          )?.attempts ?? 0,
      ),

    /** Adds rows for chunk files that a crashed helper wrote but did not register, and returns their count. */
    adoptOrphanChunkFiles: () =>
      entriesOf(chunkFolder)
        .filter((entry) => entry.isDirectory() && getSession(entry.name))
        .reduce((count, { name }) => count + adoptChunkFilesOf(name), 0),
  }
}

/**
 * A folder that is absent or can't be read counts as empty, so a session without chunk files
 * doesn't interrupt the adoption.
 */
function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}
