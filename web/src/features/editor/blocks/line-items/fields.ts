// An entry is a name followed by sub-labels, each a key and a value. These find and move the caret among them.

import type { Node, ResolvedPos } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'
import {
  categoryOf,
  cellText,
  detailOf,
  isAnswer,
  type LineItemCategory,
  type LineItemCoding,
} from '@/features/note/blocks'
import { moveCaretToNodeEnd, replaceNodeText, setNodeAttributes } from '../../editing/transactions'
import { exitBlockBelow } from '../shared/field-keymap'

/**
 * Each position is the one just before its node, so adding 1 gives the first place inside it. They
 * hold for the document the context was read from, and only as long as nothing before them
 * changes.
 */
export interface LineItemFieldContext {
  field: 'name' | 'key' | 'value'
  fieldPos: number
  fieldNode: Node
  /** The sub-label around a key or a value; for a name, the name itself. */
  attrPos: number
  attrNode: Node
  itemPos: number
  itemNode: Node
  category: LineItemCategory
}

const fieldKinds = new Map<string, LineItemFieldContext['field']>([
  ['lineItemName', 'name'],
  ['lineItemAttrKey', 'key'],
  ['lineItemAttrValue', 'value'],
])

export const categoryOfList = (list: Node) => categoryOf(cellText(list.attrs.categoryKey))

/**
 * Returns undefined when the position is not directly in a name, key or value.
 */
export function lineItemFieldAt($pos: ResolvedPos): LineItemFieldContext | undefined {
  const field = fieldKinds.get($pos.parent.type.name)
  if (!field) return undefined
  // Levels out the two depths at which a field can sit. A name at depth 4 gives 4, a key at depth
  // 5 also gives 4, and in both cases the entry is then at 3 and the list at 2.
  const attrDepth = field === 'name' ? $pos.depth : $pos.depth - 1
  return {
    field,
    fieldPos: $pos.before(),
    fieldNode: $pos.parent,
    attrPos: $pos.before(attrDepth),
    attrNode: $pos.node(attrDepth),
    itemPos: $pos.before(attrDepth - 1),
    itemNode: $pos.node(attrDepth - 1),
    category: categoryOfList($pos.node(attrDepth - 2)),
  }
}

/**
 * The single child is the name, so an entry that lost its name but still has a sub-label does not
 * count as blank and is not dropped with its details. Null gives false.
 */
export const isBlankEntry = (node: Node | null): boolean =>
  node?.type.name === 'lineItem' && node.childCount === 1 && !node.textContent

/**
 * Empty means both key and value, as textContent joins the two.
 */
export const isEmptySubLabel = (node: Node | null) =>
  node?.type.name === 'lineItemAttribute' && !node.textContent

/**
 * The last sub-label ends right at the entry's closing token. An entry at 10 with size 20 ends at
 * 30, so a sub-label that ends at 29 is the last.
 */
export const isLastSubLabel = ({ attrPos, attrNode, itemPos, itemNode }: LineItemFieldContext) =>
  attrPos + attrNode.nodeSize === itemPos + itemNode.nodeSize - 1

export function setEntryCoding(tr: Transaction, itemPos: number, coding: LineItemCoding): void {
  setNodeAttributes(tr, itemPos, { ...coding })
}

/**
 * Reads the transaction's current document, so it stays right after earlier steps. A node must
 * start at `pos`, or this throws.
 */
const endOf = (tr: Transaction, pos: number) => pos + tr.doc.nodeAt(pos)!.nodeSize

/** Puts the caret in the first field of an empty node of this type at `pos`: the one given, else a new one. */
function focusEmpty(
  tr: Transaction,
  type: 'lineItem' | 'lineItemAttribute',
  pos: number,
  existingPos?: number,
): void {
  // createAndFill also creates the required children, so the new node already has a field for the
  // caret.
  if (existingPos === undefined) tr.insert(pos, tr.doc.type.schema.nodes[type]!.createAndFill()!)
  // One step inside the node is its first field: the name of an entry, or the key of a sub-label.
  moveCaretToNodeEnd(tr, (existingPos ?? pos) + 1)
}

function focusEmptyLastChild(
  tr: Transaction,
  type: 'lineItem' | 'lineItemAttribute',
  parentPos: number,
): void {
  const last = tr.doc.nodeAt(parentPos)!.lastChild
  // Just inside the parent's closing token, so that an insertion here appends a child.
  const end = endOf(tr, parentPos) - 1
  // Reusing an empty last child keeps repeated calls from piling up blanks.
  const reusable = last && (isBlankEntry(last) || isEmptySubLabel(last))
  focusEmpty(tr, type, end, reusable ? end - last.nodeSize : undefined)
}

export const focusSubLabelSlot = (tr: Transaction, itemPos: number) =>
  focusEmptyLastChild(tr, 'lineItemAttribute', itemPos)

export const addEntry = (tr: Transaction, categoryPos: number) =>
  focusEmptyLastChild(tr, 'lineItem', categoryPos)

/**
 * Inserts without looking for a blank entry to reuse, unlike addEntry and focusNextEntry.
 */
export const insertEntry = (tr: Transaction, pos: number) => focusEmpty(tr, 'lineItem', pos)

