import type { SectionColumn, SectionRow } from './types'

export const column = (key: string, label: string, type: SectionColumn['type'] = 'text'): SectionColumn => ({
  key,
  label,
  type,
})

const columns = (labels: Record<string, string>) =>
  Object.entries(labels).map(([key, label]) => column(key, label))

export const VITAL_COLUMNS = [
  ...columns({ vital_name: 'Vital Sign', value: 'Value', unit: 'Unit', normal_range: 'Normal Range' }),
  column('notes', 'Notes', 'markdown'),
]
export const EXAMINATION_COLUMNS = columns({ finding: 'Finding', status: 'Status', detail: 'Detail' })
export const DIAGNOSIS_COLUMNS = columns({ diagnosis: 'Diagnosis', status: 'Status' })
export const HISTORY_COLUMNS = columns({
  condition: 'Condition',
  category: 'Category',
  status: 'Status',
  since: 'Since',
  note: 'Note',
})
export const MEDICATION_COLUMNS = columns({
  drug_name: 'Medicine',
  dosage: 'Dosage',
  frequency: 'Frequency',
  timing: 'Timing',
  duration: 'Duration',
  route: 'Route',
  quantity: 'Quantity',
  notes: 'Instructions',
})
export const LAB_INVESTIGATION_COLUMNS = columns({
  investigation: 'Investigation',
  test_on: 'Test On',
  repeat_on: 'Repeat On',
  remarks: 'Remarks',
})
export const LAB_RESULT_COLUMNS = columns({
  test_name: 'Test Name',
  value: 'Value',
  unit: 'Unit',
  reference_range: 'Reference Range',
  out_of_range: 'Status',
})
export const PROCEDURE_COLUMNS = columns({ procedure_name: 'Procedure', timing: 'Timing', note: 'Note' })
export const REFERRAL_COLUMNS = columns({
  referred_to: 'Doctor name',
  specialty: 'Speciality',
  phone: 'Phone number',
  hospital: 'Hospital',
  notes: 'Notes',
})

// These are added to a section only when one of its rows fills them.
export const SINCE_COLUMN = column('since', 'Since')
export const DATE_COLUMN = column('date', 'Date')
export const REMARK_COLUMN = column('remark', 'Remark')
export const DIAGNOSIS_EXTRA_COLUMNS = columns({ since: 'Since', severity: 'Severity', notes: 'Notes' })
export const ALLERGY_COLUMNS = columns({
  relation: 'Relation',
  reaction: 'Reaction',
  criticality: 'Criticality',
  allergen_type: 'Type',
})

export const HIDDEN_ID_KEYS: ReadonlySet<string> = new Set([
  'diagnosis_id',
  'icd10_code',
  'icd10_name',
  'nalvo_code',
  'snomed_code',
  'medication_id',
  'investigationId',
  'nalvoId',
])

export const cellText = (row: SectionRow, key: string): string => row[key]?.trim() ?? ''

export const isFilled = (rows: readonly SectionRow[], { key }: { key: string }): boolean =>
  rows.some((row) => cellText(row, key))
