import { mkdirSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import type * as Sqlite from '@photostructure/sqlite'
import type { Reporting } from '../../contracts.ts'
import { schema } from './schema.ts'

export interface DatabaseOptions {
  /** The "localstore" folder in the user data, shared with the helper. */
  folder: string
  reporting: Reporting
  busyTimeoutMs?: number
}

type Value = string | number | null

const SQLITE_BUSY = 5
const SQLITE_LOCKED = 6
const busyRetries = 3

/** The connection to the SQLite file that the host shares with the native helper. Every call is synchronous. */
export function createDatabase({ folder, reporting, busyTimeoutMs = 5000 }: DatabaseOptions) {
  const chunkFolder = join(folder, 'audio-chunks')
  let open: InstanceType<typeof Sqlite.DatabaseSync> | null = null

  function connection() {
    if (!open) throw new Error('[localStore] not initialised')
    return open
  }

  function openLocalStore(): void {
    if (open) return
    // Loaded here, so that systems without local sessions never load the native addon
    const { DatabaseSync } = createRequire(import.meta.url)('@photostructure/sqlite') as typeof Sqlite
    mkdirSync(chunkFolder, { recursive: true })
    const path = join(folder, 'nalvoscribe.db')
    const database = new DatabaseSync(path)
    try {
      for (const pragma of [
        `busy_timeout = ${busyTimeoutMs}`,
        'journal_mode = WAL',
        'synchronous = NORMAL',
        'foreign_keys = ON',
      ])
        database.exec(`PRAGMA ${pragma}`)
      database.exec(schema)
    } catch (error) {
      database.close()
      throw error
    }
    open = database
    console.log('[localStore] opened', path)
  }

  function closeLocalStore(): void {
    try {
      open?.close()
    } catch (error) {
      console.error('[localStore] close failed', error)
    }
    open = null
  }

  /** Runs `work` under the write lock, and retries it while the helper keeps the database busy. */
  function runTransaction<T>(op: string, work: () => T): T {
    const database = connection()
    for (let retry = 1; ; retry++) {
      try {
        database.exec('BEGIN IMMEDIATE')
        const result = work()
        database.exec('COMMIT')
        return result
      } catch (error) {
        try {
          database.exec('ROLLBACK')
        } catch {
          // The transaction never began, or SQLite has rolled it back already.
        }
        if (!isBusy(error) || retry > busyRetries) {
          reporting.reportError(error, { domain: 'localstore', component: 'sqlite', extra: { op } })
          throw error
        }
        Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200 * retry)
      }
    }
  }

  return {
    chunkFolder,
    openLocalStore,
    closeLocalStore,
    runTransaction,
    all: <Row>(sql: string, ...values: Value[]) =>
      connection()
        .prepare(sql)
        .all(...values) as Row[],
    get: <Row>(sql: string, ...values: Value[]) =>
      (connection()
        .prepare(sql)
        .get(...values) ?? null) as Row | null,
    /** Returns the number of changed rows. */
    run: (sql: string, ...values: Value[]) =>
      connection()
        .prepare(sql)
        .run(...values).changes,
  }
}

/** `errcode` is the extended result code; its low byte is the primary one. */
function isBusy(error: unknown): boolean {
  const primary = ((error as { errcode?: number } | null)?.errcode ?? 0) & 255
  return primary === SQLITE_BUSY || primary === SQLITE_LOCKED
}