/** Puts the caret below the section. */
export function focusBelow(tr: Transaction, pos: number): void {
  // Depth 1 is the outermost block around `pos`, so the caret leaves all of it and not just the
  // list.
  const $pos = tr.doc.resolve(pos)
  exitBlockBelow(tr, { listPos: $pos.before(1), listNode: $pos.node(1) })
}

export function focusNextEntry(tr: Transaction, itemPos: number): void {
  // After the last entry nodeAt gives null, which is not blank, so a new entry is inserted there.
  const next = endOf(tr, itemPos)
  focusEmpty(tr, 'lineItem', next, isBlankEntry(tr.doc.nodeAt(next)) ? next : undefined)
}

export function focusSubLabelValue(tr: Transaction, { attrPos }: { attrPos: number }): void {
  // The key starts at attrPos + 1, and the value starts where the key ends.
  moveCaretToNodeEnd(tr, endOf(tr, attrPos + 1))
}

export function nextSubLabelKey(tr: Transaction, context: LineItemFieldContext): void {
  // Tab goes on to the next key, where nextSubLabelValue, used by Enter, skips to the next value.
  // Past the last sub-label both open an empty one.
  if (isLastSubLabel(context)) focusSubLabelSlot(tr, context.itemPos)
  else moveCaretToNodeEnd(tr, endOf(tr, context.attrPos) + 1)
}

export function nextSubLabelValue(tr: Transaction, context: LineItemFieldContext): void {
  if (isLastSubLabel(context)) focusSubLabelSlot(tr, context.itemPos)
  else focusSubLabelValue(tr, { attrPos: endOf(tr, context.attrPos) })
}

export function advanceAfterAccept(tr: Transaction, context: LineItemFieldContext): void {
  if (context.field === 'name') focusSubLabelSlot(tr, context.itemPos)
  else if (context.field === 'key') focusSubLabelValue(tr, context)
  else nextSubLabelValue(tr, context)
}

function moveCaretBackFrom(tr: Transaction, pos: number): void {
  const $pos = tr.doc.resolve(pos)
  // Looks backwards for a place in text, which is the end of the field before. If there is none,
  // the nearest valid selection has to do.
  tr.setSelection(Selection.findFrom($pos, -1, true) ?? Selection.near($pos))
}

export function focusPreviousField(tr: Transaction, { field, fieldPos }: LineItemFieldContext): void {
  // From a name the caret stays put instead of going up into the previous entry.
  if (field !== 'name') moveCaretBackFrom(tr, fieldPos)
}

export function removeSubLabel(tr: Transaction, { attrPos }: LineItemFieldContext): void {
  // The end is worked out before the deletion. Afterwards attrPos is where the sub-label began, so
  // the caret lands at the end of the previous value or of the name.
  moveCaretBackFrom(tr.delete(attrPos, endOf(tr, attrPos)), attrPos)
}

/**
 * Keeps what was typed in the place of a label, but without a value: as a detail, such as "3 days" after "Fever", or else
 * as the next entry. Returns the position of the entry that has it.
 */
export function keepUnlabeledText(
  tr: Transaction,
  {
    attrPos,
    attrNode,
    itemPos,
    category,
  }: Pick<LineItemFieldContext, 'attrPos' | 'attrNode' | 'itemPos' | 'category'>,
): number {
  const { schema } = tr.doc.type
  // Must not be blank when it becomes an entry, because ProseMirror refuses empty text nodes.
  const text = attrNode.firstChild!.textContent.trim()
  const read = (typed: string) => detailOf(typed, category.subLabels)
  // Below entries whose names could be details, such as "Father", a word of that kind is the next entry
  const names = tr.doc.resolve(itemPos).parent.children.map((item) => item.firstChild!.textContent)
  // With "Father" already an entry, "Mother" becomes the next entry, while "No" is an answer and
  // may still be a detail. Names that are answers themselves do not count.
  const comesFirst = !isAnswer(text) && names.some((name) => read(name) && !isAnswer(name))
  const detail = comesFirst ? undefined : read(text)
  if (detail) {
    // The value is written before the key, since a new key of another length would shift the
    // value's position.
    replaceNodeText(tr, attrPos + 1 + attrNode.firstChild!.nodeSize, detail[1])
    replaceNodeText(tr, attrPos + 1, detail[0])
    return itemPos
  }
  const name = schema.node('lineItemName', null, schema.text(text))
  tr.insert(endOf(tr, itemPos), schema.node('lineItem', null, name))
  // Takes the whole sub-label away, value included, so callers must pass one that has no value.
  tr.delete(attrPos, attrPos + attrNode.nodeSize)
  // Worked out anew, because the deletion made the entry shorter. Its end is now where the new
  // entry begins.
  return endOf(tr, itemPos)
}

export function removeSubLabelAndNextEntry(tr: Transaction, context: LineItemFieldContext): void {
  removeSubLabel(tr, context)
  // itemPos still holds, as the removal happened inside the entry.
  focusNextEntry(tr, context.itemPos)
}

export function removeEntry(tr: Transaction, { itemPos }: LineItemFieldContext): void {
  moveCaretBackFrom(tr.delete(itemPos, endOf(tr, itemPos)), itemPos)
}
