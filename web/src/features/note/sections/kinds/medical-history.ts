/*
 * Groups the rows of a medical history by category and shows them as line item lists or as
 * Markdown, then reads the edited groups back into one table. The scope is worked out first, from
 * the rows or the title, and decides which categories exist and in what order. Block and Markdown
 * share the same grouping. Some categories are free text: their details are folded into the name
 * and are not split again on reading.
 */
import type { JSONContent } from '@tiptap/core'
import {
  categoryOf,
  findSubLabel,
  medicalHistoryCategoryOf,
  medicalHistoryScope,
  scopeOf,
  scopeOfCategories,
  scopeOfTitle,
  subLabelLabel,
  type LineItemCategory,
} from '../../blocks'
import { isHiddenCodeKey, pickHiddenCodeFields } from '../../blocks/hidden-code-fields'
import {
  buildLineItemList,
  cleanCellText,
  detailCells,
  detailText,
  lineItemsOf,
  readLineItem,
  storedHeaders,
  labelledLinesMarkdown,
  lineItemMarkdownLine,
  rowDetails,
  type Detail,
  type LineItemEntry,
} from '../line-items'
import { childrenOf } from '../nodes'
import { readTablePayload, textOf } from '../payload'
import type { NoteSection, SectionPayload, TableHeader, TablePayload, TableRow } from '../section'
import { textCells, textHeader } from '../tables'

/**
 * Columns that a table read back has in any case, in this order after the headers it already had.
 */
const MEDICAL_HISTORY_HEADERS = ['condition', 'category', 'status', 'since', 'note']

/** Only rows that name a condition count. */
function readHistory(payload: SectionPayload): TablePayload {
  const { headers, rows } = readTablePayload(payload, 'condition')
  return { headers, rows: rows.filter((row) => cleanCellText(row.condition)) }
}

/**
 * Used for both the scope and the grouping, so a row is filed under the same category that helped
 * to choose the scope.
 */
const categoryKeyOf = (row: TableRow) => medicalHistoryCategoryOf(cleanCellText(row.category))

/** Whether a section is an allergies section is decided by its rows, or by its title if it has none. */
export function medicalHistoryScopeOf({
  key,
  display_name,
  payload,
}: Pick<NoteSection, 'key' | 'display_name' | 'payload'>): string {
  // The title is consulted only if the rows give no scope, and the general scope is the last
  // resort.
  return (
    scopeOfCategories(readHistory(payload).rows.map(categoryKeyOf)) ||
    scopeOfTitle(`${key} ${display_name}`) ||
    medicalHistoryScope.scope
  )
}

/** Every category of the scope, in order, including those without entries. */
function historyGroupsByCategory(payload: SectionPayload, scope: string) {
  // An unknown scope gives no groups. A row whose category is outside the scope lands in no group,
  // so the scope should come from the same payload.
  const { headers, rows } = readHistory(payload)
  return (scopeOf(scope)?.categories ?? []).map(categoryOf).map((category) => ({
    category,
    entries: rows
      .filter((row) => categoryKeyOf(row) === category.key)
      .map((row) => historyEntry(row, category, headers)),
  }))
}

function historyEntry(row: TableRow, category: LineItemCategory, headers: TableHeader[]): LineItemEntry {
  // A free entry is only a text, such as "Kenya (Last Visit: 2024)", and carries no codes.
  if (category.free) return { name: freeHistoryItemText(row, category, headers), details: [] }
  const { codeKey } = category
  // The category's own code goes into codeId and is left out of code, so that it is not stored
  // twice.
  return {
    name: cleanCellText(row.condition),
    codeId: codeKey ? cleanCellText(row[codeKey]) : '',
    code: pickHiddenCodeFields(row, codeKey ? [codeKey] : []),
    details: historyAttributes(row, category, headers),
  }
}

