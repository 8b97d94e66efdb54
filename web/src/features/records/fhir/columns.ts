/*
 * Defines the table columns of the record's sections, with helpers that read a row's cells by
 * column key. Tables that the note editor has too take their visible columns from its
 * configuration, so a change of key or label there shows up here as well. The others are spelled
 * out in place. The lists are built once, when the module loads.
 */
import {
  examinationFindingsTableConfig,
  labInvestigationTableConfig,
  labResultTableConfig,
  medicationTableConfig,
  procedureTableConfig,
  referralTableConfig,
  vitalTableConfig,
  type MedicationColumnKey,
  type TableConfig,
} from '@/features/note/blocks'
import type { SectionColumn, SectionRow } from './types'

export const column = (key: string, label: string, type: SectionColumn['type'] = 'text'): SectionColumn => ({
  key,
  label,
  type,
})

/**
 * The columns come out in the order in which the labels are written, as JavaScript keeps that
 * order for keys that aren't whole numbers.
 */
const columns = (labels: Record<string, string>) =>
  Object.entries(labels).map(([key, label]) => column(key, label))

/** The columns that a note's table has too. */
const columnsOf = ({ columns }: TableConfig, ...without: string[]) =>
  columns
    .filter(({ key, alwaysHidden }) => !alwaysHidden && !without.includes(key))
    .map(({ key, label }) => column(key, label))

/**
 * The notes column is taken out of the shared configuration and added again at the end, because
 * here its cells are markdown and not plain text.
 */
export const VITAL_COLUMNS = [...columnsOf(vitalTableConfig, 'notes'), column('notes', 'Notes', 'markdown')]
export const EXAMINATION_COLUMNS = columnsOf(examinationFindingsTableConfig)
export const DIAGNOSIS_COLUMNS = columns({ diagnosis: 'Diagnosis', status: 'Status' })
export const HISTORY_COLUMNS = columns({
  condition: 'Condition',
  category: 'Category',
  status: 'Status',
  since: 'Since',
  note: 'Note',
})
export const MEDICATION_COLUMNS = columnsOf(medicationTableConfig, 'strength')
/** A record has the strength in the medicine's name. */
export type MedicationCells = Record<Exclude<MedicationColumnKey, 'strength'>, string>
export const LAB_INVESTIGATION_COLUMNS = columnsOf(labInvestigationTableConfig)
export const LAB_RESULT_COLUMNS = columnsOf(labResultTableConfig)
export const PROCEDURE_COLUMNS = columnsOf(procedureTableConfig)
export const REFERRAL_COLUMNS = columnsOf(referralTableConfig)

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

/**
 * Keys are matched exactly, so the mix of snake case and camel case matters.
 */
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

/**
 * A missing cell and one with only spaces both give an empty string, so callers needn't tell them
 * apart.
 */
export const cellText = (row: SectionRow, key: string): string => row[key]?.trim() ?? ''

/**
 * Gives false for no rows, and for rows whose cells under this key are all blank. One row with
 * text is enough for true.
 */
export const isFilled = (rows: readonly SectionRow[], { key }: { key: string }): boolean =>
  rows.some((row) => cellText(row, key))
