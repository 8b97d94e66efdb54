/*
 * Client records and care contexts are turned into flat view objects here, with a default for each
 * optional field, so that components need not check for missing data. Type codes become labels
 * through a resolver that merges the built-in labels with those of the business. Picked files get
 * their first upload queue entry here too.
 */
import { toEpochMs, type CaseRecord, type MedicalRecord, type RecordSyncState } from '../../client'
import { DOCUMENT_TYPE_LABELS, PUBLISHED_TYPE_LABELS } from './tables'

export interface RecordDocumentType {
  id: string
  display_name: string
  archive?: boolean
}

/** Times are epoch milliseconds, 0 when unknown. */
export interface RecordView {
  id: string
  patientId: string
  title: string
  typeCode: string
  type: string
  thumbnailUrl: string | null
  createdAtEpoch: number
  updatedAtEpoch: number
  /** Changes with the record, such as when a laboratory corrects a report. */
  revision: number
  tags: readonly string[]
  cases: readonly string[]
  syncState: RecordSyncState | null
  fileType: string | null
  isSmart: boolean
  isAnalysing: boolean
  totalVitals: number
  outOfRangeVitals: number
  source: string | null
}

export interface CaseView {
  id: string
  name: string
  typeCode: string
  createdAtEpoch: number
  updatedAtEpoch: number
  /**
   * Null when unknown, unlike the two times above, which fall back to 0.
   */
  occurredAtEpoch: number | null
}

export interface UploadQueueItem {
  id: string
  fileName: string
  mimeType: string
  sizeBytes: number
  /** 0 to 100. */
  progress: number
  status: 'pending' | 'uploading' | 'completed' | 'upload_failure'
  documentId?: string
}

const UNTITLED = 'Untitled'

/** The business's own label of a type, else the built-in one. */
export function makeTypeLabelResolver(
  documentTypes: readonly RecordDocumentType[] = [],
  onUnknown?: (typeCode: string) => void,
): (typeCode: string) => string {
  // Later entries win, so a business that lists "lr" as "Labs" replaces "Lab Report". A Map also
  // keeps a code such as "constructor" from matching an inherited property.
  const labels = new Map([...DOCUMENT_TYPE_LABELS, ...PUBLISHED_TYPE_LABELS])
  // Entries with an empty id or name are skipped, so they can't blank out a built-in label.
  for (const { id, display_name } of documentTypes) if (id && display_name) labels.set(id, display_name)
  return (typeCode) => {
    // Reported on each lookup of an unknown code, not once per code.
    if (!labels.has(typeCode)) onUnknown?.(typeCode)
    return labels.get(typeCode) ?? UNTITLED
  }
}

export function toRecordView(record: MedicalRecord, labelOf = makeTypeLabelResolver()): RecordView {
  const { metadata } = record
  const typeCode = record.document_type ?? ''
  // A resolver passed by the caller may return an empty label, which `??` would let through.
  const title = labelOf(typeCode) || UNTITLED
  // `||` lets an empty or zero document date fall back to the upload date. With neither, the time
  // is 0, which date labels show as empty.
  const createdAtEpoch = toEpochMs(metadata?.document_date || record.upload_date) ?? 0
  return {
    id: record.document_id,
    patientId: String(record.patient_id ?? ''),
    title,
    typeCode,
    type: title,
    thumbnailUrl: metadata?.thumbnail ?? null,
    createdAtEpoch,
    updatedAtEpoch: toEpochMs(record.upload_date) ?? createdAtEpoch,
    revision: record.u_at ?? 0,
    tags: metadata?.tags ?? [],
    cases: record.cases ?? [],
    syncState: record.sync_state ?? null,
    fileType: record.file_type ?? null,
    isSmart: record.is_smart ?? false,
    isAnalysing: record.is_analyzing ?? false,
    totalVitals: record.total_vitals ?? 0,
    outOfRangeVitals: record.out_of_range_vitals ?? 0,
    source: record.source ?? null,
  }
}

/**
 * `item` may be absent altogether, in which case the name, type and times all take their defaults.
 */
export function toCaseView({ id, item, updated_at }: CaseRecord): CaseView {
  const createdAtEpoch = toEpochMs(item?.created_at) ?? 0
  return {
    id,
    name: item?.display_name || 'Untitled case',
    typeCode: item?.type ?? '',
    createdAtEpoch,
    updatedAtEpoch: toEpochMs(updated_at) ?? createdAtEpoch,
    occurredAtEpoch: toEpochMs(item?.occurred_at),
  }
}

export const makeUploadItem = (id: string, file: File): UploadQueueItem => ({
  id,
  fileName: file.name,
  mimeType: file.type,
  sizeBytes: file.size,
  progress: 0,
  status: 'pending',
})
