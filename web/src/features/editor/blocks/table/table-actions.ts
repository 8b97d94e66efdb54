/*
 * Changes a table as a whole: its attributes, columns, rows and the AI suggestions it carries.
 * Each action runs inside `changeNode`, whose callback gets a transaction with the table's
 * position and node, so all steps of an action share one transaction. `node` is the table as it
 * was before the first step, so a later step may use positions taken from it only while no earlier
 * step has moved them.
 */
import type { Node } from '@tiptap/pm/model'
import {
  cellText,
  isRowEmpty,
  listOrEmpty,
  recordOrEmpty,
  withoutListedMedications,
  type NodeAttrs,
  type OrderedColumn,
  type TableConfig,
} from '@/features/note/blocks'
import { deleteNodeOrSection, setNodeAttributes } from '../../editing/transactions'
import type { SuggestionCardHandlers } from '../shared/ai-suggestion-cards'
import { childPositions } from '../shared/field-keymap'
import { focusFieldOf } from '../shared/form-block'
import { changeNode, type NodePlace } from '../shared/view-node'
import { deleteCustomColumn, hideColumn, showFilledColumns } from './column-operations'

export interface TablePlace extends NodePlace {
  config: TableConfig
}

/** The table exists only to show suggestions. A filled row, such as one accepted from Ask AI, ends that. */
export function isSuggestionsOnly(config: TableConfig, table: Node): boolean {
  // `every` also holds for a table without rows, so with the flag set such a table counts as well.
  return table.attrs.suggestionsOnly === true && table.children.every((row) => isRowEmpty(config, row.attrs))
}

export function writeTableAttrs(place: TablePlace, patchOf: (attrs: NodeAttrs) => NodeAttrs): void {
  changeNode(place, (tr, { pos, node }) => setNodeAttributes(tr, pos, patchOf(node.attrs)))
}

/** The column's values go with it: a built-in column is only hidden, and would still be published. */
export function deleteColumn(
  place: TablePlace,
  { origin, key }: Pick<OrderedColumn, 'origin' | 'key'>,
): void {
  const { config } = place
  changeNode(place, (tr, { pos, node }) => {
    const remove = origin === 'builtin' ? hideColumn : deleteCustomColumn
    setNodeAttributes(tr, pos, remove(config, node.attrs, key))
    // Attribute steps change no sizes, so row positions taken from the old `node` stay right
    // throughout the loop.
    for (const row of childPositions(node, pos)) {
      // Builds a copy without the key: { brand: 'A', lab: 'City' } without `brand` gives { lab:
      // 'City' }. The record in the document is not touched.
      const { [key]: _deleted, ...customFields } = recordOrEmpty(tr.doc.nodeAt(row)!.attrs.customFields)
      if (origin === 'builtin') tr.setNodeAttribute(row, key, '')
      else tr.setNodeAttribute(row, 'customFields', customFields)
    }
  })
}

export function addRow(place: TablePlace): void {
  let rowPos = 0
  const added = changeNode(place, (tr, { pos, node }) => {
    // The last position inside the table: one at 10 with a size of 30 ends at 40, so the row goes
    // in at 39, behind the others.
    rowPos = pos + node.nodeSize - 1
    tr.insert(rowPos, place.editor.schema.node(place.config.rowName))
  })
  // The new row starts exactly where it was inserted, so the same position finds it.
  if (added) focusFieldOf(place.editor, rowPos)
}

/**
 * Copies only what the columns name, as text: a dosage of 1 becomes '1'. Null and undefined are
 * left out, so the schema's defaults apply.
 */
function rowAttrsFromAiSuggestion({ columns }: TableConfig, suggestion: NodeAttrs): NodeAttrs {
  const attrs: Record<string, string> = {}
  const copy = (to: string | undefined, from = to) => {
    if (to && from && suggestion[from] !== undefined && suggestion[from] !== null)
      attrs[to] = cellText(suggestion[from])
  }
  for (const { key, onSelect, pills } of columns) {
    for (const name of [pills ? undefined : key, onSelect?.idAttr, onSelect?.nalvoIdAttr]) copy(name)
    // A column with pills is not copied under its own key. It keeps the suggested value of the
    // column that the pills fill, as the original.
    if (pills) copy(pills.originalValueAttr, pills.targetColumnKey)
  }
  return attrs
}

export function suggestionCardHandlers(place: TablePlace): SuggestionCardHandlers {
  const { config, editor } = place

  /** Without an index, all of them. */
  const settle = (action: 'add' | 'dismiss', index?: number) =>
    changeNode(place, (tr, { pos, node }) => {
      const all = listOrEmpty(node.attrs.aiSuggestions)
      // With three cards, index 1 chooses the second and leaves the first and third. No index
      // chooses all three, and an index past the end changes nothing.
      const chosen = all.filter((_, at) => index === undefined || at === index)
      const remaining = all.filter((_, at) => index !== undefined && at !== index)
      const placeholder = isSuggestionsOnly(config, node)
      if (!chosen.length) return
      if (action === 'dismiss' && placeholder && !remaining.length) return deleteNodeOrSection(tr, pos)
      tr.setNodeAttribute(pos, 'aiSuggestions', remaining)
      if (action === 'dismiss') return
      // "Accept all" adds no medicine twice
      const present = index === undefined ? node.children : []
      const rows = withoutListedMedications(chosen.map(recordOrEmpty), present).map((suggestion) =>
        editor.schema.node(config.rowName, rowAttrsFromAiSuggestion(config, suggestion)),
      )
      // Still valid, as only an attribute has changed so far. A placeholder's empty rows are
      // replaced, while for other tables the range is empty and the rows are appended.
      const end = pos + node.nodeSize - 1
      tr.replaceWith(placeholder ? pos + 1 : end, end, rows)
      setNodeAttributes(tr, pos, { suggestionsOnly: false, ...showFilledColumns(config, node.attrs, rows) })
    })

  return {
    onAdd: (index) => settle('add', index),
    onDismiss: (index) => settle('dismiss', index),
    onAddAll: () => settle('add'),
    onDismissAll: () => settle('dismiss'),
  }
}
