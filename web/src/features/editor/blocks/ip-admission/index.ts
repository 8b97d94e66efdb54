/*
 * Gathers the admission block's nodes, keymap, suggestions and line sync into one list of
 * extensions, and marks empty procedure slots for the style sheet.
 */
import { Decoration } from '@tiptap/pm/view'
import { decorationExtension } from '../shared/plugins'
import { walkInto } from '../shared/view-node'
import { ipAdmissionKeymap, isEmptySlot } from './fields'
import { ipProcedureLineSync } from './line-sync'
import { ipAdmissionNodes } from './nodes'
import { ipProcedureSuggestions } from './suggestions'
import '../shared/blocks.css'
import './ip-admission.css'

export { collectTableProcedures } from './suggested-procedures'

const ipAdmissionDecorations = decorationExtension('ipAdmissionDecorations', ({ doc }, editable) => {
  // An empty slot invites input while the note can be edited; in a read-only note it gets the
  // hiding class instead.
  const attrs = editable
    ? { class: 'ip-procedure-empty', 'data-placeholder': 'Add procedure' }
    : { class: 'ip-procedure-hidden' }
  const decorations: Decoration[] = []
  // The names are the path of containers down to the slots.
  walkInto(doc, ['sectionBlock', 'ipAdmission', 'ipProcedureLine'], (node, pos) => {
    if (node.type.name === 'ipProcedure' && isEmptySlot(node))
      decorations.push(Decoration.node(pos, pos + node.nodeSize, attrs))
  })
  return decorations
})

export const ipAdmissionExtensions = [
  ...ipAdmissionNodes,
  ipAdmissionKeymap,
  ipProcedureSuggestions,
  ipAdmissionDecorations,
  ipProcedureLineSync,
]
