// Merges lab results copied from the patient's records into a note's lab table.

import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { comparableDay } from '@common/local-day.ts'
import { labResultTableConfig, normaliseCustomColumns, recordOrEmpty } from '../blocks'
import { newSectionOf } from './new-sections'
import { isBlank, listOrEmpty, textOf, trimmedText } from './payload'

export interface LabReading {
  value: string
  unit: string
  date: string
}

export interface LabResultInput {
  name: string
  value: string
  unit: string
  refRange?: string | undefined
  status?: 'high' | 'low' | 'normal' | undefined
  vitalId?: string | undefined
  nalvoId?: string | undefined
  availableUnits?: string[] | undefined
  date?: string | undefined
  /** Earlier readings of the same test. */
  readings?: LabReading[] | undefined
  /**
   * A "history" result only extends the trend; a "grid" result (the default) may conflict with the row's
   * value.
   */
  source?: 'grid' | 'history' | undefined
}

export interface LabMergeResult {
  content: JSONContent[]
  added: number
  trendUpdated: number
  /** The results that differ from the note's. */
  conflicts: string[]
}

const { tableName, rowName, columns } = labResultTableConfig
/** Without it, a result of last year would look like today's on paper. */
const DATE_COLUMN = { key: 'date', label: 'Date' }
const statusLabels = { high: 'High', low: 'Low', normal: 'Normal' }

/** The first lab table, bare or directly in a section, with the index of its top-level block. */
function findLabResultTable(blocks: JSONContent[]): { index: number; table: JSONContent } | undefined {
  for (const [index, block] of blocks.entries()) {
    const candidates = block.type === 'sectionBlock' ? (block.content ?? []) : [block]
    const table = candidates.find(({ type }) => type === tableName)
    if (table) return { index, table }
  }
  return undefined
}

function readingOf(source: unknown): LabReading {
  const { value, unit, date } = isRecord(source) ? source : ({} as Record<string, unknown>)
  return { value: textOf(value), unit: textOf(unit), date: textOf(date) }
}

/** The readings that are neither known nor repeated. */
const freshReadings = (readings: LabReading[], known: LabReading[]) =>
  readings.filter(
    (a, index) =>
      ![...known, ...readings.slice(0, index)].some(
        (b) => a.value.trim() === b.value.trim() && comparableDay(a.date) === comparableDay(b.date),
      ),
  )

/** Such as "2026-09-05"; empty for other text. */
const dayOf = ({ date }: LabReading) => /^\d{4}-\d\d-\d\d/.exec(comparableDay(date))?.[0] ?? ''

/** Readings without a date come last. */
const newestFirst = (readings: LabReading[]) => readings.toSorted((a, b) => dayOf(b).localeCompare(dayOf(a)))

function labResultRowFromInput(input: LabResultInput): JSONContent {
  const own = readingOf(input)
  const earlier = freshReadings((input.readings ?? []).map(readingOf), [own])
  return {
    type: rowName,
    attrs: {
      test_name: input.name,
      ...own,
      reference_range: input.refRange ?? '',
      out_of_range: (input.status && statusLabels[input.status]) ?? '',
      vitalId: input.vitalId ?? '',
      nalvoId: input.nalvoId ?? '',
      availableUnits: input.availableUnits ?? [],
      customFields: own.date ? { date: own.date } : {},
      trend: newestFirst(isBlank(own.value) ? earlier : [own, ...earlier]),
      pendingConflict: null,
    },
  }
}

/** Whether the row names the test and has no result yet. The vital id may differ between reports. */
function awaits({ attrs = {} }: JSONContent, { name, nalvoId }: LabResultInput): boolean {
  const isSameTest = attrs.test_name === name || (!isBlank(nalvoId) && attrs.nalvoId === trimmedText(nalvoId))
  return isSameTest && isBlank(attrs.value) && isBlank(attrs.out_of_range)
}

