/*
 * Merges a patient's records and care contexts into one filtered, sorted list. listCollectionItems
 * fetches both sources, from the cache or through a sync, and buildCollectionItems does the rest
 * without any I/O. Each source is first mapped to an item whose date depends on sortBy; the date
 * filters and the sort then work on that date alone. With a cache, the same steps run twice: once
 * on cached data for onStale, and once on the synced data.
 */
import { parseServiceTime } from '@common/service-time.ts'
import type { CaseRecord, MedicalRecord, PatientScope, RecordFileType } from '../types'
import { listCases, listLocalCases } from './case-lists'
import { listDocuments, listLocalDocuments } from './record-lists'
import { hasFileType } from './record-rows'
import type { RecordsRepository } from './repository'

interface ItemFields {
  id: string
  /** Epoch milliseconds. */
  date: number | null
  title?: string
}

export type CollectionItem =
  | (ItemFields & { type: 'record'; data: MedicalRecord })
  /** `matchedRecordIds` is present while a record filter is active. */
  | (ItemFields & { type: 'case'; data: CaseRecord; matchedRecordIds?: string[] })

export interface CollectionFilter {
  itemTypes?: CollectionItem['type'][]
  /** Only this care context's records, and no care contexts. */
  caseId?: string
  documentType?: string[]
  /** All must be present. */
  tags?: string[]
  fileType?: string
  caseType?: string
  updatedAfter?: number
  /** Epoch seconds, both inclusive. */
  dateFrom?: number
  dateTo?: number
  /** Matched against the title. */
  search?: string
}

export interface CollectionOptions<Result> extends PatientScope {
  localOnly?: boolean
  forceRefresh?: boolean
  preferenceType?: RecordFileType
  /** Receives the cached result before the service has responded. */
  onStale?: (result: Result) => void
  sortBy?: 'documentDate' | 'createdAt' | 'updatedAt'
  order?: 'desc' | 'asc'
  limit?: number
  filter?: CollectionFilter
}

type Arrangement = Pick<CollectionOptions<never>, 'sortBy' | 'order' | 'limit' | 'filter'>

/** Times come in seconds or in milliseconds; zero means none. */
export function toEpochMs(value: number | null | undefined): number | null {
  const date = parseServiceTime(value)
  if (!date) return null
  // Midnight UTC stands for a day, which is the day before when it is shown west of Greenwich
  const isDay = date.getTime() % 86_400_000 === 0
  // For example, 1,704,067,200 seconds is 1 January 2024, 00:00 UTC. In New York it becomes local
  // midnight of that day, 1,704,085,200,000 ms, where the plain instant would show as 31 December.
  return isDay
    ? new Date(date.getUTCFullYear(), date.getUTCMonth(), date.getUTCDate()).getTime()
    : date.getTime()
}

/** A patient's records and care contexts as one timeline. */
export async function listCollectionItems(
  repo: RecordsRepository,
  options: CollectionOptions<CollectionItem[]>,
): Promise<CollectionItem[]> {
  const collect = async (localOnly: boolean) =>
    buildCollectionItems(...(await fetchCollectionSources(repo, { ...options, localOnly })), options)
  // A local-only listing returns its result directly and does not call onStale.
  if (options.localOnly) return collect(true)
  if (repo.db) options.onStale?.(await collect(true))
  return collect(false)
}

function fetchCollectionSources(
  repo: RecordsRepository,
  {
    bid,
    patientId,
    linkedPatientIds,
    preferenceType,
    forceRefresh,
    localOnly,
  }: CollectionOptions<CollectionItem[]>,
): Promise<[MedicalRecord[], CaseRecord[]]> {
  // Leaves out onStale, because the caller's callback expects merged items and not one of the two
  // source lists.
  const scope = { bid, patientId, linkedPatientIds }
  return Promise.all([
    (localOnly ? listLocalDocuments : listDocuments)(repo, { ...scope, preferenceType, forceRefresh }),
    (localOnly ? listLocalCases : listCases)(repo, scope),
  ])
}

