import type { Node, ResolvedPos } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { emptyLineItemCoding } from '@/features/note/blocks'
import { contextAtCaret } from '../shared/field-keymap'
import { changedDocument, changedDocumentOrSelection, fixUpExtension } from '../shared/plugins'
import { walkInto } from '../shared/view-node'
import { lineItemFields, lineItemKey } from './autocomplete'
import { lineItemDecorations } from './decorations'
import { categoryOfList, isBlankEntry, lineItemFieldAt, setEntryCoding, keepUnlabeledText } from './fields'
import { lineItemKeymap } from './keymap'
import { withdrawStaleMedications } from './medication-suggestions'
import { lineItemNodes } from './nodes'
import { isNextEntry } from './options'
import '../shared/blocks.css'
import './line-items.css'

export { notCodifiedMarker } from './decorations'
export { addEntry } from './fields'

/** A code belongs to the name that it was chosen for, and so do the medicines that were suggested for it. */
const lineItemCodingSync = fixUpExtension('lineItemCodingSync', changedDocument, (tr, before, editor) => {
  const context = contextAtCaret(tr, lineItemFieldAt)
  if (context?.field === 'name') {
    const { codedName } = context.itemNode.attrs
    const name = context.fieldNode.textContent
    const { codingOnEntry } = lineItemKey.getState(before)!
    if (codedName && codedName !== name) setEntryCoding(tr, context.itemPos, emptyLineItemCoding)
    // The name is as it was again
    else if (!codedName && name && codingOnEntry.codedName === name)
      setEntryCoding(tr, context.itemPos, codingOnEntry)
  }
  if (editor.options.editable) withdrawStaleMedications(tr, before.doc, editor)
})

/** The nodes of the note's lists without the caret, last first, so that each can be removed in turn. */
function nodesLeft(tr: Transaction, containers: string[], isLeftOver: (node: Node) => boolean) {
  const caret = tr.selection.from
  const found: ResolvedPos[] = []
  walkInto(tr.doc, ['sectionBlock', 'lineItemGroups', 'lineItemList', ...containers], (node, pos) => {
    if (isLeftOver(node) && (caret <= pos || caret >= pos + node.nodeSize)) found.push(tr.doc.resolve(pos))
  })
  return found.reverse()
}

const isValueless = ({ type, lastChild }: Node) =>
  type.name === 'lineItemAttribute' && !lastChild!.content.size

/** A blank entry, or a sub-label without a value, lasts only while the caret is in it. */
const lineItemCleanup = fixUpExtension('lineItemCleanup', changedDocumentOrSelection, (tr, _, editor) => {
  if (!editor.options.editable) return
  for (const $pos of nodesLeft(tr, ['lineItem'], isValueless)) {
    const place = { attrPos: $pos.pos, attrNode: $pos.nodeAfter!, itemPos: $pos.before() }
    const category = categoryOfList($pos.node(-1))
    if (isNextEntry({ ...place, itemNode: $pos.parent, category }))
      keepUnlabeledText(tr, { ...place, category })
    else tr.delete($pos.pos, $pos.pos + place.attrNode.nodeSize)
  }
  for (const { pos, nodeAfter } of nodesLeft(tr, [], isBlankEntry)) tr.delete(pos, pos + nodeAfter!.nodeSize)
})

export const lineItemExtensions = [
  ...lineItemNodes,
  lineItemKeymap,
  lineItemFields,
  lineItemDecorations,
  lineItemCodingSync,
  lineItemCleanup,
]