/** Takes the report's name too, since different tests may share an id. */
function filledRow({ attrs = {}, ...row }: JSONContent, input: LabResultInput): JSONContent {
  const filled = labResultRowFromInput({
    availableUnits: listOrEmpty(attrs.availableUnits).map(textOf),
    ...input,
    readings: [...(input.readings ?? []), ...listOrEmpty(attrs.trend).map(readingOf)],
  })
  const customFields = { ...recordOrEmpty(attrs.customFields), ...recordOrEmpty(filled.attrs?.customFields) }
  return { ...row, attrs: { ...attrs, ...filled.attrs, customFields } }
}

const areEqual = (a: LabReading, b: LabReading) =>
  a.value.trim() === b.value.trim() && a.unit.trim() === b.unit.trim()

/**
 * By catalogue id, then by vital id. Different tests may share an id, such as fasting sugar and sugar after a meal: a row
 * takes only one result of a copy, and between rows of one id the unit and the name decide.
 */
function matchingRowIndex(
  rows: JSONContent[],
  input: LabResultInput,
  taken: Map<number, LabResultInput>,
): number {
  const own = readingOf(input)
  const isFree = (index: number) => {
    const other = taken.get(index)
    return !other || (other.name === input.name && areEqual(readingOf(other), own))
  }
  for (const key of ['nalvoId', 'vitalId'] as const) {
    const id = trimmedText(input[key])
    const likeness = (index: number) => {
      const { unit, test_name } = rows[index]!.attrs!
      return 2 * Number(textOf(unit).trim() === own.unit.trim()) + Number(textOf(test_name) === input.name)
    }
    const free = [...rows.keys()]
      .filter((index) => id && rows[index]!.attrs?.[key] === id && isFree(index))
      .toSorted((a, b) => likeness(b) - likeness(a))
    const equal = free.filter((index) => areEqual(readingOf(rows[index]!.attrs), own))
    const ofSameDay = equal.find((index) => dayOf(readingOf(rows[index]!.attrs)) === dayOf(own))
    const match = ofSameDay ?? equal[0] ?? free[0]
    if (match !== undefined) return match
  }
  return -1
}

function isBlankRow({ attrs = {} }: JSONContent): boolean {
  const custom: unknown = attrs.customFields
  return (
    columns.every(({ key }) => isBlank(attrs[key])) &&
    (!isRecord(custom) || Object.values(custom).every(isBlank))
  )
}

function mergeIntoRow(row: JSONContent, input: LabResultInput) {
  const current = readingOf(row.attrs)
  const own = readingOf(input)
  const trend = listOrEmpty(row.attrs?.trend).map(readingOf)
  const fromHistory = input.source === 'history'
  const conflict = !fromHistory && !areEqual(own, current)
  const customFields = recordOrEmpty(row.attrs?.customFields)
  // Measured again with the same result. One without a day may be today's.
  const isRepeated =
    !fromHistory &&
    !conflict &&
    customFields.date === current.date &&
    dayOf(current) !== '' &&
    dayOf(own) > dayOf(current)
  const offered = [...(fromHistory || isRepeated ? [own] : []), ...(input.readings ?? []).map(readingOf)]
  const fresh = isRepeated
    ? freshReadings([...offered, current], trend)
    : freshReadings(offered, [current, ...trend])
  const attrs = {
    ...row.attrs,
    ...(isRepeated && { date: own.date, customFields: { ...customFields, date: own.date } }),
    ...(fresh.length > 0 && { trend: newestFirst([...trend, ...fresh]) }),
    ...(conflict && { pendingConflict: own }),
  }
  return { row: { ...row, attrs }, hasNewReading: isRepeated || fresh.length > 0, conflict }
}

export const isUnchangedLabMerge = ({ added, trendUpdated, conflicts }: Omit<LabMergeResult, 'content'>) =>
  added + trendUpdated + conflicts.length === 0

function withDateColumn(columns: unknown, rows: JSONContent[]): unknown {
  const own = normaliseCustomColumns(columns)
  const isDated = ({ attrs }: JSONContent) =>
    Boolean(recordOrEmpty(attrs?.customFields).date) || Boolean(readingOf(attrs?.pendingConflict).date)
  return rows.some(isDated) && !own.some(({ key }) => key === DATE_COLUMN.key)
    ? [...own, DATE_COLUMN]
    : columns
}

