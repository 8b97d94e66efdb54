/*
 * Finds where the caret is in an admission block and moves or edits from there. `ipFieldAt` turns
 * a resolved position into a context of positions and nodes, which the keymap hands to the
 * movement functions below. A procedure line holds several slots but counts as a single stop for
 * Tab and Enter. The slot functions keep a procedure's name and its codes together, and are shared
 * with the code that adds suggested procedures.
 */
import type { Node, ResolvedPos } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { cellText, recordOrEmpty } from '@/features/note/blocks'
import { moveCaretToNodeEnd, replaceNodeText, setNodeAttributes } from '../../editing/transactions'
import { childPositions, exitBlockBelow, fieldKeymap, moveToStop } from '../shared/field-keymap'

/**
 * Positions point just before their nodes and belong to the document they were resolved in; after
 * a change further up they no longer fit.
 */
export interface IpFieldContext {
  field: 'field' | 'procedure'
  fieldPos: number
  fieldNode: Node
  /** The block's child that holds the caret: the procedure line, or the field itself. */
  linePos: number
  lineNode: Node
  listPos: number
  listNode: Node
}

export function ipFieldAt($pos: ResolvedPos): IpFieldContext | undefined {
  const { name } = $pos.parent.type
  if (name !== 'ipAdmissionField' && name !== 'ipProcedure') return undefined
  // A slot lies one level deeper than a plain field, so the block is found one level above the
  // line in both cases.
  const lineDepth = name === 'ipProcedure' ? $pos.depth - 1 : $pos.depth
  return {
    field: name === 'ipProcedure' ? 'procedure' : 'field',
    fieldPos: $pos.before(),
    fieldNode: $pos.parent,
    linePos: $pos.before(lineDepth),
    lineNode: $pos.node(lineDepth),
    listPos: $pos.before(lineDepth - 1),
    listNode: $pos.node(lineDepth - 1),
  }
}

export function ipSlotAt($pos: ResolvedPos): IpFieldContext | undefined {
  const context = ipFieldAt($pos)
  return context?.field === 'procedure' ? context : undefined
}

export const isEmptySlot = (slot: Node) => slot.content.size === 0

/**
 * A code counts while the text still equals the name stored in `meta`, apart from outer spaces.
 * Without a stored name the text is compared with itself and counts as unchanged.
 */
export function isCodedSlot({ attrs, textContent }: Node): boolean {
  const { procedure = textContent, service_id } = recordOrEmpty(attrs.meta)
  const isRenamed = cellText(procedure).trim() !== textContent.trim()
  return !isRenamed && !!(cellText(attrs.procedureId) || cellText(service_id))
}

/** Normalises a procedure name for comparison. */
export const comparableName = (name: string) => name.trim().toLowerCase()

/**
 * Steps back from the line's closing token over the last slot. A line at 10 with slots "A" (size
 * 3) and an empty one (size 2) has size 7, which gives 10 + 7 - 1 - 2 = 14.
 */
const lastSlotPos = (line: Node, linePos: number) => linePos + line.nodeSize - 1 - line.lastChild!.nodeSize

/** The position of the line's empty last slot, which is added when it is missing. */
export function ensureTrailingSlot(tr: Transaction, linePos: number): number {
  const line = tr.doc.nodeAt(linePos)!
  if (isEmptySlot(line.lastChild!)) return lastSlotPos(line, linePos)
  // Just before the line's closing token, which is also where the inserted slot will start.
  const end = linePos + line.nodeSize - 1
  tr.insert(end, tr.doc.type.schema.node('ipProcedure'))
  return end
}

/** The codes are for this name: once it is changed, they no longer count. */
export function setProcedure(
  tr: Transaction,
  slotPos: number,
  text: string,
  { procedureId, meta }: { procedureId: string; meta: object },
): void {
  // The name is stored in `meta` too, as the reference for later comparisons with the text.
  setNodeAttributes(tr, slotPos, { procedureId, meta: { ...meta, procedure: text } })
  replaceNodeText(tr, slotPos, text)
}

/** Removes the code of another name. */
export function uncodeProcedure(tr: Transaction, slotPos: number): void {
  const { attrs, textContent } = tr.doc.nodeAt(slotPos)!
  const isUnchanged = cellText(recordOrEmpty(attrs.meta).procedure).trim() === textContent.trim()
  if (attrs.procedureId && !isUnchanged) tr.setNodeAttribute(slotPos, 'procedureId', '')
}

/** The procedure line's stop is its last slot. */
function moveByStop(tr: Transaction, { listPos, linePos }: IpFieldContext, step: 1 | -1): boolean {
  const block = tr.doc.nodeAt(listPos)!
  const children = childPositions(block, listPos)
  const ipStops = children.map((pos, index) =>
    block.child(index).type.name === 'ipProcedureLine' ? lastSlotPos(block.child(index), pos) : pos,
  )
  // Beyond the first or last child the index finds nothing, and `moveToStop` gets undefined.
  return moveToStop(tr, ipStops[children.indexOf(linePos) + step])
}

export const nextIpStop = (tr: Transaction, context: IpFieldContext) => moveByStop(tr, context, 1)

const previousIpStop = (tr: Transaction, context: IpFieldContext) => moveByStop(tr, context, -1)

/**
 * From a field the caret goes to the previous stop, from a slot to the end of the slot before it.
 * In the line's first slot nothing moves.
 */
function ipBackspaceAtStart(tr: Transaction, context: IpFieldContext): void {
  const previous = tr.doc.resolve(context.fieldPos).nodeBefore
  if (context.field === 'field') previousIpStop(tr, context)
  else if (previous) moveCaretToNodeEnd(tr, context.fieldPos - previous.nodeSize)
}

export const ipAdmissionKeymap = fieldKeymap('ipAdmissionKeymap', ipFieldAt, {
  enter(tr, context) {
    // Enter in an empty slot means that the list is finished, so it leaves the line instead of
    // adding a slot.
    if (context.field === 'field' || isEmptySlot(context.fieldNode))
      return nextIpStop(tr, context) || exitBlockBelow(tr, context)
    // Clearing the code changes an attribute and no sizes, so `linePos` still fits afterwards.
    uncodeProcedure(tr, context.fieldPos)
    moveCaretToNodeEnd(tr, ensureTrailingSlot(tr, context.linePos))
  },
  tab: nextIpStop,
  shiftTab: previousIpStop,
  backspaceAtStart: ipBackspaceAtStart,
})
