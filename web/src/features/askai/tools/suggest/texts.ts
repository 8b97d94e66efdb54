// Short descriptions of parts of a note, for cards and summaries.

import type { Node } from '@tiptap/pm/model'
import { cellText, rowNounOf, shownDetail, titleCaseKey } from '@/features/note/blocks'
import type { SectionPreview } from '../../suggestions'
import { lineOf, sectionTitleOf, type BlockSegment, type NoteSegment } from '../model/segments'
import { rowTexts, sectionTable, tableRowsOf, textColumnsOf, type SectionTableRef } from '../model/tables'

const SUMMARY_LENGTH = 80

/**
 * Empty texts are dropped before joining, so no separator is left hanging: "A", "" and "B" give "A
 * · B".
 */
export const joinFilled = (texts: readonly string[], separator = ' · ') =>
  texts.filter(Boolean).join(separator)

/**
 * The result has at most 80 characters, with the ellipsis included: 80 stay whole, while 81 become
 * 79 and the ellipsis.
 */
export const cutSummary = (text: string) =>
  text.length > SUMMARY_LENGTH ? `${text.slice(0, SUMMARY_LENGTH - 1)}…` : text

/**
 * A block without a title is called "section". Anything else, also a missing section, is called
 * "note", so summaries never have a gap.
 */
export const sectionLabel = (section: NoteSegment | undefined) =>
  section?.kind === 'block' ? sectionTitleOf(section) || 'section' : 'note'

export const rowSummary = (table: SectionTableRef, row: Node | null | undefined) =>
  row ? joinFilled(rowTexts(table, row)) : ''

const trimmedText = (node: Node | null | undefined) => (node ? lineOf(node) : '')

/**
 * The first child of a line item is its name. Each further child is a detail, with its label first
 * and its value last.
 */
export const lineItemNameText = (item: Node | null) => trimmedText(item?.firstChild)

export const lineItemAttributes = (item: Node | null) =>
  joinFilled(
    (item?.children.slice(1) ?? []).map(({ firstChild, lastChild }) =>
      shownDetail(trimmedText(firstChild), trimmedText(lastChild)),
    ),
  )

export function lineItemText(item: Node): string {
  const attributes = lineItemAttributes(item)
  return attributes ? `${lineItemNameText(item)} (${attributes})` : lineItemNameText(item)
}

/**
 * Labels do not count, so an item with labels but no values is empty. The diagnosis comparison
 * matches the items left over with payload rows by position, so the two must skip the same items.
 */
export const isLineItemEmpty = (item: Node) =>
  !lineItemNameText(item) && item.children.slice(1).every(({ lastChild }) => !trimmedText(lastChild))

export function sectionPreview(section: BlockSegment): SectionPreview {
  const title = sectionTitleOf(section)
  const table = sectionTable(section)
  if (!table) return { title, lines: linesOf(section.node), table: null }
  // Rows without any text, such as the placeholder, are left out of the preview.
  const rows = tableRowsOf(table)
    .map(({ node }) => rowTexts(table, node))
    .filter((texts) => texts.some(Boolean))
  const heading =
    table.kind === 'typed'
      ? { columns: textColumnsOf(table).map(({ column }) => column.label), rowNoun: rowNounOf(table.config) }
      : { columns: table.columns.map(({ label }) => label), rowNoun: 'rows' }
  // The table's node is skipped among the lines, or its rows would appear twice.
  return { title, lines: linesOf(section.node, table.node), table: { ...heading, rows } }
}

function linesOf(section: Node, skipped?: Node): string[] {
  const lines: string[] = []
  section.descendants((node, _pos, parent) => {
    if (node === skipped) return false
    // A line item becomes one line and is not descended into, otherwise its name and details would
    // be listed again. An empty text block gives an empty string, so its label is not shown alone.
    if (node.type.name === 'lineItem') lines.push(lineItemText(node))
    else if (node.isTextblock) lines.push(trimmedText(node) && prefixOf(node, parent) + trimmedText(node))
    else return true
    return false
  })
  return lines.filter(Boolean)
}

/** A field's label is an attribute, and a value such as "Yes" says nothing without it. */
function prefixOf({ attrs }: Node, parent: Node | null): string {
  if (parent?.type.name === 'listItem') return '• '
  return attrs.keyName ? `${titleCaseKey(cellText(attrs.keyName))}: ` : ''
}

/** A whole section in one line. */
export function sectionLine({ title, lines, table }: SectionPreview): string {
  const rows = table?.rows.map((texts) => joinFilled(texts)).join('; ') ?? ''
  // Title "Plan", rows "A", "5" and "B", and a line "x" give "Plan: A · 5; B · x". An empty
  // section gives just its title.
  return joinFilled([title, joinFilled([rows, ...lines])], ': ')
}
