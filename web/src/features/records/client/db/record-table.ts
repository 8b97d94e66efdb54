/*
 * Reads and writes the rows of records, together with the tags, files and smart reports that sit
 * in stores of their own under the same id. Writes of a row go through applyWrite, inside a
 * transaction that also read the current row, so a decision based on that row cannot be overtaken
 * by another write. Listeners are notified only after the transaction has committed. Changes that
 * a late response must not undo are also noted in the change clock. The helpers at the end run in
 * the caller's transaction, which has to cover the stores they touch.
 */
import type { RecordSyncState } from '../types'
import { noteChange, storeChanged, type ChangeKind } from './changes'
import {
  inBatches,
  inTransaction,
  isRecordPending,
  openRecordsDb,
  RECORD_STORES,
  type LocalRecord,
  type StoredFile,
  type WriteTransaction,
} from './schema'
import { releaseThumbnailUrl } from './thumbnail-urls'

export interface TaggedRecord {
  row: LocalRecord
  tags: string[]
}

/**
 * The row replaces the stored one whole, so it must carry over the fields that are to stay.
 */
export interface RecordWrite {
  row: LocalRecord
  /** An empty list keeps the stored tags. */
  tags?: readonly string[]
  /**
   * Replaces the whole stored list; an empty or absent one leaves it alone.
   */
  files?: StoredFile[]
  /** Drops the cached files and smart report. */
  isContentStale?: boolean
}

/** Above this, one request for all tags is faster than one for each record. */
const SINGLE_TAG_READS = 100

/**
 * Two rows without a time compare as 0 and keep their order; with Infinity the difference would be
 * NaN.
 */
const newestFirst = (a: LocalRecord, b: LocalRecord) =>
  (b.updatedAt ?? Number.MAX_SAFE_INTEGER) - (a.updatedAt ?? Number.MAX_SAFE_INTEGER)

/** The records with their tags. Every operation is one transaction. */
export const recordTable = {
  /** Rows that the service hasn't listed yet come first, then the newest. Excludes archived rows. */
  async getRecordsForOids(bid: string, oids: readonly string[]): Promise<LocalRecord[]> {
    const index = (await openRecordsDb()).transaction('records').store.index('by-bid-oid')
    // A repeated oid would return its rows twice, hence the set.
    const rows = await Promise.all([...new Set(oids)].map((oid) => index.getAll([bid, oid])))
    return rows
      .flat()
      .filter((row) => !row.isArchived)
      .sort(newestFirst)
  },

  getRecord: async (id: string) => (await openRecordsDb()).get('records', id),
  getAllRecords: async () => (await openRecordsDb()).getAll('records'),
  /** Uploaded records whose edit the service has not confirmed. */
  getEditedRecords: async (): Promise<LocalRecord[]> =>
    (await recordTable.getRecordsBySyncState('upload_success')).filter((row) => row.isEdited),
  // Reads the whole store, since IndexedDB cannot index a boolean.
  getArchivedRecords: async (): Promise<LocalRecord[]> =>
    (await recordTable.getAllRecords()).filter((row) => row.isArchived),
  // A row that is both edited and archived counts once.
  getPendingRecordsCount: async (): Promise<number> =>
    (await recordTable.getAllRecords()).filter(isRecordPending).length,
  getRecordsBySyncState: async (state: RecordSyncState) =>
    (await openRecordsDb()).getAllFromIndex('records', 'by-syncState', state),

  getTags: async (id: string) => (await (await openRecordsDb()).get('tags', id))?.tags ?? [],

  async getTagsForRecords(ids: readonly string[]): Promise<Map<string, string[]>> {
    const { store } = (await openRecordsDb()).transaction('tags')
    // 100 ids make 100 reads, 101 make a single one that also returns the tags of other records.
    // The map below picks out the requested ids and gives an empty list to those without tags.
    const rows = await (ids.length > SINGLE_TAG_READS
      ? store.getAll()
      : Promise.all(ids.map((id) => store.get(id))))
    const stored = new Map(rows.map((row) => [row?.documentID, row?.tags]))
    return new Map(ids.map((id) => [id, stored.get(id) ?? []]))
  },

  async getTaggedRecord(id: string): Promise<TaggedRecord | undefined> {
    const transaction = (await openRecordsDb()).transaction(['records', 'tags'])
    const [row, stored] = await Promise.all([
      transaction.objectStore('records').get(id),
      transaction.objectStore('tags').get(id),
    ])
    // Tags without a row count as no record.
    return row && { row, tags: stored?.tags ?? [] }
  },

  /** Writes the result of `merge` for each item and its current row; null leaves the row alone. */
  async upsertRecords<Item extends { document_id: string }>(
    items: readonly Item[],
    merge: (item: Item, current: LocalRecord | undefined) => RecordWrite | null,
  ): Promise<RecordWrite[]> {
    const writes: RecordWrite[] = []
    await inTransaction(RECORD_STORES, (transaction) =>
      inBatches(items, async (item) => {
        // Pass each id once: the reads of a batch are issued before its writes, so two items with
        // the same id would both see the old row, and the later write would win.
        const write = merge(item, await transaction.objectStore('records').get(item.document_id))
        if (!write) return
        writes.push(write)
        await applyWrite(transaction, write)
      }),
    )
    // One notification for the whole call, and none when every item was left alone.
    if (writes.length > 0) storeChanged.records.emit()
    return writes
  },

  /** Applies the result of `change` to an existing row; null writes nothing. */
  async updateRecord(
    id: string,
    change: (current: TaggedRecord) => { fields: Partial<LocalRecord>; tags?: readonly string[] } | null,
    kind?: ChangeKind,
  ): Promise<LocalRecord | undefined> {
    // Only these two stores are in scope, so the write below must not include files or stale
    // content.
    const written = await inTransaction(['records', 'tags'], async (transaction) => {
      const [row, stored] = await Promise.all([
        transaction.objectStore('records').get(id),
        transaction.objectStore('tags').get(id),
      ])
      const wanted = row && change({ row, tags: stored?.tags ?? [] })
      // Either the row doesn't exist or the change was declined; both return undefined and notify
      // nobody.
      if (!wanted) return undefined
      const next = { ...row, ...wanted.fields }
      await applyWrite(transaction, { row: next, tags: wanted.tags })
      return next
    })
    if (written) storeChanged.records.emit(kind)
    return written
  },

  patchRecord: (id: string, fields: Partial<LocalRecord>): Promise<LocalRecord | undefined> =>
    recordTable.updateRecord(id, () => ({ fields })),

  /** Hides a record until the service confirms its deletion. */
  markArchived: (id: string): Promise<LocalRecord | undefined> =>
    recordTable.patchRecord(id, { isArchived: true }),

  /** Stores the service's thumbnail, unless the record's thumbnail has changed since it was requested. */
  upsertThumbnailBlob: (id: string, url: string, blob: Blob): Promise<LocalRecord | undefined> =>
    recordTable.updateRecord(
      id,
      ({ row }) => (row.thumbnail === url ? { fields: thumbnailFields(blob, false) } : null),
      'thumbnail',
    ),

  /** A locally generated thumbnail never replaces the service's. */
  upsertLocalThumbnail: (id: string, blob: Blob): Promise<LocalRecord | undefined> =>
    recordTable.updateRecord(id, ({ row }) =>
      !row.thumbnailBlob || row.isLocalThumbnail ? { fields: thumbnailFields(blob, true) } : null,
    ),

  async deleteRecord(id: string): Promise<void> {
    // Noted before the deletion starts, so that the response to an earlier request can be
    // recognised as outdated once the row is gone.
    noteChange('record', id)
    await inTransaction(RECORD_STORES, (transaction) => removeRecord(transaction, id))
    storeChanged.records.emit()
  },
}

