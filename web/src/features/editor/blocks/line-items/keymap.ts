/*
 * Maps Enter, Tab, Shift-Tab and Backspace at the start of a field to caret moves and removals in
 * a list of entries. Each handler gets the field context at the caret and changes the transaction
 * in place. Where a blank entry is removed, the handler returns its position together with the
 * function that places the caret from there.
 */
import type { Transaction } from '@tiptap/pm/state'
import { fieldKeymap, type Leave } from '../shared/field-keymap'
import {
  focusBelow,
  focusNextEntry,
  focusPreviousField,
  focusSubLabelSlot,
  focusSubLabelValue,
  insertEntry,
  isBlankEntry,
  isEmptySubLabel,
  lineItemFieldAt,
  nextSubLabelKey,
  nextSubLabelValue,
  removeEntry,
  removeSubLabel,
  removeSubLabelAndNextEntry,
  keepUnlabeledText,
  type LineItemFieldContext,
} from './fields'
import { isNextEntry, isUnlabeledDetail } from './options'

function leaveIfBlank(
  tr: Transaction,
  context: LineItemFieldContext,
  placeCaret: Leave['placeCaret'],
): Leave | undefined {
  if (!isBlankEntry(context.itemNode)) return undefined
  removeEntry(tr, context)
  return { pos: context.itemPos, placeCaret }
}

export const lineItemKeymap = fieldKeymap('lineItemKeymap', lineItemFieldAt, {
  enter(tr, context) {
    const { field, fieldNode, attrNode, itemPos, category } = context
    const filled = fieldNode.content.size > 0
    if (field === 'name') {
      if (!filled) return leaveIfBlank(tr, context, focusBelow)
      return category.free ? focusNextEntry(tr, itemPos) : focusSubLabelSlot(tr, itemPos)
    }
    // Tested before isNextEntry, since an empty key has no text from which to make an entry.
    if (isEmptySubLabel(attrNode)) return removeSubLabelAndNextEntry(tr, context)
    if (isNextEntry(context)) return focusSubLabelSlot(tr, keepUnlabeledText(tr, context))
    // Enter in an empty value drops the sub-label together with its key.
    if (field === 'value') return filled ? nextSubLabelValue(tr, context) : removeSubLabel(tr, context)
    if (filled) focusSubLabelValue(tr, context)
  },
  tab(tr, context) {
    const { field, fieldNode, itemPos, category } = context
    if (isUnlabeledDetail(context)) focusSubLabelSlot(tr, keepUnlabeledText(tr, context))
    else if (field === 'key') focusSubLabelValue(tr, context)
    else if (field === 'value') nextSubLabelKey(tr, context)
    else if (fieldNode.content.size && !category.free) focusSubLabelSlot(tr, itemPos)
  },
  shiftTab: focusPreviousField,
  backspaceAtStart(tr, context) {
    const { field, fieldNode, attrNode } = context
    // The next letter starts the entry anew, after a name that was cleared to be corrected
    if (field === 'name') return leaveIfBlank(tr, context, insertEntry)
    // An empty value is enough to drop its key as well, but from a key the value must be empty
    // too, so that a filled value is not lost.
    if (field === 'value' ? !fieldNode.content.size : isEmptySubLabel(attrNode)) removeSubLabel(tr, context)
  },
})
