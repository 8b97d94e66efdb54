export interface SectionColumn {
  key: string
  label: string
  type: 'text' | 'markdown'
}

/** By column key. It also holds catalogue and SNOMED codes, which have no column. */
export type SectionRow = Record<string, string>

export type TablePayload = { headers: SectionColumn[]; rows: SectionRow[] }

export interface LabelledValue {
  /** May be empty. */
  label: string
  value: string
}

export interface ListEntry {
  name: string
  attributes: LabelledValue[]
}

export interface ConceptCodes {
  nalvo_code: string
  snomed_code: string
}

/** The other lists run parallel to `items`. */
export type ListPayload = {
  items: string[]
  codes?: ConceptCodes[]
  /** The start of an item, which is shown in bold. */
  leads?: (string | null)[]
  entries?: ListEntry[]
  since?: ({ label: string; date: string } | null | undefined)[]
}

export type FollowUpPayload = { date: string; interval: string; notes: string }

export interface KeyValueItem {
  key: string
  value: string
}

export type TableKind =
  | 'VITAL_TABLE'
  | 'EXAMINATION_FINDINGS'
  | 'DIAGNOSIS'
  | 'PATIENT_MEDICAL_HISTORY'
  | 'MEDICATION_TABLE'
  | 'LAB_INVESTIGATIONS'
  | 'LAB_RESULTS'
  | 'PROCEDURES'
  | 'REFERRAL'
  | 'TABLE'

export type SectionContent =
  | { kind: TableKind; payload: TablePayload }
  | { kind: 'LIST'; payload: ListPayload }
  | { kind: 'FOLLOW_UP'; payload: FollowUpPayload }
  | {
      kind: 'IP_ADMISSION'
      payload: { recommended: boolean; procedures: { procedure: string }[]; notes: string }
    }
  | { kind: 'NARRATIVE'; payload: { markdown: string } }
  | { kind: 'KEY_VALUE'; payload: { items: KeyValueItem[] } }

/** One card of a record. It has the shape of a note's section, so that it can be copied into a note. */
export type PrescriptionSection = SectionContent & { key: string; display_name: string; order: number }

export interface PrescriptionHeader {
  prescriptionId: string | null
  date: string | null
  doctorName: string | null
  doctorId: string | null
  patientName: string | null
  patientId: string | null
  careContextId: string | null
  pdfUrl: string | null
  pdfBase64: string | null
}

/** Why a resource is not shown. */
export interface ConversionDiagnostic {
  resourceType: string
  id: string | null
  reason: string
}

export interface PrescriptionConversion {
  /** The names of entries that have no place in any section, such as a vaccination. */
  notShown: string[]
  header: PrescriptionHeader
  sections: PrescriptionSection[]
  diagnostics: ConversionDiagnostic[]
}

export interface SymptomItem {
  item: string
  codes: ConceptCodes
  lead: string | null
  entry: ListEntry
}

export interface SurveyNote {
  title: string
  markdown: string
}

export interface CustomSection {
  title: string
  items: KeyValueItem[]
}