/** A value that matches one of the category's options takes that option's spelling. */
function historyAttributes(
  row: TableRow,
  { subLabels, codeKey = '' }: LineItemCategory,
  headers: TableHeader[],
): Detail[] {
  return rowDetails(row, headers, ['condition', 'category', codeKey]).map(([key, value]) => {
    // The category's label comes before the table's header label, and an empty label falls through
    // to one made from the key.
    const label = [...subLabels, ...headers].find((named) => named.key === key)?.label || subLabelLabel(key)
    // Compared without regard to case: "YES" becomes the option "Yes". A value that matches no
    // option is kept as it is.
    const offered = findSubLabel(label, subLabels)?.values.find(
      (one) => one.toLowerCase() === value.toLowerCase(),
    )
    return [label, offered ?? value]
  })
}

function freeHistoryItemText(row: TableRow, category: LineItemCategory, headers: TableHeader[]): string {
  const condition = cleanCellText(row.condition)
  const pairs = historyAttributes(row, category, headers).map(detailText)
  return pairs.length ? `${condition} (${pairs.join('; ')})` : condition
}

export function buildMedicalHistoryGroups(payload: SectionPayload, scope: string): JSONContent {
  const groups = historyGroupsByCategory(payload, scope)
  const filled = groups.filter(({ entries }) => entries.length)
  const defaults = scopeOf(scope)?.defaultCategories
  // With no entries at all, the scope's default categories appear as empty lists. A scope that
  // names no defaults shows all its categories.
  const shown = filled.length
    ? filled
    : groups.filter(({ category }) => defaults?.includes(category.key) ?? true)
  // The headers are kept once on the outer node and not on each list, and the reader takes them
  // from there.
  return {
    type: 'lineItemGroups',
    attrs: { scope, headers: readHistory(payload).headers },
    content: shown.map(({ category, entries }) => buildLineItemList(category.key, entries)),
  }
}

export function medicalHistoryMarkdown(payload: SectionPayload, scope: string): string {
  // Categories without lines are filtered out, so no heading stands alone.
  return historyGroupsByCategory(payload, scope)
    .map(({ category, entries }) =>
      labelledLinesMarkdown(
        category.label,
        entries.map(({ name, details }) =>
          lineItemMarkdownLine(name, details.map(detailText), category.free),
        ),
      ),
    )
    .filter(Boolean)
    .join('\n\n')
}

export function readMedicalHistoryGroups(groups: JSONContent | undefined): TablePayload {
  const received = storedHeaders(groups)
  // An entry whose name was cleared is dropped together with its details.
  const lists = childrenOf(groups, 'lineItemList').map((list) => ({
    category: categoryOf(textOf(list.attrs?.categoryKey)),
    items: lineItemsOf(list)
      .map(readLineItem)
      .filter(({ name }) => name),
  }))
  // Collected over all lists, so that the code key of one category is not taken for a detail or a
  // column in another.
  const codeKeys = lists.flatMap(({ category }) => category.codeKey ?? [])
  // A free entry comes back whole as its condition. The category's own code is written last, and
  // only if there is one.
  const rows = lists.flatMap(({ category: { key, free, subLabels, codeKey }, items }) =>
    items.map(({ name, codeId, code, details }) => ({
      condition: name,
      category: key,
      ...(!free && detailCells(details, received, subLabels, ['condition', 'category', ...codeKeys])),
      ...textCells(code, Object.keys(code)),
      ...(codeKey && codeId && { [codeKey]: codeId }),
    })),
  )

  // The set removes repeats and keeps the order: fixed columns first, then further keys as the
  // rows bring them up. Codes stay in the rows but get no header.
  const added = [...new Set([...MEDICAL_HISTORY_HEADERS, ...rows.flatMap(Object.keys)])].filter(
    (key) =>
      !isHiddenCodeKey(key) && !codeKeys.includes(key) && !received.some((header) => header.key === key),
  )
  const headers = [...received, ...added.map((key) => textHeader({ key, label: subLabelLabel(key) }))]
  // Gives every row a value for every header. The row is spread after it, so real values replace
  // the blanks.
  const blankRow = Object.fromEntries(headers.map(({ key }) => [key, '']))
  return { headers, rows: rows.map((row) => ({ ...blankRow, ...row })) }
}
