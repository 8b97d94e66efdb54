/*
 * Locates the caret within a follow-up block and edits its date row. The code relies on one
 * layout: the list's first child is the date row, which holds the date text and then the interval,
 * and labelled fields follow as rows of their own. followUpFieldAt turns a caret position into a
 * context, which the keymap passes on to the movements. The functions that edit only add steps to
 * the transaction they are given; dispatching it is up to the caller.
 */
import type { Node, ResolvedPos } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { cellText, followUpRemark, formatShortDate, parseIsoDate, withTimeOf } from '@/features/note/blocks'
import { replaceNodeText } from '../../editing/transactions'
import { childPositions, exitBlockBelow, fieldKeymap, moveToStop } from '../shared/field-keymap'

export interface FollowUpFieldContext {
  field: 'date' | 'interval' | 'field'
  fieldPos: number
  fieldNode: Node
  /** The date row; for a labelled field, the field itself. */
  rowPos: number
  listPos: number
  listNode: Node
}

const fieldKinds = new Map<string, FollowUpFieldContext['field']>([
  ['followUpDateText', 'date'],
  ['followUpInterval', 'interval'],
  ['followUpField', 'field'],
])

export function followUpFieldAt($pos: ResolvedPos): FollowUpFieldContext | undefined {
  const field = fieldKinds.get($pos.parent.type.name)
  if (!field) return undefined
  // A labelled field is its own row, while the date text and the interval lie one level below
  // theirs. Either way the list is one level above the row.
  const rowDepth = field === 'field' ? $pos.depth : $pos.depth - 1
  return {
    field,
    fieldPos: $pos.before(),
    fieldNode: $pos.parent,
    rowPos: $pos.before(rowDepth),
    listPos: $pos.before(rowDepth - 1),
    listNode: $pos.node(rowDepth - 1),
  }
}

export function followUpDateAt($pos: ResolvedPos): FollowUpFieldContext | undefined {
  const context = followUpFieldAt($pos)
  return context?.field === 'date' ? context : undefined
}

export const isoDateOf = (row: Node | null | undefined) => cellText(row?.attrs.isoDate)

/**
 * The interval directly follows the date text. With the row at 10 and an empty date text, which
 * has size 2, it is at 11 + 2 = 13. Any edit of the date text moves it, so compute it from the
 * current transaction.
 */
const intervalPosOf = (tr: Transaction, rowPos: number) => rowPos + 1 + tr.doc.nodeAt(rowPos + 1)!.nodeSize

/** The interval led to the old date. A remark beside it, such as "with reports", stays. */
export function setIsoDate(tr: Transaction, rowPos: number, isoDate: string, interval: string): void {
  if (isoDate !== isoDateOf(tr.doc.nodeAt(rowPos))) tr.setNodeAttribute(rowPos, 'isoDate', isoDate)
  const intervalPos = intervalPosOf(tr, rowPos)
  const old = tr.doc.nodeAt(intervalPos)!.textContent
  // "1 week, fasting" with the new interval "After 2 Weeks" becomes "After 2 Weeks, fasting". With
  // an empty interval only "fasting" is left, without a stray comma.
  const text = [interval, followUpRemark(old)].filter(Boolean).join(', ')
  if (text !== old) replaceNodeText(tr, intervalPos, text)
}

export function applyFollowUpDate(tr: Transaction, rowPos: number, date: Date, interval: string): void {
  // Takes the time of day from the old value: 2024-03-12T15:30:00 with 20 March picked gives
  // 2024-03-20T15:30:00. The old attribute has to be read before it is overwritten.
  setIsoDate(tr, rowPos, withTimeOf(isoDateOf(tr.doc.nodeAt(rowPos)), date), interval)
  replaceNodeText(tr, rowPos + 1, formatShortDate(date))
}

/**
 * Puts what is typed at the end of a chosen date among the words beside it. True if it did: "Wed, 6 Mar 24, with reports"
 * would be no date any more.
 */
export function typeBesideDate(
  tr: Transaction,
  { fieldNode, rowPos }: FollowUpFieldContext,
  typed: string,
): boolean {
  const date = parseIsoDate(isoDateOf(tr.doc.nodeAt(rowPos)))
  const text = fieldNode.textContent
  // Applies only while the text is exactly the formatted date and the caret is at its end. A date
  // still being typed, or a caret inside it, is left to normal typing.
  if (!date || text !== formatShortDate(date) || tr.selection.$from.parentOffset < text.length) return false
  // The first half of a year, such as 2027
  if (text.endsWith(' 20')) return false
  moveToStop(tr, intervalPosOf(tr, rowPos))
  const words = typed.replace(/^[\s,;.]+/, '')
  // The caret is in the interval by now. An empty one takes the bare words; beside "Tomorrow", "
  // fasting" becomes ", fasting", and a typed "," goes in as it is.
  if (!tr.selection.$from.parent.content.size) tr.insertText(words)
  else tr.insertText(/^[,;.]/.test(typed) ? typed : `, ${words}`)
  return true
}

/** The date row's stop is its date text. */
export function moveByStop(
  tr: Transaction,
  { listPos, rowPos }: FollowUpFieldContext,
  step: 1 | 0 | -1,
): boolean {
  const children = childPositions(tr.doc.nodeAt(listPos)!, listPos)
  // The other rows are their own stops, but the first one is swapped for its date text, one level
  // deeper at listPos + 2. A step past either end reads undefined, so there is no stop to move to.
  const followUpStops = children.with(0, listPos + 2)
  return moveToStop(tr, followUpStops[children.indexOf(rowPos) + step])
}

/**
 * From the interval, step 0 leads to the stop of its own row, the date text. From any other place,
 * -1 leads to the row before.
 */
const back = (tr: Transaction, context: FollowUpFieldContext) =>
  moveByStop(tr, context, context.field === 'interval' ? 0 : -1)

export const followUpKeymap = fieldKeymap('followUpKeymap', followUpFieldAt, {
  enter: (tr, context) => moveByStop(tr, context, 1) || exitBlockBelow(tr, context),
  tab: (tr, context) => moveByStop(tr, context, 1),
  shiftTab: back,
  backspaceAtStart(tr, context) {
    const previous = tr.doc.resolve(context.rowPos).nodeBefore
    // True only in the first field below the date row, and only if the interval holds text. The
    // caret then goes to the interval, the nearest text before it; an empty interval is skipped in
    // favour of the date text.
    const afterInterval = previous?.type.name === 'followUpDateRow' && previous.lastChild?.content.size
    return afterInterval ? moveToStop(tr, intervalPosOf(tr, context.listPos + 1)) : back(tr, context)
  },
})
