import { isHiddenCodeKey } from '../hidden-code-fields'
import { cellText, isScalar, listOrEmpty, recordOrEmpty } from '../values'
import { interpretStoredColumns, type NodeAttrs } from './column-model'
import type { TableColumn, TableConfig } from './table-config'
import { MEASURED_ON } from './vitals'

export function rowNounOf(config: TableConfig): string {
  return config.aiSuggestions?.rowNoun ?? config.rowNoun ?? 'rows'
}

/** Such a row may still hold candidates from the catalogue. */
export function hasNoText({ columns }: TableConfig, row: NodeAttrs): boolean {
  const isBlank = (value: unknown) => !cellText(value).trim()
  return (
    columns.every(({ key, kind }) => kind === 'pills' || isBlank(row[key])) &&
    Object.values(recordOrEmpty(row.customFields)).every(isBlank)
  )
}

export const isRowEmpty = (config: TableConfig, row: NodeAttrs) =>
  hasNoText(config, row) &&
  config.columns.every(({ key, kind }) => kind !== 'pills' || !listOrEmpty(row[key]).length)

/** The entries of a suggestion that may fill a row's cells, as trimmed strings. */
export function suggestedValuesOf(config: TableConfig, source: unknown): Record<string, string> {
  return Object.fromEntries(
    Object.entries(recordOrEmpty(source)).flatMap(([key, value]) => {
      const accepted = config.columns.some(
        (column) => column.key === key && !column.excludeFromSuggestedValues,
      )
      const text = accepted && isScalar(value) ? String(value).trim() : ''
      return text ? [[key, text]] : []
    }),
  )
}

const TABLET = /^(tablet|tab|capsule|cap)s?\.?$/

/** "Amlodipine 5 mg" in a note is "Amlodipine 5mg Tablet" in a record. A syrup or a cream is another medicine. */
export const comparableMedicine = (name: string) =>
  name
    .split(' ')
    .filter((word) => !TABLET.test(word))
    .join('') || name

/** Drops medicines that the rows already have, where many generated and typed ones have no id. */
export function withoutListedMedications<Suggestion extends NodeAttrs>(
  suggested: readonly Suggestion[],
  rows: readonly { attrs: NodeAttrs }[],
): Suggestion[] {
  const idOf = (row: NodeAttrs) => cellText(row.medication_id).trim()
  const nameOf = (row: NodeAttrs) => comparableMedicine(cellText(row.drug_name).trim().toLowerCase())
  const listed = new Set(rows.flatMap(({ attrs }) => [idOf(attrs), nameOf(attrs)]).filter(Boolean))
  return suggested.filter((one) => !listed.has(idOf(one)) && !listed.has(nameOf(one)))
}

export function dedupeMedications<Medication extends NodeAttrs>(
  suggested: readonly Medication[],
  rows: readonly { attrs: NodeAttrs }[],
): Medication[] {
  const seen = new Set<string>()
  return withoutListedMedications(suggested, rows).filter(({ medication_id }) => {
    const id = cellText(medication_id).trim()
    return id !== '' && !seen.has(id) && seen.add(id)
  })
}

/** Codes such as a test's LOINC belong to the name that they came with. */
function withoutNameCodes(row: NodeAttrs): NodeAttrs {
  const fields = Object.entries(recordOrEmpty(row.customFields))
  const kept = fields.filter(([key]) => !isHiddenCodeKey(key))
  return kept.length < fields.length ? { customFields: Object.fromEntries(kept) } : {}
}

export const isSameText = (a: unknown, b: unknown) =>
  cellText(a).trim().toLowerCase() === cellText(b).trim().toLowerCase()

const isReplaced = (old: unknown, text: unknown) => cellText(old).trim() !== '' && !isSameText(old, text)

/** What belongs to a replaced text and can't be seen is cleared with it. What is on screen stays. */
export function staleHiddenCells(
  config: TableConfig,
  tableAttrs: NodeAttrs | undefined,
  row: NodeAttrs,
  patch: NodeAttrs,
): NodeAttrs {
  const { columns, supportsConflict } = config
  const isChanged = (key: string) => key in patch && isReplaced(row[key], patch[key])
  const [name] = columns
  const isRenamed = name !== undefined && isChanged(name.key)
  const { hiddenColumns } = interpretStoredColumns(config, tableAttrs)
  const hidden = columns.filter(
    ({ key, alwaysHidden, dependsOn = [] }) =>
      !alwaysHidden && hiddenColumns.includes(key) && (isRenamed || dependsOn.some(isChanged)),
  )
  const ids = isRenamed ? columns.flatMap(({ idAttr = [] }) => idAttr) : []
  return {
    ...Object.fromEntries([...hidden.map(({ key }) => key), ...ids].map((key) => [key, ''])),
    ...(isRenamed && { ...withoutNameCodes(row), ...(supportsConflict && { trend: [] }) }),
  }
}

