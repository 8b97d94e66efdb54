// What each edit of a cell writes on its row: the text, and the ids, units and suggestions that depend on it.

import {
  cellText,
  listOrEmpty,
  recordOrEmpty,
  withoutMeasuredDay,
  withoutOtherStrength,
  type NodeAttrs,
  type PickerOption,
  type PillsSpec,
  type TableColumn,
  type TableConfig,
} from '@/features/note/blocks'
import type { SearchResult } from '@/features/note/catalogue'

/** The pills of this column, or those that are offered in it. */
export function pillsOf(config: TableConfig, column: TableColumn): PillsSpec | undefined {
  // A column's own pills come first, then the first column whose pills name this one as their
  // target.
  return column.pills ?? config.columns.find(({ pills }) => pills?.targetColumnKey === column.key)?.pills
}

/** Empty for an attribute that the configuration does not define. */
const set = (attr: string | undefined, value: unknown) => (attr ? { [attr]: value } : {})

/**
 * By default a blank id means that nothing is selected. Callers that know a pill was chosen pass
 * true, so it counts as selected even without an id.
 */
const pillSelection = (pills: PillsSpec | undefined, id: string, selected = id !== '') => ({
  ...set(pills?.selectedIdAttr, id),
  ...set(pills?.matchTypeAttr, selected ? 'selected' : 'none'),
})

/**
 * Removes the offered options as well, while `pillSelection` alone only changes which of them is
 * chosen.
 */
const withoutPills = (pills: PillsSpec | undefined) => ({
  ...set(pills?.sourceAttr, []),
  ...pillSelection(pills, ''),
})

/** Suggested values belong to the medicine or test that the row had. */
const withoutSuggestedValues = (config: TableConfig) =>
  config.supportsSuggestedValues ? { suggested_values: {}, handled_suggestions: [] } : {}

/**
 * Blank values are dropped, so that filling a row can't empty one of its cells.
 */
const filledEntries = (fill: Readonly<Record<string, string>> = {}) =>
  Object.entries(fill).filter(([, value]) => value)

/**
 * Typed text no longer stands for the entry that was picked, so the id and the pill selection are
 * cleared. The pills on offer stay and can be chosen again.
 */
export function textPatch(config: TableConfig, column: TableColumn, row: NodeAttrs, text: string): NodeAttrs {
  return {
    [column.key]: text,
    ...withoutMeasuredDay(config, column, row, text),
    ...set(column.idAttr ?? column.picker?.idAttr, ''),
    ...pillSelection(pillsOf(config, column), ''),
  }
}

/**
 * `customFields` is a single attribute and is replaced as a whole, so the other fields have to be
 * copied along.
 */
export const customFieldsPatch = (row: NodeAttrs, fields: Record<string, string>): NodeAttrs => ({
  customFields: { ...recordOrEmpty(row.customFields), ...fields },
})

/**
 * Text that exactly equals the label of an offered pill selects that pill and keeps the options.
 * Any other text, even one that differs only in case, removes them. The catalogue ids and units
 * are cleared in both cases, since typing alone chooses no search result.
 */
export function autocompleteTextPatch(
  config: TableConfig,
  column: TableColumn,
  row: NodeAttrs,
  text: string,
): NodeAttrs {
  const { onSelect } = column
  const pills = pillsOf(config, column)
  const pill =
    pills &&
    listOrEmpty(row[pills.sourceAttr])
      .map(recordOrEmpty)
      .find((option) => cellText(option[pills.optionLabelKey]) === text)
  return {
    [column.key]: text,
    ...set(onSelect?.idAttr, ''),
    ...set(onSelect?.nalvoIdAttr, ''),
    ...set(onSelect?.unitsAttr, []),
    ...(pill ? pillSelection(pills, cellText(pill[pills.optionIdKey]), true) : withoutPills(pills)),
    ...withoutOtherStrength(row, text),
    ...(onSelect && withoutSuggestedValues(config)),
  }
}

/** A reading keeps its unit, or has none if the chosen test isn't measured in it: "138 g/L" is not "138 g/dL". */
function unitFor(config: TableConfig, row: NodeAttrs, unitKey: string, units: readonly string[]): string {
  // Without a unit or a reading, the first unit of the chosen test is filled in. With a reading
  // and the unit "g/dl", the units ["g/dL"] keep "g/dl" as written, ["g/L"] blank it, and an empty
  // list keeps it because nothing contradicts it.
  const unit = cellText(row[unitKey]).trim()
  const isRead = config.columns.some(({ key, kind }) => kind === 'value' && cellText(row[key]).trim())
  if (!unit || !isRead) return units[0] ?? ''
  return !units.length || units.some((one) => one.toLowerCase() === unit.toLowerCase()) ? unit : ''
}