/**
 * Says of the results without a date that they are of this day, unless the doctor has a column of dates. `date` marks the
 * cell's day as the reading's, so that it goes when another value is typed.
 */
export function withResultDates(table: JSONContent, day: string): JSONContent {
  const own = normaliseCustomColumns(table.attrs?.columns)
  if (own.some(({ key, label }) => key !== DATE_COLUMN.key && /\bdate\b/i.test(label))) return table
  const content = (table.content ?? []).map((row) => {
    const { value, date } = readingOf(row.attrs)
    // A result may be only a flag, such as "Resistant"
    if (isBlank(value) && isBlank(row.attrs?.out_of_range)) return row
    const customFields = recordOrEmpty(row.attrs?.customFields)
    const ownDay = textOf(customFields.date) || date || day
    return { ...row, attrs: { ...row.attrs, date: ownDay, customFields: { ...customFields, date: ownDay } } }
  })
  return {
    ...table,
    attrs: { ...table.attrs, columns: withDateColumn(table.attrs?.columns, content) },
    content,
  }
}

/** `blocks` are a document's top-level blocks. They are returned unchanged when all counts are 0. */
export function mergeLabResults(blocks: JSONContent[], inputs: LabResultInput[]): LabMergeResult {
  const counts = { added: 0, trendUpdated: 0, conflicts: [] as string[] }
  const found = findLabResultTable(blocks)
  if (!found) {
    const hiddenColumns = ['reference_range', 'out_of_range']
    const content = inputs.map(labResultRowFromInput)
    const attrs = { sectionKey: '', columns: withDateColumn([], content), hiddenColumns }
    const table = { type: tableName, attrs, content }
    const section = newSectionOf('LAB_RESULTS', () => table)('', blocks.length)
    return { ...counts, content: [...blocks, section], added: inputs.length }
  }

  const rows = [...(found.table.content ?? [])]
  const taken = new Map<number, LabResultInput>()
  for (const input of inputs) {
    const known = matchingRowIndex(rows, input, taken)
    // A test that the catalogue doesn't know has another id in each report
    const index = known < 0 ? rows.findIndex((row) => awaits(row, input)) : known
    if (index < 0) {
      if (rows.length && isBlankRow(rows.at(-1)!)) rows.pop()
      rows.push(labResultRowFromInput(input))
      taken.set(rows.length - 1, input)
      counts.added++
      continue
    }
    taken.set(index, input)
    if (awaits(rows[index]!, input)) {
      rows[index] = filledRow(rows[index]!, input)
      counts.added++
      continue
    }
    const merged = mergeIntoRow(rows[index]!, input)
    rows[index] = merged.row
    if (merged.hasNewReading) counts.trendUpdated++
    if (merged.conflict) counts.conflicts.push(input.name)
  }
  if (isUnchangedLabMerge(counts)) return { content: blocks, ...counts }

  const columns = withDateColumn(found.table.attrs?.columns, rows)
  const table = { ...found.table, attrs: { ...found.table.attrs, columns }, content: rows }
  const replaced = (node: JSONContent): JSONContent => (node === found.table ? table : node)
  const block = blocks[found.index]!
  const changed =
    block === found.table ? replaced(block) : { ...block, content: block.content!.map(replaced) }
  return { content: blocks.with(found.index, changed), ...counts }
}

/** Before the lab table's top-level block, or at the end when there is no lab table. */
export function insertBeforeLabResultTable(blocks: JSONContent[], block: JSONContent): JSONContent[] {
  return blocks.toSpliced(findLabResultTable(blocks)?.index ?? blocks.length, 0, block)
}

export function labResultsMarkdown(inputs: LabResultInput[]): string {
  return inputs
    .map(({ name, value, unit, date }) => {
      const reading = [value, unit].filter(Boolean).join(' ').trim()
      return `**${name}**: ${reading || '—'}${reading && date ? ` (${date})` : ''}`
    })
    .join('\n\n')
}