/** To compare two names. "60 ml" and "30 g" are the size of a pack, and so is "5 g" of a cream of 5%. */
const strengthsIn = (name: string, isPercentage: boolean) =>
  name
    .match(/\d[\d.,]* ?(mg|mcg|µg|iu|%)|\b\d(\.\d+)? ?g(m|ram)?s?\b/gi)
    ?.filter((one) => !isPercentage || !/\d ?g/i.test(one))
    .join()
    .replaceAll(' ', '')

/** "Dolo 500 mg" brings its strength, which another one in the row, such as "650 mg", would contradict. */
export function withoutOtherStrength(row: NodeAttrs, name: string): NodeAttrs {
  const strength = cellText(row.strength).trim()
  const isPercentage = strength.includes('%')
  const named = strengthsIn(name, isPercentage)
  const isOther = named && named !== strengthsIn(cellText(row.drug_name), isPercentage)
  const isSame = name.toLowerCase().includes(` ${strength.toLowerCase()}`)
  return strength && isOther && !isSame ? { strength: '' } : {}
}

/** The day on which a copied value was measured goes with that value, and so does its status: 8.2 is not "Normal". */
export function withoutMeasuredDay(
  { supportsConflict }: TableConfig,
  { key, kind }: TableColumn,
  row: NodeAttrs,
  text: string,
): NodeAttrs {
  if (kind !== 'value' || !isReplaced(row[key], text)) return {}
  const notes = cellText(row.notes)
  if (!supportsConflict) return MEASURED_ON.test(notes) ? { notes: notes.replace(MEASURED_ON, '') } : {}
  const customFields = recordOrEmpty(row.customFields)
  const isShown = Boolean(row.date) && customFields.date === row.date
  // "240 fasting" is as high as "240"
  const [old, typed] = [row[key], text].map((value) => cellText(value).replace(/(?<=\d)\D+$/, ''))
  return {
    date: '',
    ...(old !== typed && { out_of_range: '' }),
    ...(isShown && { customFields: { ...customFields, date: '' } }),
  }
}

/** "5.2 mmol/L", "2.1 lakh" or "12 g%" */
const VALUE_WITH_UNIT = /^([<>≤≥]? *\d[\d.,]*) *([a-zµ%].*)$/i
/** Not "on 12/12/26", "w/o insulin" or "s/p transfusion". */
const IS_UNIT = /^(x ?)?\S* ?[/%](?![oup]\b)|^(lakh|lac|m?g|iu)s?$/i

/** A unit typed with the value takes the place of the one that came with the test: "5.2 mmol/L mg/dL" is neither. */
export function typedUnitPatch(
  { columns }: TableConfig,
  column: TableColumn,
  row: NodeAttrs,
): NodeAttrs | undefined {
  const { unitsAttr = '', autoFillUnitColumnKey: unitKey } =
    columns.find(({ onSelect }) => onSelect?.autoFillUnitColumnKey)?.onSelect ?? {}
  const current = unitKey && cellText(row[unitKey])
  const [, value, typed = ''] = VALUE_WITH_UNIT.exec(cellText(row[column.key]).trim()) ?? []
  if (!current?.trim() || !typed) return undefined
  const unit = typed.toLowerCase()
  // "13.8 g" of haemoglobin is short for g/dL
  const known = current.toLowerCase().startsWith(`${unit}/`)
    ? current
    : [current, ...listOrEmpty(row[unitsAttr]).map(cellText)].find((one) => one.toLowerCase() === unit)
  return known || IS_UNIT.test(typed) ? { [column.key]: value, [unitKey!]: known ?? typed } : undefined
}

/** The attributes that settle a row's `pendingConflict`: keep its reading, or replace it with the incoming one. */
export function resolveConflict(row: NodeAttrs, choice: 'keep' | 'replace'): NodeAttrs {
  if (choice === 'keep') return { pendingConflict: null }
  const readingOf = ({ value, unit, date }: NodeAttrs) => ({
    value: cellText(value),
    unit: cellText(unit),
    date: cellText(date),
  })
  const incoming = readingOf(recordOrEmpty(row.pendingConflict))
  const own = readingOf(row)
  // The trend of a copied row has the row's own reading too
  const earlier = listOrEmpty(row.trend)
    .map((one) => readingOf(recordOrEmpty(one)))
    .filter((one) => JSON.stringify(one) !== JSON.stringify(own))
  const sameUnit = incoming.unit.trim().toLowerCase() === cellText(row.unit).trim().toLowerCase()
  return {
    ...incoming,
    // For the table's "Date" column
    customFields: { ...recordOrEmpty(row.customFields), date: incoming.date },
    // "High" or "Low" described the old value
    out_of_range: '',
    ...(!sameUnit && { reference_range: '' }),
    trend: [own, ...earlier],
    pendingConflict: null,
  }
}
