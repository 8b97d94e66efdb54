export type VitalStatus = 'high' | 'low' | 'normal' | 'unknown'

/** One reading of a smart report. */
export interface SmartVital {
  /** Unique within its report. */
  id: string
  vitalId?: string
  /** The medical database's id, by which its trend is looked up. */
  nalvoId?: string
  name: string
  value: string
  unit: string
  refRange: string
  status: VitalStatus
  history: { value: string; label: string }[]
}

/** One reading in a table cell. */
export interface TrendReading {
  value: string
  unit: string
  /** As it is shown. */
  date: string
  dateEpoch: number
  status: VitalStatus
  refRange: string
  recordId: string
}

export interface SmartTableRow {
  key: string
  nalvoId?: string
  name: string
  unit: string
  refRange: string
  /** The latest reading first; null is an empty slot. */
  cells: (TrendReading | null)[]
  latestStatus: VitalStatus
  anchorRecordId: string
  anchorVitalId: string
}

export interface SmartTable {
  columns: string[]
  rows: SmartTableRow[]
}

/** One vital being copied into a note. */
export interface CopiedVitalRow {
  name: string
  value: string
  unit: string
  refRange: string
  status: VitalStatus
  vitalId?: string
  nalvoId?: string
  date?: string
  source: 'grid' | 'history'
  /** Additional readings, after the one above. */
  readings?: { value: string; unit: string; date: string }[]
}

export interface PreviewFile {
  url: string
  kind: 'pdf' | 'image' | 'text'
}
