import { emptyLineItemCoding } from '@/features/note/blocks'
import { contextAtCaret } from '../shared/field-keymap'
import { changedDocument, changedDocumentOrSelection, fixUpExtension } from '../shared/plugins'
import { walkInto } from '../shared/view-node'
import { lineItemFields } from './autocomplete'
import { lineItemDecorations } from './decorations'
import { isBlankEntry, lineItemFieldAt, setEntryCoding } from './fields'
import { lineItemKeymap } from './keymap'
import { withdrawStaleMedications } from './medication-suggestions'
import { lineItemNodes } from './nodes'
import '../shared/blocks.css'
import './line-items.css'

export { notCodifiedMarker } from './decorations'
export { addEntry } from './fields'

/** A code belongs to the name that it was chosen for, and so do the medicines that were suggested for it. */
const lineItemCodingSync = fixUpExtension('lineItemCodingSync', changedDocument, (tr, before, editor) => {
  const context = contextAtCaret(tr, lineItemFieldAt)
  const codedName: unknown = context?.field === 'name' && context.itemNode.attrs.codedName
  if (context && codedName && codedName !== context.fieldNode.textContent)
    setEntryCoding(tr, context.itemPos, emptyLineItemCoding)
  if (editor.options.editable) withdrawStaleMedications(tr, before.doc, editor)
})

/** A blank entry, or a sub-label without a value, lasts only while the caret is in it. */
const lineItemCleanup = fixUpExtension('lineItemCleanup', changedDocumentOrSelection, (tr, _, editor) => {
  if (!editor.options.editable) return
  const caret = tr.selection.from
  const ranges: [from: number, to: number][] = []
  walkInto(tr.doc, ['sectionBlock', 'lineItemGroups', 'lineItemList', 'lineItem'], (node, pos) => {
    const end = pos + node.nodeSize
    const valueless = node.type.name === 'lineItemAttribute' && !node.lastChild!.content.size
    if ((valueless || isBlankEntry(node)) && (caret <= pos || caret >= end)) ranges.push([pos, end])
  })
  for (const range of ranges.reverse()) tr.delete(...range)
  tr.setMeta('addToHistory', false)
})

export const lineItemExtensions = [
  ...lineItemNodes,
  lineItemKeymap,
  lineItemFields,
  lineItemDecorations,
  lineItemCodingSync,
  lineItemCleanup,
]
