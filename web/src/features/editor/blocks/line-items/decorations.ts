/*
 * Computes the decorations of line items and of uncoded names from the document and the selection,
 * without changing either. One extension sets placeholders and typing classes on fields, the other
 * underlies the highlighting of text that has no code. Both descend only through the containers
 * they name, so content elsewhere is not visited.
 */
import type { Node } from '@tiptap/pm/model'
import { Decoration } from '@tiptap/pm/view'
import { isCodifiedCategory, type LineItemCategory } from '@/features/note/blocks'
import { isCodedSlot } from '../ip-admission/fields'
import { contextAtCaret } from '../shared/field-keymap'
import { decorationExtension } from '../shared/plugins'
import { walkInto } from '../shared/view-node'
import { categoryOfList, isEmptySubLabel, lineItemFieldAt } from './fields'

function placeholderOf(field: Node, parent: Node | null, { noun }: LineItemCategory): string {
  if (field.type.name === 'lineItemName') return `Type to add ${noun}`
  return field.type.name === 'lineItemAttrKey' && isEmptySubLabel(parent) ? 'Add...' : ''
}

export const lineItemDecorations = decorationExtension('lineItemDecorations', (state, editable) => {
  const decorations: Decoration[] = []
  const decorate = (node: Node, pos: number, attrs: Record<string, string>) =>
    decorations.push(Decoration.node(pos, pos + node.nodeSize, attrs))

  walkInto(state.doc, ['sectionBlock', 'lineItemGroups'], (list, listPos) => {
    if (list.type.name !== 'lineItemList') return
    list.descendants((node, offset, parent) => {
      if (node.isTextblock && !node.content.size) {
        // A read-only editor keeps the class but gets a blank placeholder, since it can't invite
        // typing.
        const placeholder = editable ? placeholderOf(node, parent, categoryOfList(list)) : ''
        // Offsets from `descendants` count from the start of the list's content, one past the list
        // itself: a first child in a list at 10 is at 11.
        decorate(node, listPos + 1 + offset, { class: 'line-item-empty', 'data-placeholder': placeholder })
      }
      return !node.isTextblock
    })
  })
  const caret = contextAtCaret(state, lineItemFieldAt)
  // Marks a label while its value, the attribute's last child, is still empty.
  if (caret?.field === 'key' && !caret.attrNode.lastChild!.content.size)
    decorate(caret.fieldNode, caret.fieldPos, { class: 'line-item-key-typing' })
  return decorations
})

const codedContainers = ['sectionBlock', 'ipAdmission', 'ipProcedureLine', 'lineItemGroups', 'lineItemList']

/** Highlights names and procedures without a catalogue code, except the one being edited. */
export const notCodifiedMarker = decorationExtension('notCodifiedMarker', ({ doc, selection }) => {
  const decorations: Decoration[] = []
  function mark(field: Node, pos: number) {
    const end = pos + field.nodeSize
    // A field that contains the whole selection is skipped. For one from 10 to 18, a caret at 15
    // leaves it unmarked, but a selection from 5 to 15 does not. The marker then covers 11 to 17,
    // the text without the node's boundaries.
    if (field.textContent.trim() && (selection.from < pos || selection.to > end))
      decorations.push(Decoration.inline(pos + 1, end - 1, { class: 'not-codified' }))
  }
  let codified = false
  walkInto(doc, codedContainers, (node, pos) => {
    const { name } = node.type
    // The list sets the flag that its items read, which relies on the walk reaching a list before
    // its items.
    if (name === 'lineItemList') codified = isCodifiedCategory(categoryOfList(node).key)
    else if (name === 'lineItem' && codified && !node.attrs.codeId) mark(node.firstChild!, pos + 1)
    else if (name === 'ipProcedure' && !isCodedSlot(node)) mark(node, pos)
  })
  return decorations
})
