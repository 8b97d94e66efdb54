import { noteChange, storeChanged } from './changes'
import { removeRecord } from './record-table'
import {
  deleteRecordsDb,
  DETAIL_STORES,
  hasRecordsDb,
  inBatches,
  inTransaction,
  isCasePending,
  isRecordPending,
  openRecordsDb,
  RECORD_STORES,
} from './schema'
import { releaseThumbnailUrl } from './thumbnail-urls'

const ALL_STORES = [...RECORD_STORES, 'cases'] as const

function emitBoth(): void {
  storeChanged.records.emit()
  storeChanged.cases.emit()
}

/** Removes a business's records and care contexts, sent or not. For sign-out. */
export async function deleteAllForBid(bid: string): Promise<void> {
  noteChange('workspace', bid)
  if (!(await hasRecordsDb())) return
  // Every key of the index begins with the business; an empty list sorts after any string.
  const ofBusiness = IDBKeyRange.bound([bid], [bid, []])
  const { removed, isEmpty } = await inTransaction(ALL_STORES, async (transaction) => {
    const [records, cases] = [transaction.objectStore('records'), transaction.objectStore('cases')]
    const caseIds = await cases.index('by-bid-oid').getAllKeys(ofBusiness)
    await Promise.all(caseIds.map((id) => cases.delete(id)))
    const own = new Set(await records.index('by-bid-oid').getAllKeys(ofBusiness))
    const others = new Set((await records.getAllKeys()).filter((id) => !own.has(id)))
    // Details without a record are deleted too: there is no way to tell whose they are.
    for (const name of ['records', ...DETAIL_STORES] as const) {
      const store = transaction.objectStore(name)
      if (others.size === 0) await store.clear()
      else
        await Promise.all(
          (await store.getAllKeys()).flatMap((id) => (others.has(id) ? [] : store.delete(id))),
        )
    }
    return { removed: own, isEmpty: others.size === 0 && (await cases.count()) === 0 }
  })
  if (isEmpty) await deleteRecordsDb()
  removed.forEach(releaseThumbnailUrl)
  emitBoth()
}

/** Removes the synced data of every other business. Pending changes are kept. */
async function deleteAllForOtherBids(bid: string): Promise<void> {
  const count = await inTransaction(ALL_STORES, async (transaction) => {
    const [records, cases] = [transaction.objectStore('records'), transaction.objectStore('cases')]
    const recordRows = (await records.getAll()).filter((row) => row.bid !== bid)
    const caseRows = (await cases.getAll()).filter((row) => row.bid !== bid)
    await inBatches(recordRows, (row) =>
      isRecordPending(row)
        ? records.put({ ...row, isFromPartialList: true })
        : removeRecord(transaction, row.documentID),
    )
    await inBatches(caseRows, (row) =>
      isCasePending(row) ? cases.put({ ...row, isFromPartialList: true }) : cases.delete(row.caseID),
    )
    return recordRows.length + caseRows.length
  })
  if (count > 0) emitBoth()
}

/** Drops the cached files of a business, least recently opened first, until the usage is below the target. */
async function evictRecordMetaByLastVisit(bid: string, targetBytes: number): Promise<void> {
  const metas = await (await openRecordsDb()).getAll('record_meta')
  for (const { documentID } of metas.sort((a, b) => (a.lastVisit ?? 0) - (b.lastVisit ?? 0))) {
    if (await isUsageBelow(targetBytes)) return
    await inTransaction(['records', 'record_meta'], async (transaction) => {
      const row = await transaction.objectStore('records').get(documentID)
      if (row?.bid === bid && !isRecordPending(row))
        await transaction.objectStore('record_meta').delete(documentID)
    })
  }
}

/** Null where the page has no storage estimate. */
async function getStorageUsageBytes(): Promise<number | null> {
  const estimate: (StorageEstimate & { usageDetails?: { indexedDB?: number } }) | undefined =
    await globalThis.navigator?.storage?.estimate()
  return estimate?.usageDetails?.indexedDB ?? estimate?.usage ?? null
}

const isUsageBelow = async (bytes: number) => ((await getStorageUsageBytes()) ?? Infinity) < bytes

const LIMIT_BYTES = 838_860_800
const KEEP_RATIO = 0.6

/** Above 800 MiB, frees space: first other businesses, then this one's cached files. */
export async function evictIfNeeded(bid: string): Promise<void> {
  const usage = await getStorageUsageBytes()
  if (usage === null || usage < LIMIT_BYTES) return
  await deleteAllForOtherBids(bid)
  await evictRecordMetaByLastVisit(bid, Math.floor(LIMIT_BYTES * KEEP_RATIO))
}
