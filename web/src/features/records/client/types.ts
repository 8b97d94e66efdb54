/** The request and response types of the records service and the vault. Times are epoch seconds. */

export type RecordFileType = 'PDF' | 'IMG' | 'HTML'
export type RecordSyncState = 'uploading' | 'upload_success' | 'upload_failure'

export interface MedicalRecord {
  document_id: string
  document_type?: string
  source?: string
  file_type?: string
  upload_date?: number
  u_at?: number
  /** The service may send it as a number. */
  patient_id?: string | number
  cases?: string[]
  total_vitals?: number
  out_of_range_vitals?: number
  metadata?: {
    title?: string
    document_date?: number
    thumbnail?: string
    tags?: string[]
    /** "1": the smart report is ready. "0": the analysis is in progress. */
    auto_tags?: string[]
    abha?: { link_status?: 'LINKED' | 'INITIATED' | 'ERRORED' }
  }
  // Only on items that come from the cache
  file_types?: string[]
  is_smart?: boolean
  is_analyzing?: boolean
  sync_state?: RecordSyncState
}

export interface CaseFields {
  display_name?: string
  /** The visit type, such as "OP". */
  type?: string
  occurred_at?: number
}

/** A care context: a visit or an episode that records belong to. */
export interface CaseRecord {
  id: string
  oid?: string
  /** "A" active, "D" deleted. */
  status?: string
  updated_at?: number
  item?: CaseFields & { created_at?: number }
}

/** The readings found in a record. Their field names vary. */
export interface SmartReport {
  verified?: unknown[]
  unverified?: unknown[]
}

export interface RecordFile {
  asset_url?: string
  file_type?: string
}

export interface DescribeResponse {
  document_type?: string
  document_date_epoch?: number
  source?: string
  tags?: string[]
  files?: RecordFile[]
  smart_report?: SmartReport | null
  fhir?: { bundle?: { entry?: unknown[] } }
}

export interface TrendEntry {
  val?: number | string | null
  val_string?: string | null
  display_time?: string
  date?: number
  display_result?: string | null
  range?: { low?: number | null; high?: number | null; display_text?: string }
  document_id?: string
}

export interface ParameterTrend {
  name?: string
  unit?: string
  vitals_info?: TrendEntry[]
}

/** One record of an upload. Extra fields go to the service unchanged. */
export interface BatchRequestItem {
  document_id?: string
  documentType?: string
  documentDate?: number
  title?: string
  tags?: string[]
  cases?: string[]
  files: { contentType: string; file_size: number }[]
  [field: string]: unknown
}

interface StorageForm {
  url: string
  fields: Record<string, string>
}

export interface AuthorizationEntry {
  document_id?: string
  /** Present when the service refused this item. */
  error_details?: unknown
  forms?: StorageForm[]
}

export interface AuthorizationResponse {
  error?: boolean
  /** "queued_offline" when the upload waits in the cache. */
  message?: string
  batch_response: AuthorizationEntry[]
}

export type FileContent = Blob | Uint8Array<ArrayBuffer>

/** Whose records: a patient of a business, and the patients linked to them. */
export interface PatientScope {
  bid: string
  patientId: string
  linkedPatientIds?: readonly string[]
}
