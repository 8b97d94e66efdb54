/*
 * Collects procedures from the note's procedure tables and moves suggested ones from a block's
 * attribute into its procedure line. Names are compared without outer spaces and case throughout.
 * Suggestions are addressed by their index in the stored list, so adding reads that list first and
 * dismisses the same indices last.
 */
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { cellText, listOrEmpty, recordOrEmpty, type NodeAttrs } from '@/features/note/blocks'
import { walkInto } from '../shared/view-node'
import { comparableName, ensureTrailingSlot, setProcedure } from './fields'

export interface SuggestedProcedure {
  procedure: string
  procedure_id: string
}

/** The procedures that the note's tables name, each once. */
export function collectTableProcedures(doc: Node): SuggestedProcedure[] {
  // The first row with a name wins, so a later row's `procedure_id` is ignored.
  const found = new Map<string, SuggestedProcedure>()
  walkInto(doc, ['sectionBlock', 'procedureTable'], ({ type, attrs }) => {
    const procedure = type.name === 'procedureRow' ? cellText(attrs.procedure_name).trim() : ''
    if (procedure && !found.has(comparableName(procedure)))
      found.set(comparableName(procedure), { procedure, procedure_id: cellText(attrs.procedure_id) })
  })
  return [...found.values()]
}

export function suggestedProceduresOf(attrs: NodeAttrs): SuggestedProcedure[] {
  return listOrEmpty(attrs.suggestedProcedures)
    .map(recordOrEmpty)
    .map(({ procedure, procedure_id }) => ({
      procedure: cellText(procedure),
      procedure_id: cellText(procedure_id),
    }))
}

export function dismissSuggestedProcedures(tr: Transaction, blockPos: number, indices: number[]): void {
  const remaining = suggestedProceduresOf(tr.doc.nodeAt(blockPos)!.attrs).filter(
    (_, index) => !indices.includes(index),
  )
  tr.setNodeAttribute(blockPos, 'suggestedProcedures', remaining)
}

export function addSuggestedProcedures(tr: Transaction, blockPos: number, indices: number[]): void {
  const block = tr.doc.nodeAt(blockPos)!
  // Steps over the block's opening token and first field: a block at 20 whose field has size 2 has
  // its line at 23.
  const linePos = blockPos + 1 + block.child(0).nodeSize
  const onLine = new Set(block.child(1).children.map((slot) => comparableName(slot.textContent)))
  const suggested = suggestedProceduresOf(block.attrs)
  // An index outside the list yields nothing and is passed over.
  for (const { procedure, procedure_id } of indices.flatMap((index) => suggested[index] ?? [])) {
    if (onLine.has(comparableName(procedure))) continue
    // Two suggestions with the same name thus fill one slot.
    onLine.add(comparableName(procedure))
    // Edits stay inside the line, so `linePos` and `blockPos` remain valid through the loop.
    setProcedure(tr, ensureTrailingSlot(tr, linePos), procedure, { procedureId: procedure_id, meta: {} })
  }
  // The last procedure has filled the spare slot, so another is added.
  ensureTrailingSlot(tr, linePos)
  dismissSuggestedProcedures(tr, blockPos, indices)
}
