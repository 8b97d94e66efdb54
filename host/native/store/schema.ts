// The native helper reads and writes the same database, so names and constraints are a file format.

export interface LocalSessionRow {
  local_session_id: string
  session_status: 'start' | 'ongoing' | 'pause' | 'ended'
  start_time: number
  end_time: number | null
  workspace_id: string
  user_oid: string
  sync_status: 'not_synced' | 'syncing' | 'synced'
}

export interface ChunkRow {
  chunk_id: string
  local_session_id: string
  /** Starts at 1. */
  session_chunk_serial_number: number
  chunk_name: string
  sync_status: 'not_synced' | 'synced'
  chunk_time: number
  sync_time: number | null
}

/** Upload state. Only the host writes it. */
export interface SessionSyncMeta {
  local_session_id: string
  backend_session_id: string | null
  /** JSON: the body that creates the back-end session. */
  create_payload: string
  client_id: string
  /** JSON: a URL, or a presigned storage form. */
  upload_url: string | null
  storage_provider: string | null
  expires_at: string | null
  created_at: string | null
  ended_synced_at: number | null
  /** JSON: {code, message, at}. */
  last_error: string | null
  attempts: number
}

export type SyncMetaChange = Partial<Omit<SessionSyncMeta, 'local_session_id'>>

/** The only names that may be written into an UPDATE statement. */
export const syncMetaColumns: readonly (keyof SyncMetaChange)[] = [
  'backend_session_id',
  'create_payload',
  'client_id',
  'upload_url',
  'storage_provider',
  'expires_at',
  'created_at',
  'ended_synced_at',
  'last_error',
  'attempts',
]

export const schema = `
CREATE TABLE IF NOT EXISTS sessions (
  local_session_id TEXT PRIMARY KEY,
  session_status TEXT NOT NULL CHECK (session_status IN ('start', 'ongoing', 'pause', 'ended')),
  start_time INTEGER NOT NULL,
  end_time INTEGER,
  workspace_id TEXT NOT NULL,
  user_oid TEXT NOT NULL,
  sync_status TEXT NOT NULL DEFAULT 'not_synced' CHECK (sync_status IN ('not_synced', 'syncing', 'synced'))
);
CREATE TABLE IF NOT EXISTS chunks (
  chunk_id TEXT PRIMARY KEY,
  local_session_id TEXT NOT NULL REFERENCES sessions (local_session_id),
  session_chunk_serial_number INTEGER NOT NULL,
  chunk_name TEXT NOT NULL,
  sync_status TEXT NOT NULL DEFAULT 'not_synced' CHECK (sync_status IN ('synced', 'not_synced')),
  chunk_time INTEGER NOT NULL,
  sync_time INTEGER
);
CREATE TABLE IF NOT EXISTS session_sync_meta (
  local_session_id TEXT PRIMARY KEY,
  backend_session_id TEXT,
  create_payload TEXT NOT NULL,
  client_id TEXT NOT NULL,
  upload_url TEXT,
  storage_provider TEXT,
  expires_at TEXT,
  created_at TEXT,
  ended_synced_at INTEGER,
  last_error TEXT,
  attempts INTEGER NOT NULL DEFAULT 0
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_chunks_session_serial ON chunks (local_session_id, session_chunk_serial_number);
CREATE INDEX IF NOT EXISTS idx_sessions_sync ON sessions (sync_status);
`
