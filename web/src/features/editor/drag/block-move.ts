// The document's side of a drag: what moves, where it can go, and the move itself.

import { closeHistory } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import { TextSelection, type Transaction } from '@tiptap/pm/state'
import type { DragTarget } from './drag-target'

export interface BlockRange {
  from: number
  to: number
}

/** A gap between blocks, with the positions of its neighbours. */
interface DropSlot {
  position: number
  above?: number
  below?: number
}

/** The block at a position. A heading takes along what follows it, up to the next heading of its rank or a section. */
export function draggedRange(doc: Node, from: number): BlockRange & { starts: number[] } {
  const $from = doc.resolve(from)
  const [first, ...siblings] = $from.parent.children.slice($from.index())
  const starts = [from]
  let to = from + first!.nodeSize
  for (const node of first!.type.name === 'heading' ? siblings : []) {
    const isPeer = node.type.name === 'heading' && Number(node.attrs.level) <= Number(first!.attrs.level)
    if (isPeer || node.type.name === 'sectionBlock') break
    starts.push(to)
    to += node.nodeSize
  }
  return { from, to, starts }
}

export function dropSlots(doc: Node, species: DragTarget['species']): DropSlot[] {
  if (species === 'doc-child') return gapsIn(doc, 0)
  const slots: DropSlot[] = []
  doc.forEach((node, position) => {
    if (node.type.name === 'sectionBlock' && node.attrs.kind === 'NARRATIVE')
      slots.push(...gapsIn(node, position + 1))
  })
  return slots
}

function gapsIn(parent: Node, start: number): DropSlot[] {
  const slots: DropSlot[] = []
  let above: number | undefined
  parent.forEach((_node, offset) => {
    slots.push({ position: start + offset, above, below: start + offset })
    above = start + offset
  })
  return [...slots, { position: start + parent.content.size, above }]
}

/** Returns where the blocks now start, or undefined when the slot is where they already are. */
export function moveBlocks(tr: Transaction, { from, to }: BlockRange, slot: number): number | undefined {
  if (slot >= from && slot <= to) return undefined
  const { selection } = tr
  const { content } = tr.doc.slice(from, to)
  const { parent } = tr.doc.resolve(from)
  closeHistory(tr)
  // A section keeps at least one block
  if (parent.type.name === 'sectionBlock' && parent.content.size === to - from) {
    tr.replaceWith(from, to, parent.type.schema.node('paragraph'))
  } else tr.delete(from, to)
  const position = tr.mapping.map(slot)
  tr.insert(position, content)
  // The caret stays in its text, or what is typed next would go into the section that follows the old place
  if (selection.from >= from && selection.to <= to) {
    const moved = (at: number) => tr.doc.resolve(at - from + position)
    tr.setSelection(TextSelection.between(moved(selection.anchor), moved(selection.head)))
  }
  return position
}
