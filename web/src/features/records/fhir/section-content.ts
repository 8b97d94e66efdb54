// A section's content, independent of presentation: shared by its card and by its plain-text copy.
import { cellText, HIDDEN_ID_KEYS, isFilled } from './columns'
import { fieldText } from './readers/observations'
import { markdownBlockText, recordMarkdownParser } from './text/markdown-parser'
import { repairMarkers } from './text/markdown-repairs'
import type {
  LabelledValue,
  ListEntry,
  SectionColumn,
  SectionContent,
  SectionRow,
  TableKind,
  TablePayload,
} from './types'
import { formatFhirDate, parseFhirDay } from './values/dates'
import { capitalised, joinFilled } from './values/plain'

export interface SectionField extends LabelledValue {
  /**
   * Filled only for a follow-up; the plain text puts it in parentheses after the value.
   */
  hint?: string
}

export interface HistoryGroup {
  label: string
  /** Its entries are running text, not names. */
  free: boolean
  entries: ListEntry[]
}

/**
 * The groups appear in this order. Keys must be in lower case, since a row's category is
 * lower-cased before the comparison.
 */
const HISTORY_GROUPS = [
  { key: 'condition', label: 'Patient medical history', free: false },
  { key: 'family_history', label: 'Family history', free: false },
  { key: 'travel_history', label: 'Travel history', free: true },
  { key: 'lifestyle_habit', label: 'Lifestyle habits', free: false },
  { key: 'other_medical_history', label: 'Other medical history', free: true },
  { key: 'drug_allergy', label: 'Drug allergies', free: false },
  { key: 'other_allergy', label: 'Other allergies', free: false },
  { key: 'past_procedure', label: 'Past procedures', free: false },
]

/**
 * Only these exact values are relabelled; another status is shown as it is.
 */
const YES_NO_LABELS = new Map([
  ['yes', 'Yes'],
  ['no', 'No'],
])

/** A clinical table drops its empty columns; a doctor's own table keeps them. */
export const visibleColumns = ({ headers, rows }: TablePayload, kind: TableKind): SectionColumn[] =>
  headers
    .filter(({ key }) => !HIDDEN_ID_KEYS.has(key))
    .filter((column, index) => kind === 'TABLE' || index === 0 || isFilled(rows, column))

export function displayCellValue(kind: TableKind, row: SectionRow, key: string): string {
  const value = cellText(row, key)
  return kind === 'EXAMINATION_FINDINGS' && key === 'status' ? capitalised(value) : value
}

/** Each row as an entry, named by its first column. */
export function tableEntries(payload: TablePayload, kind: TableKind): ListEntry[] {
  // visibleColumns keeps the first column even when it is empty, so a column of attributes never
  // moves up to become the name.
  const [first, ...further] = visibleColumns(payload, kind)
  if (!first) return []
  // Columns that are empty in every row of a clinical table are gone by now; this filter also
  // drops the empty cells of a single row.
  return payload.rows.map((row) => ({
    name: displayCellValue(kind, row, first.key),
    attributes: further
      .map(({ key, label }) => ({ label, value: displayCellValue(kind, row, key) }))
      .filter(({ value }) => value),
  }))
}

export function historyGroups(payload: TablePayload): HistoryGroup[] {
  // The label of the group already says the category.
  const headers = payload.headers.filter(({ key }) => key !== 'category')
  // An unknown or empty category falls back to "condition", so that no row is lost:
  // "Family_History" finds its group, "surgery" lands in the medical history.
  const groupOf = (row: SectionRow) =>
    HISTORY_GROUPS.find(({ key }) => key === cellText(row, 'category').toLowerCase())?.key ?? 'condition'
  return HISTORY_GROUPS.map(({ key, label, free }) => {
    // Works on copies of the rows, so the payload keeps its own status values.
    const rows = payload.rows
      .filter((row) => groupOf(row) === key)
      .map((row) => ({ ...row, status: YES_NO_LABELS.get(row.status ?? '') ?? row.status ?? '' }))
    // The columns are chosen per group: one that is filled only in the rows of another group
    // doesn't show up here.
    return { label, free, entries: tableEntries({ headers, rows }, 'PATIENT_MEDICAL_HISTORY') }
  }).filter(({ entries }) => entries.length > 0)
}

function allFields({ kind, payload }: SectionContent): SectionField[] {
  // The dash keeps an item without a value in the list; sectionFields would drop an empty one.
  if (kind === 'KEY_VALUE')
    return payload.items.map(({ key, value }) => ({ label: key, value: value || '—' }))
  if (kind === 'FOLLOW_UP') {
    const { date, interval, notes } = payload
    // If the date can't be parsed, the interval may have to serve as the value itself, and as a
    // hint it would then appear twice.
    const hint = parseFhirDay(date) ? interval : ''
    return [
      { label: 'Follow-up date', value: formatFhirDate(date) || interval, hint },
      { label: 'Notes', value: notes },
    ]
  }
  if (kind !== 'IP_ADMISSION') return []
  const procedures = payload.procedures.map(({ procedure }) => procedure)
  return [
    { label: 'Admission advised', value: payload.recommended ? 'Yes' : 'No' },
    { label: 'Recommended procedures', value: joinFilled(procedures, ' · ') },
    { label: 'Notes', value: payload.notes },
  ]
}

/** The labelled values of a section, without the empty ones. */
export const sectionFields = (section: SectionContent): SectionField[] =>
  allFields(section).filter(({ value }) => value)

const entryLine = ({ name, attributes }: ListEntry) =>
  joinFilled([`- ${name}`, attributes.map(fieldText).join('; ')], ' — ')

/** The lines under the section's name. */
export function sectionPlainText(section: SectionContent): string[] {
  const { kind, payload } = section
  if (kind === 'LIST') return payload.items.map((item) => `- ${item}`)
  if (kind === 'KEY_VALUE' || kind === 'FOLLOW_UP' || kind === 'IP_ADMISSION')
    return sectionFields(section).map((field) => fieldText(field) + (field.hint ? ` (${field.hint})` : ''))
  if (kind === 'PATIENT_MEDICAL_HISTORY')
    return historyGroups(payload).flatMap(({ label, entries }) => [`${label}:`, ...entries.map(entryLine)])
  // The kinds handled above have payloads of other shapes. Apart from a narrative, what remains
  // here is a table, which tableEntries can read.
  if (kind !== 'NARRATIVE') return tableEntries(payload, kind).map(entryLine)
  // The repairs have to come before the parser, which would otherwise take a sign such as the one
  // in "> 3 weeks" for markup and drop it.
  const blocks = recordMarkdownParser(repairMarkers(payload.markdown)).map(markdownBlockText)
  const text = joinFilled(blocks, '\n\n')
  // A narrative without text gives no lines at all, not a single empty one.
  return text ? [text] : []
}
