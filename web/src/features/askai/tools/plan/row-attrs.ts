// What a cell's new value writes on the row of a clinical table: the value, and the ids that depended on the old one.

import {
  cellText,
  cellTextOf,
  recordOrEmpty,
  splitTypedUnit,
  staleHiddenCells,
  typedUnitPatch,
  withoutMeasuredDay,
  withoutOtherStrength,
  type NodeAttrs,
  type TableColumn,
  type TableConfig,
} from '@/features/note/blocks'
import { UNIT_SEPARATOR } from '@/features/note/dosing'
import { NoteToolError } from '../../suggestions'
import type { Cells } from '../compile/ops'
import { defaultRowAttrs, fixedOptionsOf, tableRowsOf, textColumnsOf, type TypedTable } from '../model/tables'
import type { Planner } from './plan'

export function requireColumn<Column extends { key: string }>(
  columns: readonly Column[],
  section_key: string,
  field: string,
): Column {
  const column = columns.find(({ key }) => key === field)
  if (column) return column
  const data = { section_key, field, allowed: columns.map(({ key }) => key) }
  throw new NoteToolError('invalid_section', `Column "${field}" does not exist in this section.`, data)
}

/** Empty for an attribute that the configuration does not define. */
const set = (attr: string | undefined, value: unknown) => (attr ? { [attr]: value } : {})

const pillsTargeting = ({ columns }: TableConfig, key: string) =>
  columns.find(({ pills }) => pills?.targetColumnKey === key)?.pills

export function cellPatch(
  table: TypedTable,
  sectionKey: string,
  key: string,
  text: string,
  row: NodeAttrs,
): NodeAttrs {
  const { config } = table
  const { origin, column } = requireColumn(table.columns, sectionKey, key)
  if (origin === 'custom') return { customFields: { ...recordOrEmpty(row.customFields), [key]: text } }

  const value = normalisedValue(column, sectionKey, text, row)
  const patch = { [key]: value, ...(column.kind === 'value' && unitInValue(config, column, row, value)) }
  return {
    ...patch,
    ...withoutCatalogueChoice(config, column),
    ...(key === 'vital_name' && value !== row.vital_name && { vital_id: '', normal_range: '' }),
    ...staleHiddenCells(config, table.node.attrs, row, patch),
    ...clearedCells(config, column, row, value),
  }
}

/** What is cleared on screen because it would be wrong beside the new text. */
export const clearedCells = (
  config: TableConfig,
  column: TableColumn,
  row: NodeAttrs,
  text: string,
): NodeAttrs => ({
  ...withoutMeasuredDay(config, column, row, text),
  ...(column.key === 'drug_name' && withoutOtherStrength(row, text)),
})

/** As for a typed value: "38.5 °C" would be published beside the old unit, "°F". */
const unitInValue = (config: TableConfig, column: TableColumn, row: NodeAttrs, value: string) =>
  config.tableName === 'vitalTable'
    ? splitTypedUnit(value, cellText(row.unit))
    : typedUnitPatch(config, column, { ...row, [column.key]: value })

function normalisedValue(column: TableColumn, section_key: string, text: string, row: NodeAttrs): string {
  const { key: field, label, normalizeValue, optionsKeyAttrs = [] } = column
  if (column.kind === 'pills')
    throw new NoteToolError('invalid_section', `${label} cannot be edited.`, { section_key, field })
  if (normalizeValue)
    return normalizeValue(text, optionsKeyAttrs.map((attr) => cellText(row[attr])).join(UNIT_SEPARATOR))

  const allowed = fixedOptionsOf(column)
  // Any cell can be emptied
  if (!allowed || !text) return text
  const option = allowed.find((one) => one.toLowerCase() === text.trim().toLowerCase())
  if (option !== undefined) return option
  const message = `"${text}" is not one of the allowed values for ${label}.`
  throw new NoteToolError('invalid_section', message, { section_key, field, allowed })
}

export function withoutCatalogueChoice(config: TableConfig, { key, onSelect }: TableColumn): NodeAttrs {
  if (!onSelect) return {}
  const pills = pillsTargeting(config, key)
  return {
    ...set(onSelect.idAttr, ''),
    ...set(onSelect.nalvoIdAttr, ''),
    ...set(onSelect.unitsAttr, []),
    ...set(pills?.sourceAttr, []),
    ...set(pills?.selectedIdAttr, ''),
    ...set(pills?.matchTypeAttr, 'none'),
    ...(config.supportsSuggestedValues && { suggested_values: {}, handled_suggestions: [] }),
  }
}

