import { recordOf, recordsOf } from '@common/outside-data.ts'
import { sleep } from '@common/sleep.ts'
import { watchChanges } from '../db/changes'
import { recordsDb, type RecordsDb } from '../db/records-db'
import { isRecordPending, type LocalRecord } from '../db/schema'
import { thumbnailUrlsForList } from '../db/thumbnail-urls'
import { errorLogFields, NalvoCareApiError } from '../errors'
import { DOCUMENTS, withQuery } from '../paths'
import type { MedicalRecord, PatientScope, RecordFileType } from '../types'
import { listings } from './locks'
import { newestOfEach, pagesOf, watermarkOf } from './paging'
import { hasFileType, mergeRecord, resolveRecordSource, toRecordListItem } from './record-rows'
import { toMedicalRecord } from './response-items'
import { oidsOf, type RecordsRepository } from './repository'
import { fetchThumbnailsInBackground } from './thumbnails'

interface ListDocumentsOptions extends PatientScope {
  /** Receives the cached list before any request is made. */
  onStale?: (records: MedicalRecord[]) => void
  sortBy?: 'updatedAt' | 'createdAt'
  limit?: number
  filter?: {
    caseId?: string
    documentType?: string
    fileType?: string
    /** All must be present. */
    tags?: string[]
    /** How many records of `fileType` are fetched; 3 when absent. */
    maxFileTypeFetch?: number
    /** Narrows the request, not the cached list. */
    updatedAfter?: number
  }
  preferenceType?: RecordFileType
  /** Fetches everything, not only what has changed. Then a failure is thrown even if there is a cached list. */
  forceRefresh?: boolean
  /**
   * Throws a failure even if there is a cached list, without fetching more than what has changed. A linked patient's may be
   * refused for good, and is not thrown.
   */
  failsIfStale?: boolean
}

interface DocumentsPage {
  items?: unknown
  next_token?: string | null
  source_refreshed_at?: number | null
}

const DEFAULT_FILE_TYPE_FETCH = 3
/** How long the service needs to gather a patient's sources. */
const SOURCE_REFRESH_MS = 10_000
/** After this time everything is listed again, since no list of changes tells what was deleted elsewhere. */
const COMPLETE_LIST_MS = 5 * 60_000
/** When each patient's complete list was last fetched, by `Date.now()`: it may have been before a sleep. */
const completeLists = new Map<string, number>()

/**
 * Brings the cache up to date and lists from it. Fails only when there is neither a response nor a cached
 * record.
 */
export async function listDocuments(
  repo: RecordsRepository,
  options: ListDocumentsOptions,
): Promise<MedicalRecord[]> {
  const { db } = repo
  if (!db) {
    const items = await repo.reporting(fetchDocumentsFromNetwork(repo, options))
    return items.map((item) => ({
      ...item,
      source: resolveRecordSource(item.source, item.document_type, item.metadata?.tags),
    }))
  }
  options.onStale?.(await buildDocumentList(db, options))
  const oids = oidsOf(options)
  const syncs = await Promise.allSettled(
    oids.map((oid) =>
      listings.run([`records:${options.bid}:${oid}`], () => syncOidDocuments(repo, db, oid, options)),
    ),
  )
  const [first] = syncs
  if (options.failsIfStale && first?.status === 'rejected') throw first.reason
  if (first?.status === 'rejected' && syncs.every(({ status }) => status === 'rejected')) {
    const cached = await db.getRecordsForOids(options.bid, oids)
    if (options.forceRefresh || cached.length === 0) throw first.reason
  }
  return buildDocumentList(db, options)
}

export const listLocalDocuments = async ({ db }: RecordsRepository, options: ListDocumentsOptions) =>
  db ? buildDocumentList(db, options) : []

export async function getAllTags({ db }: RecordsRepository, scope: PatientScope): Promise<string[]> {
  if (!db) return []
  const rows = await db.getRecordsForOids(scope.bid, oidsOf(scope))
  const tags = await db.getTagsForRecords(rows.map((row) => row.documentID))
  return [...new Set([...tags.values()].flat())].sort()
}

/**
 * Asks the service to gather the patient's records from their sources again, and lists them all.
 */
export async function refreshDocumentSource(
  repo: RecordsRepository,
  { bid, patientId, preferenceType }: Pick<ListDocumentsOptions, 'bid' | 'patientId' | 'preferenceType'>,
): Promise<MedicalRecord[]> {
  const changed = watchChanges()
  await repo.call('GET', `${DOCUMENTS}/refresh`, patientId)
  await sleep(SOURCE_REFRESH_MS)
  if (changed('workspace', bid)) return []
  return listDocuments(repo, { bid, patientId, preferenceType, forceRefresh: true })
}

