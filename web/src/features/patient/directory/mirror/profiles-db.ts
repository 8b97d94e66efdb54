/*
 * Keeps a reduced copy of patients in IndexedDB, with one object store per workspace, keyed by
 * `oid`. `init` opens the connection that the other methods share. `batchStore` and `hasData` call
 * it themselves, while the remaining reads and writes reject until it has run. After `close`,
 * which can also be triggered from outside through `blocking`, `init` has to run again.
 */
import { openDB, type IDBPDatabase } from 'idb'
import type { PatientRecord } from '@/core/store'

export const MINIFIED_FIELDS = [
  'oid',
  'u_ate',
  'fln',
  'mobile',
  'username',
  'gen',
  'dob',
  'is_age',
  'abha',
] as const

export type MinifiedPatient = Pick<PatientRecord, (typeof MINIFIED_FIELDS)[number]>

const DATABASE = 'MorvaneProfilesDB'
const VERSION = 2

/**
 * A local copy of one workspace's patients. Its object store can only be created together with the database, which
 * the sign-out deletes.
 */
export class PatientProfilesDb {
  private readonly store: string
  private db: IDBPDatabase | null = null

  constructor(workspaceId: string) {
    this.store = `patients_${workspaceId}`
  }

  async init(): Promise<void> {
    if (this.db) return
    const opened = await openDB(DATABASE, VERSION, {
      // Runs only if the database is new or has a lower version than `VERSION`. Opening an
      // up-to-date database for another workspace therefore adds no store, which is why `hasStore`
      // is checked elsewhere.
      upgrade: (db) => {
        if (db.objectStoreNames.contains(this.store)) return
        const store = db.createObjectStore(this.store, { keyPath: 'oid' })
        for (const field of ['fln', 'mobile', 'username', 'u_ate']) store.createIndex(field, field)
      },
      // An open connection would keep the sign-out from deleting the database.
      blocking: () => this.close(),
    })
    // Two overlapping calls can both get past the first check. The later one closes its extra
    // connection, which would otherwise stay open with nobody to close it.
    if (this.db) opened.close()
    else this.db = opened
  }

  close(): void {
    this.db?.close()
    this.db = null
  }

  async batchStore(entries: readonly MinifiedPatient[]): Promise<void> {
    await this.init()
    if (!this.hasStore()) {
      this.close()
      await this.init()
      if (!this.hasStore())
        throw new Error(`Object store '${this.store}' still not found after reinitialization`)
    }
    const transaction = this.open().transaction(this.store, 'readwrite')
    // Awaiting `done` together with the puts makes sure the transaction has committed, and leaves
    // no rejection unhandled if one put fails.
    await Promise.all([...entries.map((entry) => transaction.store.put(entry)), transaction.done])
  }

  async hasData(): Promise<boolean> {
    await this.init()
    return this.hasStore() && (await this.open().count(this.store)) > 0
  }

  async getByOid(oid: string): Promise<MinifiedPatient | null> {
    return ((await this.open().get(this.store, oid)) as MinifiedPatient | undefined) ?? null
  }

  async getAllPatients(): Promise<MinifiedPatient[]> {
    return (await this.open().getAll(this.store)) as MinifiedPatient[]
  }

  /**
   * Walks the index backwards and takes its first key, the highest `u_ate`. Gives 0 if the store
   * is empty or no entry has that field, since such entries aren't in the index.
   */
  async getLatestUpdateTime(): Promise<number> {
    const newest = await this.open().transaction(this.store).store.index('u_ate').openCursor(null, 'prev')
    return Number(newest?.key ?? 0)
  }

  /** Digits match the mobile number, anything else the name; both match the username. */
  async searchByPrefix(prefix: string, limit = 50): Promise<MinifiedPatient[]> {
    const wanted = prefix.toLowerCase()
    const field = /^\d+$/.test(prefix) ? 'mobile' : 'fln'
    const matches: MinifiedPatient[] = []
    // Scans the store in `oid` order and stops at the limit, so the result is the first matches by
    // key, not the best ones. "98" is compared with mobile numbers, "an" with names.
    for await (const cursor of this.open().transaction(this.store).store) {
      if (matches.length >= limit) break
      const entry = cursor.value as MinifiedPatient
      if ([entry[field], entry.username].some((text) => text?.toLowerCase().startsWith(wanted)))
        matches.push(entry)
    }
    return matches
  }

  async updatePatient(entry: MinifiedPatient): Promise<void> {
    await this.open().put(this.store, entry)
  }

  async partialUpdatePatient(oid: string, changes: Partial<MinifiedPatient>): Promise<void> {
    const { store, done } = this.open().transaction(this.store, 'readwrite')
    const entry = (await store.get(oid)) as MinifiedPatient | undefined
    if (!entry) throw new Error(`Patient with OID ${oid} not found`)
    // Read and write share one transaction, so no other write can slip in between. `oid` comes
    // last so that `changes` can't move the entry to another key.
    await Promise.all([store.put({ ...entry, ...changes, oid }), done])
  }

  async clearData(): Promise<void> {
    await this.open().clear(this.store)
  }

  private hasStore(): boolean {
    return this.open().objectStoreNames.contains(this.store)
  }

  private open(): IDBPDatabase {
    if (!this.db) throw new Error('Database not initialized')
    return this.db
  }
}