/** The numbers of a medicine's strength, but not the 12 of "B12". */
const strengthsIn = (name: string): string[] =>
  name.replaceAll(/(?<=\d),(?=\d{3})/g, '').match(/(?<![\p{L}\d.])\d+(\.\d+)?/gu) ?? []

/**
 * Whether to keep a catalogue id that the agent has sent. The agent is told about one that is dropped, such as the
 * id of a 500 mg tablet for "Paracetamol 650 mg".
 */
export function acceptsId(
  planner: Planner,
  idAttr: string,
  id: string,
  row: NodeAttrs,
  rows: readonly NodeAttrs[] = [],
): boolean {
  const found = planner.context.foundName(id)
  const name = [row.drug_name, row.strength].map(cellText).filter(Boolean).join(' ')
  const strengths = strengthsIn(found ?? '')
  // A product may be listed without one, such as "Multivitamin Capsule"
  const isSameStrength = !strengths.length || strengthsIn(name).every((one) => strengths.includes(one))
  // The agent may send the old medicine's id back with the rest of its row
  const isLeftOver = rows.some((other) => cellText(other[idAttr]) === id) && found !== row.drug_name
  if (found !== undefined && isSameStrength && !isLeftOver) return true
  const reason = found === undefined ? 'did not come from search_medicine' : `is "${found}", not "${name}"`
  planner.warnings.push(`${idAttr} "${id}" was ignored because it ${reason}.`)
  return false
}

/**
 * All attributes of a row that holds these cells. Its other cells are empty, unless it replaces a row of the same name.
 * What no column shows, such as a medicine's codes, is taken from that row, or from one of the same name and id, which is
 * being moved.
 */
export function rowAttrsFromCells(
  planner: Planner,
  table: TypedTable,
  sectionKey: string,
  cells: Cells,
  replaced?: NodeAttrs,
): NodeAttrs {
  const idColumn = table.config.columns.find(({ onSelect }) => onSelect)
  const idAttr = idColumn?.onSelect?.idAttr
  const id = idAttr && cells[idAttr]
  // In a table of the doctor's own, all columns are custom
  const nameKey = idColumn?.key ?? table.config.columns[0]?.key ?? table.columns[0]?.key ?? ''
  const isSame = (row: NodeAttrs, name = cells[nameKey]) =>
    currentText(row, nameKey) === name && (!id || cellText(row[idAttr]) === id)
  const rows = id ? tableRowsOf(table).map(({ node }) => node.attrs) : []
  // The agent may send only the cells that change, and the others must not be emptied
  if (replaced && isSame(replaced, cells[nameKey] ?? currentText(replaced, nameKey)))
    return withCells(table, sectionKey, cells, replaced)
  const source = rows.find((row) => isSame(row))
  if (source) {
    const emptied = Object.fromEntries(textColumnsOf(table).map(({ key }) => [key, '']))
    return withCells(table, sectionKey, { ...emptied, ...cells }, source)
  }

  let attrs = defaultRowAttrs(table)
  for (const [key, text] of Object.entries(cells))
    if (key !== idAttr) attrs = { ...attrs, ...cellPatch(table, sectionKey, key, text, attrs) }
  if (!idColumn || !idAttr) return attrs

  const pills = pillsTargeting(table.config, idColumn.key)
  const choice = id &&
    acceptsId(planner, idAttr, id, attrs, rows) && {
      [idAttr]: id,
      ...set(pills?.selectedIdAttr, id),
      ...set(pills?.matchTypeAttr, 'selected'),
    }
  return { ...attrs, ...choice, ...set(pills?.originalValueAttr, cellText(attrs[idColumn.key])) }
}

const currentText = (row: NodeAttrs, key: string) =>
  cellTextOf(row, { key, origin: key in row ? 'builtin' : 'custom' })

/** As if the doctor typed the cells that differ. */
function withCells(table: TypedTable, sectionKey: string, cells: Cells, row: NodeAttrs): NodeAttrs {
  let attrs = row
  for (const [key, text] of Object.entries(cells))
    if (text !== currentText(row, key))
      attrs = { ...attrs, ...cellPatch(table, sectionKey, key, text, attrs) }
  return attrs
}
