/*
 * Turns the collected contents of a record into the numbered sections that are displayed. Small
 * builders each give a kind with its payload, or undefined when they have nothing to show. Custom
 * sections are first offered to the standard ones, which must happen before those are built from
 * the same collected data. Survey notes and the remaining custom sections follow.
 */
import { isHiddenCodeKey } from '@/features/note/blocks'
import type { Collected } from './collect'
import * as columns from './columns'
import { joinStandardSection } from './custom-sections'
import { nodeText, recordMarkdownParser } from './text/markdown-parser'
import type {
  PrescriptionSection,
  SectionColumn,
  SectionContent,
  SectionRow,
  SymptomItem,
  TableKind,
} from './types'
import { formatFhirDate } from './values/dates'
import { joinFilled } from './values/plain'

type Content = SectionContent | undefined

function table(
  kind: TableKind,
  rows: SectionRow[],
  always: SectionColumn[],
  ...whenFilled: SectionColumn[]
): Content {
  // An optional column gets a header only if isFilled accepts it for these rows; the rows are
  // passed on whole.
  const headers = [...always, ...whenFilled.filter((column) => columns.isFilled(rows, column))]
  return rows.length > 0 ? { kind, payload: { headers, rows } } : undefined
}

const list = (items: string[]): Content =>
  items.length > 0 ? { kind: 'LIST', payload: { items } } : undefined

function symptomList(symptoms: SymptomItem[]): Content {
  if (symptoms.length === 0) return undefined
  // The arrays run in parallel: the same index in each belongs to the same symptom, so none may be
  // filtered alone.
  const each = <Key extends keyof SymptomItem>(key: Key) => symptoms.map((symptom) => symptom[key])
  const payload = { items: each('item'), codes: each('codes'), leads: each('lead'), entries: each('entry') }
  return { kind: 'LIST', payload }
}

/** The last one, with the others in its notes. */
function followUpContent({ followUps }: Collected): Content {
  const last = followUps.at(-1)
  if (!last) return undefined
  const lines = followUps.map(({ date, interval, notes }) =>
    joinFilled([formatFhirDate(date), interval, notes], ', '),
  )
  // Compares the finished lines, so repeats collapse and one that reads like the last is left out.
  const others = [...new Set(lines)].filter((line) => line !== lines.at(-1)).map((line) => `Also ${line}`)
  return { kind: 'FOLLOW_UP', payload: { ...last, notes: joinFilled([last.notes, ...others], '; ') } }
}

function ipAdmission({ ipNotes, hasPlannedProcedures, procedures: rows }: Collected): Content {
  if (ipNotes.length === 0) return undefined
  // The Procedures section lists the same rows, whether or not they are named here too.
  const procedures = hasPlannedProcedures ? rows.map((row) => ({ procedure: row.procedure_name ?? '' })) : []
  return {
    kind: 'IP_ADMISSION',
    payload: { recommended: true, procedures, notes: joinFilled(ipNotes, '\n') },
  }
}