export function searchResultPatch(
  config: TableConfig,
  column: TableColumn,
  row: NodeAttrs,
  result: SearchResult,
): NodeAttrs {
  const { onSelect } = column
  const units = result.units ?? []
  // Set only if the column has both an attribute for units and a unit column to fill.
  const unitKey = onSelect?.unitsAttr && onSelect.autoFillUnitColumnKey
  // Later entries win, so a value in the result's `fill` overrides the unit chosen above it and
  // anything that `withoutOtherStrength` cleared.
  return {
    [column.key]: result.name,
    ...withoutPills(pillsOf(config, column)),
    ...set(onSelect?.idAttr, result.id),
    ...set(onSelect?.nalvoIdAttr, result.id),
    ...set(onSelect?.unitsAttr, units),
    ...(unitKey && { [unitKey]: unitFor(config, row, unitKey, units) }),
    ...withoutOtherStrength(row, result.name),
    ...Object.fromEntries(filledEntries(result.fill)),
    ...withoutSuggestedValues(config),
  }
}

/** The catalogue ids that a row holds for this column. */
export function catalogueIdsOf({ onSelect }: TableColumn, row: NodeAttrs): string[] {
  // Blank ids are left out, so rows that were typed by hand don't match a search result.
  return [onSelect?.idAttr, onSelect?.nalvoIdAttr].flatMap((attr) => (attr && cellText(row[attr])) || [])
}

export function pillPatch(
  config: TableConfig,
  pills: PillsSpec,
  row: NodeAttrs,
  option: NodeAttrs,
): NodeAttrs {
  const name = cellText(option[pills.optionLabelKey])
  // `fill` maps a row attribute to a field of the option: `{ unit: 'u' }` copies the option's `u`
  // into the row's `unit`. Blank fields are filtered out below and leave the row's value alone.
  const fill = Object.entries(pills.fill ?? {}).map(
    ([attr, field]) => [attr, cellText(option[field])] as const,
  )
  // Unlike a search result, a pill leaves the list of options in place, so another one can still
  // be chosen.
  return {
    [pills.targetColumnKey]: name,
    ...pillSelection(pills, cellText(option[pills.optionIdKey]), true),
    ...withoutOtherStrength(row, name),
    ...Object.fromEntries(fill.filter(([, value]) => value)),
    ...withoutSuggestedValues(config),
  }
}

/**
 * Puts back the text stored under `originalValueAttr` and keeps the pills on offer.
 */
export const pillDeselectPatch = (pills: PillsSpec, row: NodeAttrs): NodeAttrs => ({
  [pills.targetColumnKey]: cellText(row[pills.originalValueAttr]),
  ...pillSelection(pills, ''),
})

/**
 * The option's `fill` goes only into cells that are still blank, whereas a search result or a pill
 * overwrites them. The id also drives the pill selection, so a blank one selects none.
 */
export function pickerOptionPatch(
  config: TableConfig,
  column: TableColumn,
  row: NodeAttrs,
  option: PickerOption,
): NodeAttrs {
  return {
    [column.key]: option.label,
    ...set(column.picker?.idAttr, option.id),
    ...pillSelection(pillsOf(config, column), option.id),
    ...Object.fromEntries(filledEntries(option.fill).filter(([attr]) => !cellText(row[attr]).trim())),
  }
}

/** The suggested values that are still on offer: those of blank cells, not yet accepted or dismissed. */
export function pendingSuggestedValues(config: TableConfig, row: NodeAttrs): Record<string, string> {
  if (!config.supportsSuggestedValues) return {}
  const handled = listOrEmpty(row.handled_suggestions)
  return Object.fromEntries(
    Object.entries(recordOrEmpty(row.suggested_values)).flatMap(([key, value]) => {
      const column = config.columns.find((other) => other.key === key)
      // A key without a configured column belongs to an added one, whose text is in
      // `customFields`.
      const current = cellText(column ? row[key] : recordOrEmpty(row.customFields)[key])
      // Whitespace counts as blank, so a cell with only a space is still offered its value.
      const offered = !handled.includes(key) && !column?.excludeFromSuggestedValues && !current.trim()
      return offered && cellText(value) ? [[key, cellText(value)]] : []
    }),
  )
}

/** Without `keys`, every pending value, shown or not. */
export function suggestedValuesPatch(
  config: TableConfig,
  row: NodeAttrs,
  action: 'accept' | 'dismiss',
  keys?: string[],
): NodeAttrs | undefined {
  // Keys that aren't pending are ignored. If none remain, the undefined result tells the writer to
  // leave the row alone.
  const entries = Object.entries(pendingSuggestedValues(config, row)).filter(
    ([key]) => keys?.includes(key) ?? true,
  )
  if (!entries.length) return undefined
  // Accepted and dismissed keys are recorded alike, so a value isn't offered again when its cell
  // is emptied later.
  const handled = {
    handled_suggestions: [...listOrEmpty(row.handled_suggestions), ...entries.map(([key]) => key)],
  }
  if (action === 'dismiss') return handled
  const isBuiltIn = ([key]: [string, string]) => config.columns.some((column) => column.key === key)
  // Say "dose" is a configured column and "note" an added one. Accepting both writes `dose` as its
  // own attribute, merges `note` into `customFields`, and adds both keys to `handled_suggestions`.
  // The added ones go through one `customFieldsPatch`, since a second `customFields` object would
  // replace the first.
  return {
    ...handled,
    ...Object.fromEntries(entries.filter(isBuiltIn)),
    ...customFieldsPatch(row, Object.fromEntries(entries.filter((entry) => !isBuiltIn(entry)))),
  }
}
