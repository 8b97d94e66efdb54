export type SectionKind =
  | 'NARRATIVE'
  | 'LIST'
  | 'KEY_VALUE'
  | 'TABLE'
  | 'MEDICATION_TABLE'
  | 'VITAL_TABLE'
  | 'LAB_RESULTS'
  | 'LAB_INVESTIGATIONS'
  | 'PROCEDURES'
  | 'PATIENT_MEDICAL_HISTORY'
  | 'EXAMINATION_FINDINGS'
  | 'DIAGNOSIS'
  | 'FOLLOW_UP'
  | 'IP_ADMISSION'
  | 'REFERRAL'

export type SectionStatusState = 'pending' | 'extracting' | 'ready' | 'error' | 'awaiting_input' | 'saved'

/** Shaped by the section's kind, but written by a language model: no field can be relied on. */
export type SectionPayload = Record<string, unknown>

/** A note is a list of these. The note agent streams them, and publishing posts them. */
export interface NoteSection {
  key: string
  display_name: string
  kind: SectionKind
  payload: SectionPayload
  order: number
  status?: { state?: SectionStatusState; error?: string | null }
  edited_by_user?: boolean
}

export interface TableHeader {
  key: string
  label: string
  /** "pills" is a column of candidates for another column's value. */
  type: 'text' | 'markdown' | 'pills'
}

export type TableRow = Record<string, unknown>

export interface TablePayload {
  headers: TableHeader[]
  rows: TableRow[]
  /** Whole rows that are suggested. Only medications and lab investigations have them. */
  ai_suggestions?: TableRow[]
}
