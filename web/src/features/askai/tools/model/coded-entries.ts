import type { Node } from '@tiptap/pm/model'
import { emptyLineItemCoding, type NodeAttrs } from '@/features/note/blocks'
import { ancestorAt, type PlacedNode } from './segments'

/** The node types whose name can carry a catalogue code, with their attributes when it has none. */
export const EMPTY_CODING = new Map<string, NodeAttrs>([
  ['lineItem', emptyLineItemCoding],
  ['ipProcedure', { procedureId: '', meta: {} }],
])

/** The entry whose name holds the position. */
export const codedEntryNamedAt = (doc: Node, position: number): PlacedNode | undefined =>
  ancestorAt(
    doc,
    position,
    doc.resolve(position).parent.type.name === 'lineItemName' ? 'lineItem' : 'ipProcedure',
  )
