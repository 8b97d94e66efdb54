/*
 * Converts records between the service's items, the cached rows and the items that callers
 * receive. A fetched item is merged with its cached row into the row to be written, and stored
 * rows later become list items. A missing source is worked out only in that second step, from the
 * type and the tags, so the row keeps just what the service sent. Nothing is read or written here:
 * callers supply the tags and thumbnail and store the result.
 */
import { PRESCRIPTION_VAULT_TYPE } from '@/core/app-constants'
import type { RecordWrite } from '../db/record-table'
import type { LocalRecord } from '../db/schema'
import type { MedicalRecord } from '../types'

/** Notes that the scribe published before records had a source are recognised by their type and tag. */
export function resolveRecordSource(source?: string, documentType?: string, tags?: readonly string[]) {
  if (source) return source
  return documentType?.toUpperCase() === PRESCRIPTION_VAULT_TYPE && tags?.includes('scribe')
    ? 'scribe'
    : undefined
}

export function hasFileType({ file_types, file_type }: MedicalRecord, wanted: string): boolean {
  // `file_types` wins whenever it is present, so an empty array matches nothing, even if
  // `file_type` would. Items straight from the service carry only `file_type`.
  return (file_types ?? [file_type]).some((type) => type?.toLowerCase() === wanted.toLowerCase())
}

export function toRecordListItem(
  row: LocalRecord,
  { tags, thumbnail }: { tags: string[]; thumbnail: string | undefined },
  preferenceType?: string,
): MedicalRecord {
  // The preferred type is shown only if the row has it; otherwise the first known type is.
  const preferred = preferenceType?.toUpperCase()
  return {
    document_id: row.documentID,
    document_type: row.documentType,
    source: resolveRecordSource(row.source, row.documentType, tags),
    file_type: preferred && row.fileTypes.includes(preferred) ? preferred : row.fileTypes[0],
    file_types: row.fileTypes,
    upload_date: row.uploadDate,
    u_at: row.updatedAt,
    patient_id: row.oid,
    cases: row.caseIDs,
    is_smart: row.isSmart,
    is_analyzing: row.isAnalyzing,
    sync_state: row.syncState,
    total_vitals: row.totalVitals,
    out_of_range_vitals: row.outOfRangeVitals,
    metadata: { title: row.title, document_date: row.documentDate, thumbnail, tags },
  }
}

interface MergeContext {
  bid: string
  oid: string
  isFromPartialList: boolean
  /** An edit or deletion was confirmed after the list was requested. */
  wasChangedMeanwhile: boolean
}

/** The service's values replace the row's, except what was changed locally. */
export function mergeRecord(
  item: MedicalRecord,
  cached: LocalRecord | undefined,
  { bid, oid, isFromPartialList, wasChangedMeanwhile }: MergeContext,
): RecordWrite | null {
  // Without a row, the record may have been deleted after the list was requested; writing the item
  // would bring it back.
  if (wasChangedMeanwhile && !cached) return null
  const { metadata, file_type } = item
  // Set when local values must win: for an edit not yet sent, and for one confirmed during the
  // fetch, which the list may not show yet.
  const edited = cached?.isEdited || wasChangedMeanwhile ? cached : undefined
  // With a cached time of 100, an item at 101 makes the content stale; one at 100 or without a
  // time doesn't.
  const isContentStale =
    cached?.updatedAt !== undefined &&
    cached.syncState === 'upload_success' &&
    !cached.isEdited &&
    (item.u_at ?? 0) > cached.updatedAt
  // Stale content loses its stored thumbnail; otherwise these fields are carried over, as the item
  // doesn't have them.
  const image = isContentStale ? undefined : cached
  const linkStatus = metadata?.abha?.link_status
  // File types accumulate, since an item names only one: cached ['PDF'] and a fetched 'IMG' give
  // both. The edit, archive and sync states come from the cached row, so a listing can't cancel
  // work that is still to be sent.
  const row: LocalRecord = {
    documentID: item.document_id,
    bid,
    oid: String(item.patient_id || oid),
    title: metadata?.title || cached?.title,
    source: item.source || undefined,
    fileTypes: [...new Set([...(cached?.fileTypes ?? []), ...(file_type ? [file_type] : [])])],
    uploadDate: item.upload_date ?? cached?.uploadDate ?? 0,
    updatedAt: item.u_at ?? undefined,
    totalVitals: item.total_vitals,
    outOfRangeVitals: item.out_of_range_vitals,
    isSmart: metadata?.auto_tags?.includes('1') ?? false,
    isAnalyzing: metadata?.auto_tags?.includes('0') ?? false,
    thumbnail: metadata?.thumbnail,
    thumbnailBlob: image?.thumbnailBlob,
    thumbnailId: image?.thumbnailId,
    isLocalThumbnail: image?.isLocalThumbnail,
    documentType: edited ? edited.documentType : (item.document_type ?? ''),
    documentDate: edited ? edited.documentDate : metadata?.document_date,
    caseIDs: edited ? edited.caseIDs : (item.cases ?? []),
    isAbhaLinked: edited ? edited.isAbhaLinked : linkStatus === 'LINKED' || linkStatus === 'INITIATED',
    isEdited: cached?.isEdited ?? false,
    isArchived: cached?.isArchived ?? false,
    syncState: cached?.syncState ?? 'upload_success',
    uploadFields: cached?.uploadFields,
    isFromPartialList,
  }
  return { row, tags: edited ? [] : metadata?.tags, isContentStale }
}