export function buildCollectionItems(
  records: MedicalRecord[],
  cases: CaseRecord[],
  { sortBy = 'documentDate', order = 'desc', limit, filter = {} }: Arrangement,
): CollectionItem[] {
  const { itemTypes = ['record', 'case'], caseId, caseType, documentType = [], tags = [], fileType } = filter
  const hasRecordFilter = documentType.length > 0 || tags.length > 0 || Boolean(fileType)
  const matching = records.filter(
    (record) =>
      (!caseId || record.cases?.includes(caseId)) &&
      (documentType.length === 0 || documentType.includes(record.document_type ?? '')) &&
      tags.every((tag) => record.metadata?.tags?.includes(tag)) &&
      (!fileType || hasFileType(record, fileType)),
  )

  const items = itemTypes.includes('record') ? matching.map((record) => recordItem(record, sortBy)) : []
  for (const one of itemTypes.includes('case') && !caseId ? cases : []) {
    if (one.status === 'D') continue
    // Narrows the care contexts only; records are kept whatever case type is asked for.
    if (caseType && one.item?.type?.toLowerCase() !== caseType.toLowerCase()) continue
    const matchedRecordIds = hasRecordFilter
      ? matching.filter((record) => record.cases?.includes(one.id)).map((record) => record.document_id)
      : undefined
    // Without a record filter the length is undefined, so even an empty care context stays. With
    // one, a care context that has no matching record is dropped.
    if (matchedRecordIds?.length !== 0) items.push(caseItem(one, sortBy, matchedRecordIds))
  }

  const direction = order === 'asc' ? 1 : -1
  // The limit applies after filtering and sorting, so it counts only items that passed; undefined
  // keeps them all.
  return items
    .filter((item) => passes(item, filter))
    .sort((a, b) => {
      // Equal dates, including two missing ones, fall back to the id, which keeps the order the
      // same between calls.
      if (a.date === b.date) return a.id.localeCompare(b.id)
      // Undated items go last in both directions, since the direction is not applied here.
      if (a.date === null || b.date === null) return a.date === null ? 1 : -1
      return (a.date - b.date) * direction
    })
    .slice(0, limit)
}

type SortBy = NonNullable<Arrangement['sortBy']>

function recordItem(data: MedicalRecord, sortBy: SortBy): CollectionItem {
  // Records have no separate creation time here, so createdAt falls through to the upload date, as
  // does a missing or zero value of the other two.
  const own = { documentDate: data.metadata?.document_date, updatedAt: data.u_at, createdAt: undefined }[
    sortBy
  ]
  const date = toEpochMs(own || data.upload_date)
  return { type: 'record', id: data.document_id, date, title: data.metadata?.title, data }
}

function caseItem(data: CaseRecord, sortBy: SortBy, matchedRecordIds: string[] | undefined): CollectionItem {
  const { item, updated_at } = data
  const own = { documentDate: item?.occurred_at, updatedAt: updated_at, createdAt: undefined }[sortBy]
  // The fallback uses || so that a zero also moves on to the next date; listCases stores 0 when
  // the service sends no creation time.
  const date = toEpochMs(own || item?.created_at || updated_at)
  return {
    type: 'case',
    id: data.id,
    date,
    title: item?.display_name,
    data,
    ...(matchedRecordIds && { matchedRecordIds }),
  }
}

function passes(item: CollectionItem, { updatedAfter, dateFrom, dateTo, search }: CollectionFilter): boolean {
  const updatedAt = item.type === 'record' ? item.data.u_at : item.data.updated_at
  // Compares the service's raw value without toEpochMs, so updatedAfter must use the same unit. An
  // item without an update time fails.
  if (updatedAfter !== undefined && !(updatedAt && updatedAt > updatedAfter)) return false
  // The bounds are in seconds and item.date in milliseconds. The date is the one picked by sortBy,
  // so the range covers update times when sorting by updatedAt. An undated item fails either
  // bound.
  if (dateFrom !== undefined && (item.date === null || item.date < dateFrom * 1000)) return false
  if (dateTo !== undefined && (item.date === null || item.date > dateTo * 1000)) return false
  return !search || Boolean(item.title?.toLowerCase().includes(search.toLowerCase()))
}
