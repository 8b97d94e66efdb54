import type { Node } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import { childPositions } from '../shared/field-keymap'
import { changedDocumentOrSelection, fixUpExtension } from '../shared/plugins'
import { walkInto } from '../shared/view-node'
import { isEmptySlot } from './fields'

/** The slots of each procedure line in the note. */
function linesOf({ doc, selection: { head } }: Pick<EditorState, 'doc' | 'selection'>) {
  const slotOf = (slot: Node, from: number) => {
    const to = from + slot.nodeSize
    return { from, to, empty: isEmptySlot(slot), hasCaret: head > from && head < to }
  }
  const lines: ReturnType<typeof slotOf>[][] = []
  walkInto(doc, ['sectionBlock', 'ipAdmission'], (node, pos) => {
    if (node.type.name === 'ipProcedureLine')
      lines.push(childPositions(node, pos).map((from, index) => slotOf(node.child(index), from)))
  })
  return lines
}

/** Keeps exactly one empty slot in a line: the one with the caret, else the last. */
export const ipProcedureLineSync = fixUpExtension(
  'ipProcedureLineSync',
  changedDocumentOrSelection,
  (tr, before) => {
    // Backwards, so that the positions still to come stay valid
    for (const [lineIndex, slots] of [...linesOf(tr).entries()].reverse()) {
      const last = slots.at(-1)!
      const others = slots.slice(0, -1)
      if (others.some((slot) => slot.empty && slot.hasCaret)) {
        if (last.empty) tr.delete(last.from, last.to)
      } else if (!last.empty) {
        // While the doctor types into the last slot, the next one waits until the caret leaves
        const wasLast = last.hasCaret ? linesOf(before)[lineIndex]?.at(-1) : undefined
        if (!wasLast?.empty && !wasLast?.hasCaret) tr.insert(last.to, tr.doc.type.schema.node('ipProcedure'))
      }
      for (const slot of others.reverse()) if (slot.empty && !slot.hasCaret) tr.delete(slot.from, slot.to)
    }
  },
)