const thumbnailFields = (thumbnailBlob: Blob, isLocalThumbnail: boolean) => ({
  thumbnailBlob,
  isLocalThumbnail,
  thumbnailId: crypto.randomUUID(),
})

export async function upsertTags(
  transaction: WriteTransaction,
  documentID: string,
  tags?: readonly string[],
) {
  // Replaces the stored list and drops duplicates: a, b, a is stored as a, b.
  if (tags?.length) await transaction.objectStore('tags').put({ documentID, tags: [...new Set(tags)] })
}

/**
 * Leaves the row and its tags. It doesn't note the change, so a caller that must hold off late
 * responses does that itself.
 */
export function removeContent(transaction: WriteTransaction, id: string): Promise<unknown> {
  return Promise.all([
    transaction.objectStore('record_meta').delete(id),
    transaction.objectStore('smart_reports').delete(id),
  ])
}

export function removeRecord(transaction: WriteTransaction, id: string): Promise<unknown> {
  // Makes a describe response that is still on its way get discarded, which would otherwise store
  // tags and a report for a record that is gone.
  noteChange('content', id)
  releaseThumbnailUrl(id)
  return Promise.all([
    transaction.objectStore('records').delete(id),
    transaction.objectStore('tags').delete(id),
    removeContent(transaction, id),
  ])
}

function applyWrite(transaction: WriteTransaction, { row, tags, files, isContentStale }: RecordWrite) {
  const { documentID } = row
  if (isContentStale) noteChange('content', documentID)
  // Requests of a transaction run in the order they are issued. The removal therefore has to come
  // before the new files are put, or a write with both stale content and files would delete what
  // it just stored.
  return Promise.all([
    transaction.objectStore('records').put(row),
    upsertTags(transaction, documentID, tags),
    isContentStale ? removeContent(transaction, documentID) : null,
    files?.length ? transaction.objectStore('record_meta').put({ documentID, files }) : null,
  ])
}