/** In display order. Each keeps its number, whichever others a record has. */
function standardSections(found: Collected): [name: string, content: Content][] {
  const { SINCE_COLUMN, DATE_COLUMN, REMARK_COLUMN, MEDICATION_COLUMNS } = columns
  // The position gives the number, so an inserted entry shifts those after it: Follow-up is 13 and
  // the first survey note 16.
  return [
    ['Symptoms', symptomList(found.symptoms)],
    ['Vitals', table('VITAL_TABLE', found.vitals, columns.VITAL_COLUMNS)],
    [
      'Examination Findings',
      table('EXAMINATION_FINDINGS', found.examination, columns.EXAMINATION_COLUMNS, SINCE_COLUMN),
    ],
    [
      'Diagnosis',
      table('DIAGNOSIS', found.diagnosis, columns.DIAGNOSIS_COLUMNS, ...columns.DIAGNOSIS_EXTRA_COLUMNS),
    ],
    [
      'Medical History',
      table('PATIENT_MEDICAL_HISTORY', found.history, columns.HISTORY_COLUMNS, ...columns.ALLERGY_COLUMNS),
    ],
    ['Medications', table('MEDICATION_TABLE', found.medications, MEDICATION_COLUMNS)],
    [
      'Current Medications',
      table('MEDICATION_TABLE', found.currentMedications, MEDICATION_COLUMNS, SINCE_COLUMN),
    ],
    [
      'Lab Investigations',
      table('LAB_INVESTIGATIONS', found.labInvestigations, columns.LAB_INVESTIGATION_COLUMNS),
    ],
    [
      'Lab Results',
      table('LAB_RESULTS', found.labResults, columns.LAB_RESULT_COLUMNS, REMARK_COLUMN, DATE_COLUMN),
    ],
    ['Procedures', table('PROCEDURES', found.procedures, columns.PROCEDURE_COLUMNS, DATE_COLUMN)],
    ['Advice', list(found.advice)],
    ['Clinical Notes', list(found.clinicalNotes)],
    ['Follow-up', followUpContent(found)],
    ['Referral', table('REFERRAL', found.referrals, columns.REFERRAL_COLUMNS)],
    ['IP Admission', ipAdmission(found)],
  ]
}

/**
 * "Follow-up" becomes "follow_up". A title without an ASCII letter or digit leaves nothing, and
 * falls back to "section".
 */
const sectionSlug = (title: string) =>
  title
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_|_$/g, '') || 'section'

/** Never the key of a hidden code: a column named "ICD10 code" would vanish, here and in a note. */
function uniqueKey(base: string, used: Set<string>): string {
  let key = base
  // Counts from 2, so a second "vitals" becomes "vitals_2". Keys that may not clash must share one
  // set.
  for (let count = 2; used.has(key) || isHiddenCodeKey(key); count++) key = `${base}_${count}`
  used.add(key)
  return key
}

/** A note that is nothing but one table becomes a table section. */
function surveyContent(markdown: string): SectionContent {
  const [block, ...others] = recordMarkdownParser(markdown)
  const lines = block?.type === 'table' && others.length === 0 ? block.children : []
  const [labels = [], ...body] = lines.map((line) => line.children.map((cell) => nodeText(cell).trim()))
  // Anything but a lone table has no labels by now and stays Markdown, as does a table of one
  // column.
  if (labels.length < 2) return { kind: 'NARRATIVE', payload: { markdown } }
  const used = new Set<string>()
  const headers = labels
    .map((label, index) => label || `Column ${index + 1}`)
    .map((label) => columns.column(uniqueKey(sectionSlug(label), used), label))
  // Reads cells by the position of the header: a short row is filled with empty text, and cells
  // beyond the last header are dropped.
  const rows = body.map((cells) => Object.fromEntries(headers.map(({ key }, at) => [key, cells[at] ?? ''])))
  return { kind: 'TABLE', payload: { headers, rows } }
}

export function buildSections(found: Collected): PrescriptionSection[] {
  // A section with a known title is filed into found here. After standardSections its items would
  // come too late to be shown.
  const ownSections = found.customSections.filter((section) => !joinStandardSection(found, section))
  const all: [string, Content][] = [
    ...standardSections(found),
    ...found.surveyNotes.map(({ title, markdown }): [string, Content] => [title, surveyContent(markdown)]),
    ...ownSections.map(({ title, items }): [string, Content] => [
      title,
      { kind: 'KEY_VALUE', payload: { items } },
    ]),
  ]
  const used = new Set<string>()
  // The index still counts the undefined entries, which keeps the numbers fixed. Only a section
  // with content claims a key.
  return all.flatMap(([display_name, content], index) =>
    content
      ? { key: uniqueKey(sectionSlug(display_name), used), display_name, ...content, order: index + 1 }
      : [],
  )
}
