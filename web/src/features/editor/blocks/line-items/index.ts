import { emptyLineItemCoding } from '@/features/note/blocks'
import { contextAtCaret } from '../shared/field-keymap'
import { changedDocument, changedDocumentOrSelection, fixUpExtension } from '../shared/plugins'
import { walkInto } from '../shared/view-node'
import { lineItemFields } from './autocomplete'
import { lineItemDecorations } from './decorations'
import { isBlankEntry, lineItemFieldAt, setEntryCoding } from './fields'
import { lineItemKeymap } from './keymap'
import { lineItemNodes } from './nodes'
import '../shared/blocks.css'
import './line-items.css'

export { notCodifiedMarker } from './decorations'
export { addEntry } from './fields'

/** A code belongs to the name that it was chosen for. */
const lineItemCodingSync = fixUpExtension('lineItemCodingSync', changedDocument, (tr) => {
  const context = contextAtCaret(tr, lineItemFieldAt)
  if (context?.field !== 'name') return
  const { codeId, codedName } = context.itemNode.attrs
  if (codeId && codedName !== context.fieldNode.textContent)
    setEntryCoding(tr, context.itemPos, emptyLineItemCoding)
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
