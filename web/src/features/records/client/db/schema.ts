import {
  deleteDB,
  openDB,
  type DBSchema,
  type IDBPDatabase,
  type IDBPTransaction,
  type StoreNames,
} from 'idb'
import type { RecordSyncState, SmartReport } from '../types'

const DATABASE_NAME = 'nalvo-medical-records'
const VERSION = 13

interface SyncedRow {
  bid: string
  oid: string
  /** The service's time of the last change; absent until the service has listed the row. */
  updatedAt?: number
  /** Deleted locally, and not yet confirmed by the service. */
  isArchived: boolean
  /** Edited locally, and not yet confirmed by the service. */
  isEdited: boolean
  /** Older rows of the patient may be missing from the cache, so this one must not raise the watermark. */
  isFromPartialList?: boolean
}

export interface LocalRecord extends SyncedRow {
  documentID: string
  documentType: string
  title?: string
  source?: string
  documentDate?: number
  uploadDate: number
  fileTypes: string[]
  thumbnail?: string
  thumbnailBlob?: Blob
  /** Every read returns a new Blob object; this tells whether it is still the same image. */
  thumbnailId?: string
  isLocalThumbnail?: boolean
  isSmart: boolean
  isAnalyzing: boolean
  isAbhaLinked: boolean
  syncState: RecordSyncState
  caseIDs: string[]
  totalVitals?: number
  outOfRangeVitals?: number
  /** Extra fields that the caller put on an upload, kept for a later attempt. */
  uploadFields?: Record<string, unknown>
}

export interface LocalCase extends SyncedRow {
  caseID: string
  caseName: string
  caseType?: string
  status: string
  isRemoteCreated: boolean
  createdAt: number
  occurredAt?: number
}

export interface StoredFile {
  /** The asset URL, or the file name of an upload. */
  documentURI: string
  fileType: string
  contentType: string
  fileData?: Blob
}

export interface RecordMeta {
  documentID: string
  files: StoredFile[]
  lastVisit?: number
}

interface RecordsDbSchema extends DBSchema {
  records: {
    key: string
    value: LocalRecord
    indexes: {
      'by-bid-oid': [string, string]
      'by-updatedAt': number
      'by-syncState': RecordSyncState
      'by-documentType': string
    }
  }
  record_meta: { key: string; value: RecordMeta }
  smart_reports: { key: string; value: SmartReport & { documentID: string } }
  tags: { key: string; value: { documentID: string; tags: string[] } }
  cases: {
    key: string
    value: LocalCase
    indexes: { 'by-bid-oid': [string, string]; 'by-updatedAt': number }
  }
}

type Store = StoreNames<RecordsDbSchema>
export type WriteTransaction = IDBPTransaction<RecordsDbSchema, Store[], 'readwrite'>

/** Keyed by the record's id, like the records themselves. */
export const DETAIL_STORES = ['record_meta', 'smart_reports', 'tags'] as const
export const RECORD_STORES = ['records', ...DETAIL_STORES] as const

export const isRecordPending = (row: LocalRecord) =>
  row.syncState !== 'upload_success' || row.isEdited || row.isArchived
export const isCasePending = (row: LocalCase) => !row.isRemoteCreated || row.isEdited || row.isArchived

export const nowInSeconds = () => Math.floor(Date.now() / 1000)

let connection: Promise<IDBPDatabase<RecordsDbSchema>> | undefined

/** Opening the database to see whether it exists would create it. */
export const hasRecordsDb = async (): Promise<boolean> =>
  (await indexedDB.databases()).some(({ name }) => name === DATABASE_NAME)

/** The page's shared connection. A failure to open it is cached too. */
export function openRecordsDb(): Promise<IDBPDatabase<RecordsDbSchema>> {
  connection ??= (async () => openDB<RecordsDbSchema>(DATABASE_NAME, VERSION, { upgrade: recreateStores }))()
  return connection
}

/**
 * Also removes the rows that were deleted earlier. Chromium keeps those on disk until it compacts the database's files,
 * which deleting a whole database does. But that leaves out rows which are still in memory, so the deletion of an
 * empty database writes them out first.
 */
export async function deleteRecordsDb(): Promise<void> {
  const opened = connection
  connection = undefined
  ;(await opened)?.close()
  const empty = `${DATABASE_NAME}-empty`
  ;(await openDB(empty)).close()
  await deleteDB(empty)
  await deleteDB(DATABASE_NAME)
}

function recreateStores(database: IDBPDatabase<RecordsDbSchema>): void {
  for (const name of Array.from(database.objectStoreNames)) database.deleteObjectStore(name)
  const records = database.createObjectStore('records', { keyPath: 'documentID' })
  records.createIndex('by-bid-oid', ['bid', 'oid'])
  records.createIndex('by-updatedAt', 'updatedAt')
  records.createIndex('by-syncState', 'syncState')
  records.createIndex('by-documentType', 'documentType')
  for (const name of DETAIL_STORES) database.createObjectStore(name, { keyPath: 'documentID' })
  const cases = database.createObjectStore('cases', { keyPath: 'caseID' })
  cases.createIndex('by-bid-oid', ['bid', 'oid'])
  cases.createIndex('by-updatedAt', 'updatedAt')
}

/** Runs `work` in one transaction, all or nothing. It may await database requests only: anything else commits. */
export async function inTransaction<T>(
  stores: readonly Store[],
  work: (transaction: WriteTransaction) => Promise<T>,
): Promise<T> {
  const transaction = (await openRecordsDb()).transaction([...stores], 'readwrite')
  try {
    const [result] = await Promise.all([work(transaction), transaction.done])
    return result
  } catch (error) {
    try {
      transaction.abort()
    } catch {
      // The transaction has already aborted.
    }
    throw error
  }
}

/** Issues requests a hundred at a time: thousands in one task would freeze the page. */
export async function inBatches<T>(
  items: readonly T[],
  request: (item: T) => Promise<unknown>,
): Promise<void> {
  for (let start = 0; start < items.length; start += 100)
    await Promise.all(items.slice(start, start + 100).map(request))
}
