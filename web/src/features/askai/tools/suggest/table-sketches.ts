/*
 * Turns one edit of a section's table into one suggestion, or none. Added and removed rows are
 * described whole. An attribute edit in a registry table is broken down into the cells that
 * differ, together with the hidden attributes that belong to them, and any other change is passed
 * on as text with its table, from which the view is derived later. Rows are read from the document
 * before the edit.
 */
import type { Node } from '@tiptap/pm/model'
import { canonicalJson } from '@common/canonical-json.ts'
import { cellText, cellTextOf, staleHiddenCells, type NodeAttrs } from '@/features/note/blocks'
import { withoutStrength, type NoteEdit, type SuggestedRowView } from '../../suggestions'
import type { CompiledNoteOp } from '../compile/ops'
import { rangeOf, type NoteSegment, type PlacedNode } from '../model/segments'
import {
  isRegistryTable,
  rowTexts,
  sectionTable,
  tableRowAtPos,
  textColumnsOf,
  type SectionTableRef,
  type TypedTable,
} from '../model/tables'
import { clearedCells, withoutCatalogueChoice } from '../plan/row-attrs'
import { contentGuard, nodeGuard, nodesOf, type SuggestionSketch } from './sketch'
import { rowSummary, sectionLabel } from './texts'

const SUMMARY_CELLS = 4

/** The suggestion for one edit of a section's table. None when it changes nothing that the table shows. */
export function tableSuggestions(
  doc: Node,
  section: NoteSegment,
  op: CompiledNoteOp['op'],
  edit: NoteEdit,
): SuggestionSketch[] {
  const table = sectionTable(section)!
  const sectionName = sectionLabel(section)
  const base = { index: edit.index, edits: [edit], sectionKey: section.key }

  if (op === 'add_row') {
    // An attribute edit fills the empty placeholder row
    const row = edit.kind === 'attrs' ? doc.nodeAt(edit.from)!.type.create(edit.attrs) : nodesOf(edit)[0]!
    // Filling the placeholder depends on that row staying as it is, so its content is guarded. A
    // new row depends on the table that takes it in.
    const guard = edit.kind === 'attrs' ? contentGuard(edit) : nodeGuard(table.pos)
    const added = { ...base, guard, addedName: addedNameOf(table, row) }
    if (isRegistryTable(table)) return [{ ...added, kind: 'row', row: rowView(table, row.attrs) }]
    const view = { before: '', after: rowSummary(table, row), sectionName }
    return [{ ...added, kind: 'addition', view }]
  }

  // Added rows are dealt with above because their position need not lie in a row. From here on it
  // must.
  const row = tableRowAtPos(doc, edit.from)!
  const guard = contentGuard(rangeOf(row))
  if (op === 'remove_row') {
    const view = { before: rowSummary(table, row.node), after: `Remove from ${sectionName}`, sectionName }
    return [{ ...base, kind: isRegistryTable(table) ? 'rowRemoval' : 'removal', guard, view }]
  }
  if (!isRegistryTable(table) || edit.kind !== 'attrs') return [{ ...base, kind: 'text', guard, table }]
  const cells = cellChanges(table, row, edit.attrs)
  // Without a visible change there is nothing to decide on, so a change to hidden attributes alone
  // is dropped.
  return cells ? [{ ...base, ...cells }] : []
}

/** By this name, a later reply's row is recognised as a correction, which may be of the strength. */
function addedNameOf(table: SectionTableRef, row: Node): string {
  const [name = ''] = rowTexts(table, row)
  return table.columns[0]?.key === 'drug_name' ? withoutStrength(name) : name
}

function rowView(table: TypedTable, attrs: NodeAttrs): SuggestedRowView {
  const filled = textColumnsOf(table)
    .map((column) => [column.key, cellTextOf(attrs, column)] as const)
    .filter(([, text]) => text)
  const fields = table.config.aiSuggestions?.cardFields
  // Without configured card fields, the first filled column is the title and the next four are the
  // summary. Of seven filled columns, five are on the card, while "values" still holds all seven.
  const [title = '', ...summary] = fields
    ? [fields.titleKey, ...fields.summaryKeys].map((key) => cellText(attrs[key]))
    : filled.slice(0, 1 + SUMMARY_CELLS).map(([, text]) => text)
  return { title, summary: summary.filter(Boolean), values: Object.fromEntries(filled) }
}

function cellChanges(
  table: TypedTable,
  row: PlacedNode,
  attrs: NodeAttrs,
): Omit<SuggestionSketch, 'index'> | undefined {
  const { config } = table
  const old = row.node.attrs
  // The columns whose new value empties the given cell. They are recorded only for cells that end
  // up empty, to tell a cell that was cleared as a consequence from one that got a new value.
  const clearedBy = (key: string) =>
    config.columns
      .filter((column) => key in clearedCells(config, column, old, cellText(attrs[column.key])))
      .map((column) => column.key)
  const changes = textColumnsOf(table)
    .filter((column) => cellTextOf(attrs, column) !== cellTextOf(old, column))
    .map((column) => ({
      key: column.key,
      value: cellTextOf(attrs, column),
      custom: column.origin === 'custom',
      idAttr: column.origin === 'builtin' ? column.column.idAttr : undefined,
      becauseOf: cellText(attrs[column.key]) ? [] : clearedBy(column.key),
    }))
  if (!changes.length) return undefined

  const keys = changes.map(({ key }) => key)
  // A hidden cell goes with the others
  const isCell = (name: string) =>
    name === 'customFields' ||
    textColumnsOf(table).some(({ key, origin }) => key === name && origin === 'builtin')
  const nameColumn = config.columns.find(({ onSelect }) => onSelect)
  const nameKey = nameColumn?.key
  // Set only when the name itself changes, which ties the hidden attributes to that choice. If
  // only a dose changes, it is null and the name's key joins the guard. If the name changes, it is
  // the name's key, which is then already among the keys.
  const extraWith = nameKey !== undefined && keys.includes(nameKey) ? nameKey : null
  // Includes those that are empty now: the doctor may still pick the old name from the catalogue
  const resetByName = nameColumn && extraWith ? withoutCatalogueChoice(config, nameColumn) : {}
  // Attributes may be objects, so they are compared as canonical JSON. By reference, an equal copy
  // would count as changed.
  const extra = Object.entries(attrs).filter(
    ([name, value]) =>
      !isCell(name) && (name in resetByName || canonicalJson(value) !== canonicalJson(old[name])),
  )
  // A dose or an id that was meant for this name must not land on another
  if (nameKey !== undefined && !extraWith) keys.push(nameKey)
  // The edits stay empty because the new values are in "cells". The row's title is its old name,
  // the one that the doctor still sees in the note.
  return {
    kind: 'cells',
    edits: [],
    guard: { ...rangeOf(row), mode: 'cells', keys, ...(nameKey !== undefined && { nameKey }) },
    rowTitle: nameKey ? cellText(old[nameKey]) : cellTextOf(old, table.columns[0]!),
    cells: {
      changes,
      extra: {
        ...Object.fromEntries(extra),
        ...(extraWith && staleHiddenCells(config, table.node.attrs, old, attrs)),
      },
      extraWith,
    },
  }
}