async function buildDocumentList(db: RecordsDb, options: ListDocumentsOptions): Promise<MedicalRecord[]> {
  const { caseId, documentType, fileType, tags: wantedTags = [] } = options.filter ?? {}
  const rows = (await db.getRecordsForOids(options.bid, oidsOf(options))).filter(
    (row) =>
      (!caseId || row.caseIDs.includes(caseId)) && (!documentType || row.documentType === documentType),
  )
  if (options.sortBy === 'createdAt') rows.sort((a, b) => b.uploadDate - a.uploadDate)
  const tagsById = await db.getTagsForRecords(rows.map((row) => row.documentID))
  const thumbnailOf = thumbnailUrlsForList()
  return rows
    .map((row) =>
      toRecordListItem(
        row,
        { tags: tagsById.get(row.documentID)!, thumbnail: thumbnailOf(row) },
        options.preferenceType,
      ),
    )
    .filter((item) => wantedTags.every((tag) => item.metadata?.tags?.includes(tag)))
    .filter((item) => !fileType || hasFileType(item, fileType))
    .slice(0, options.limit)
}

/** Fetches what changed after the newest cached record, and merges it in once all pages have arrived. */
async function syncOidDocuments(
  repo: RecordsRepository,
  db: RecordsDb,
  oid: string,
  { bid, filter, forceRefresh, preferenceType }: ListDocumentsOptions,
): Promise<void> {
  const log = repo.logger.of('read', 'records', { patientOid: oid, bid })
  const changed = watchChanges()
  try {
    const cached = await db.getRecordsForOids(bid, [oid])
    const listedAt = completeLists.get(`${bid}:${oid}`) ?? -Infinity
    const isOverdue = !filter && cached.length > 0 && Math.abs(Date.now() - listedAt) > COMPLETE_LIST_MS
    const listsAll = forceRefresh || isOverdue
    const watermark = listsAll ? 0 : watermarkOf(cached)
    log.success('network', { watermark, cachedCount: cached.length })
    const updatedAfter = watermark || filter?.updatedAfter
    const items = await fetchDocumentsFromNetwork(repo, {
      patientId: oid,
      preferenceType,
      filter: { ...filter, updatedAfter },
      forceRefresh: listsAll,
    })
    const isFromPartialList = Boolean(filter?.fileType) || (updatedAfter ?? 0) > watermark
    if (listsAll && !isFromPartialList) await removeUnlisted(db, cached, items)
    if (!updatedAfter && !isFromPartialList) completeLists.set(`${bid}:${oid}`, Date.now())
    if (items.length === 0) return log.success('network')
    log.success('network', {
      count: items.length,
      watermark,
      documentIds: items.map((item) => item.document_id),
      documentTypes: [...new Set(items.map((item) => item.document_type ?? ''))],
    })

    const writes = await db.upsertRecords(items, (item, row) => {
      if (changed('workspace', bid)) return null
      return mergeRecord(item, row, {
        bid,
        oid,
        isFromPartialList,
        wasChangedMeanwhile: changed('record', item.document_id),
      })
    })
    const documentIds = writes.filter((write) => write.isContentStale).map(({ row }) => row.documentID)
    if (documentIds.length > 0) log.success('database', { documentIds }, 'invalidated stale cached content')
    const rows = writes.map(({ row }) => row)
    fetchThumbnailsInBackground(db, repo.logger, rows)
  } catch (error) {
    repo.report(error)
    log.failure('network', errorLogFields(error))
    throw error
  }
}

/** Drops the local copy of a note that was withdrawn from a patient's records, which no list of changes tells. */
export const forgetRecord = (id: string): Promise<void> => recordsDb.deleteRecord(id)

/** Only a complete list shows what was deleted elsewhere. */
async function removeUnlisted(db: RecordsDb, rows: LocalRecord[], items: MedicalRecord[]): Promise<void> {
  const listed = new Set(items.map((item) => item.document_id))
  const removed = rows.filter(
    (row) => !listed.has(row.documentID) && row.updatedAt !== undefined && !isRecordPending(row),
  )
  await Promise.all(removed.map((row) => db.deleteRecord(row.documentID)))
}

async function fetchDocumentsFromNetwork(
  repo: RecordsRepository,
  { patientId, preferenceType, limit, filter = {}, forceRefresh }: Omit<ListDocumentsOptions, 'bid'>,
): Promise<MedicalRecord[]> {
  const { fileType, maxFileTypeFetch = DEFAULT_FILE_TYPE_FETCH, updatedAfter } = filter
  const stopCount = fileType ? maxFileTypeFetch : (limit ?? Infinity)
  const query = { u_at__gt: updatedAfter, preference_type: preferenceType?.toLowerCase() }
  const fetchPage = (offset?: string) =>
    repo.call<DocumentsPage>('GET', withQuery(DOCUMENTS, { ...query, offset }), patientId)

  const items: MedicalRecord[] = []
  for await (const page of pagesOf(fetchPage)) {
    // An error may come with status 200, and would remove all cached records.
    if (forceRefresh && page.items === undefined)
      throw new NalvoCareApiError('The records service answered without a list')
    repo.sourceRefreshedAt = page.source_refreshed_at ?? repo.sourceRefreshedAt
    for (const { record } of recordsOf(page.items)) {
      const item = toMedicalRecord(recordOf(record)['item'])
      if (item.document_id && (!fileType || hasFileType(item, fileType))) items.push(item)
    }
    if (items.length >= stopCount) break
  }
  return newestOfEach(
    items.slice(0, stopCount),
    (item) => item.document_id,
    (item) => item.u_at,
  )
}
