/*
 * Plans changes to the rows and cells of a section's table, recording them on the planner. Each
 * operation looks up the table by section key, which also marks the section as touched, then
 * splits on the table's kind. A typed row keeps its values in node attributes, so its changes are
 * staged as attributes. A generic row is made of cell nodes, so its content is replaced or a row
 * is built and inserted. Row indexes count from zero.
 */
import type { Node } from '@tiptap/pm/model'
import { hasNoText } from '@/features/note/blocks'
import { getPendingSuggestions } from '../../suggestions'
import { notSuggestableError, type Cells, type OpOf } from '../compile/ops'
import { childrenOf, rangeOf, type PlacedNode } from '../model/segments'
import {
  defaultRowAttrs,
  rowTypeOf,
  sectionTable,
  tableRowsOf,
  type GenericTable,
  type SectionTableRef,
  type TypedTable,
} from '../model/tables'
import type { Planner } from './plan'
import { cellPatch, requireColumn, rowAttrsFromCells } from './row-attrs'
import { markdownToNodes, onlyParagraphOf } from './to-nodes'

const requireSectionTable = (planner: Planner, key: string): SectionTableRef =>
  sectionTable(planner.markTouched(key)) ?? planner.refuse(`Section "${key}" has no table rows to edit.`)

/**
 * In a table of 3 rows, index 2 is the last valid one; index 3 or -1 finds nothing and is refused,
 * with the row count passed along.
 */
function tableRowAt(planner: Planner, table: SectionTableRef, index: number): PlacedNode {
  const rows = tableRowsOf(table)
  const reason = `Row ${index} does not exist; the table has ${rows.length} rows.`
  return rows[index] ?? planner.refuse(reason, { rows: rows.length })
}

export function writeCell(
  planner: Planner,
  table: TypedTable,
  sectionKey: string,
  row: PlacedNode,
  column: string,
  text: string,
): void {
  planner.stageRowAttrs(row, column, cellPatch(table, sectionKey, column, text, planner.attrsOf(row)))
}

export function setCell(planner: Planner, { section, row: index, column, value }: OpOf<'set_cell'>): void {
  const table = requireSectionTable(planner, section)
  const row = tableRowAt(planner, table, index)
  if (table.kind === 'typed') return writeCell(planner, table, section, row, column, value)

  // Must come before the lookup below, which takes a column's place in the list as the cell's
  // place in the row.
  requireUnmerged(planner, table)
  const cell = childrenOf(row)[table.columns.indexOf(requireColumn(table.columns, section, column))]!
  const { from, to } = rangeOf(cell)
  // Stepping in by one at both ends keeps the cell node and its attributes. A cell spanning 10 to
  // 19 has 11 to 18 replaced.
  planner.replaceBlocks({ from: from + 1, to: to - 1 }, [cellParagraph(planner, value)])
}

export function addRow(planner: Planner, { section, cells, at }: OpOf<'add_row'>): void {
  const table = requireSectionTable(planner, section)
  if (table.kind === 'generic') {
    const row = genericRow(planner, table, section, cells)
    return planner.insertBlocks(rowInsertPos(planner, table, at), [row])
  }
  const attrs = rowAttrsFromCells(planner, table, section, cells)
  // Omitted and 0 are treated alike here, as both mean the lone empty row can be filled. With at
  // 1, a new row goes below it instead.
  const placeholder = at ? undefined : freePlaceholderRow(planner, table)
  if (placeholder) planner.stage(placeholder, attrs)
  else planner.insertBlocks(rowInsertPos(planner, table, at), [rowTypeOf(table).create(attrs)])
}

/** The empty row of a table that has no other. A second suggestion on it would replace the first. */
function freePlaceholderRow(planner: Planner, table: TypedTable): PlacedNode | undefined {
  const [row, second] = tableRowsOf(table)
  // The isStaged check makes a second add_row in the same plan insert its own row instead of
  // overwriting the first.
  if (!row || second || planner.isStaged(row) || !hasNoText(table.config, row.node.attrs)) return undefined
  const pending = getPendingSuggestions(planner.context.editor.state)
  return pending.some(({ guard }) => guard.from === row.pos) ? undefined : row
}

function rowInsertPos(planner: Planner, table: SectionTableRef, at: number | undefined): number {
  const rows = tableRowsOf(table)
  const index = at ?? rows.length
  if (index > rows.length) planner.refuse(`at ${index} is past the end; the table has ${rows.length} rows.`)
  // An index equal to the row count appends: no row is found there, so the position just inside
  // the table's end is used. For a table spanning 20 to 50 that is 49.
  return rows[index]?.pos ?? rangeOf(table).to - 1
}

/**
 * A typed row is rebuilt with its current attributes at hand, while a generic row is built from
 * the given cells alone, so columns left out lose their old text.
 */
export function replaceRow(planner: Planner, { section, row: index, cells }: OpOf<'replace_row'>): void {
  const table = requireSectionTable(planner, section)
  const row = tableRowAt(planner, table, index)
  if (table.kind === 'typed')
    planner.stage(row, rowAttrsFromCells(planner, table, section, cells, planner.attrsOf(row)))
  else planner.replaceBlocks(rangeOf(row), [genericRow(planner, table, section, cells)])
}

export function removeRow(planner: Planner, { section, row: index }: OpOf<'remove_row'>): void {
  const table = requireSectionTable(planner, section)
  const row = tableRowAt(planner, table, index)
  // A clinical table needs at least one row
  if (table.kind === 'typed' && table.node.childCount === 1) planner.stage(row, defaultRowAttrs(table))
  else planner.replaceBlocks(rangeOf(row), [])
}

/** With merged cells, a cell's place in its row is not its column, and a value would land in the wrong one. */
function requireUnmerged(planner: Planner, { node }: GenericTable): void {
  const isMerged = ({ attrs }: Node) => attrs.colspan > 1 || attrs.rowspan > 1
  // Looks at the whole table, not just the edited row, because a rowspan higher up also shifts the
  // cells of rows below it.
  if (node.children.some((row) => row.children.some(isMerged)))
    throw notSuggestableError(planner.index, 'Changing this table')
}

function genericRow(planner: Planner, table: GenericTable, sectionKey: string, cells: Cells): Node {
  const { schema } = planner
  requireUnmerged(planner, table)
  const texts = new Map(Object.entries(cells))
  // Checks each given key up front, since the cells are built from the table's columns and an
  // unknown key would otherwise vanish silently.
  for (const key of texts.keys()) requireColumn(table.columns, sectionKey, key)
  const cellOf = ({ key }: { key: string }) =>
    schema.node(
      'tableCell',
      { colKey: key, cellType: 'markdown' },
      cellParagraph(planner, texts.get(key) ?? ''),
    )
  return schema.node('tableRow', null, table.columns.map(cellOf))
}

const cellParagraph = (planner: Planner, markdown: string): Node =>
  onlyParagraphOf(markdownToNodes(markdown, planner.schema)) ??
  planner.refuse('A table cell takes one line of text.')
