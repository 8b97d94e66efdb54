import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { Decoration } from '@tiptap/pm/view'
import { formatShortDate, isoFromInterval, isoFromTypedDate, parseIsoDate } from '@/features/note/blocks'
import { replaceNodeText } from '../../editing/transactions'
import { contextAtCaret } from '../shared/field-keymap'
import { decorationExtension, fixUpExtension } from '../shared/plugins'
import { walkInto } from '../shared/view-node'
import { followUpFieldAt, followUpKeymap, isoDateOf, setIsoDate, type FollowUpFieldContext } from './fields'
import { followUpNodes } from './nodes'
import { followUpSuggestions } from './suggestions'
import '../shared/blocks.css'
import './follow-up.css'

const followUpDecorations = decorationExtension('followUpDecorations', ({ doc, selection }, editable) => {
  const decorations: Decoration[] = []
  walkInto(doc, ['sectionBlock', 'followUp', 'followUpDateRow'], (node, pos) => {
    const isDate = node.type.name === 'followUpDateText'
    if (node.content.size || !(isDate || node.type.name === 'followUpInterval')) return
    const decorate = (attrs: Record<string, string>) =>
      decorations.push(Decoration.node(pos, pos + node.nodeSize, attrs))
    // An interval in words stands alone, without a date
    const canBeMissing = !isDate || !!doc.nodeAt(pos + node.nodeSize)?.content.size
    if (canBeMissing && selection.head !== pos + 1) decorate({ class: 'follow-up-hidden' })
    else if (isDate && editable) decorate({ class: 'follow-up-empty', 'data-placeholder': '2 days' })
  })
  return decorations
})

/** Undo restores all parts of a date by itself. */
const editedDocument = (tr: Transaction) => tr.docChanged && !isHistoryTransaction(tr)

/** Keeps `isoDate` in sync with the date being typed, and the date with the interval being typed. */
const followUpDateSync = fixUpExtension('followUpDateSync', editedDocument, (tr, before) => {
  const context = contextAtCaret(tr, followUpFieldAt)
  const previous = followUpFieldAt(before.selection.$from)
  // The caret may only be resting here while something else changes
  if (!context || previous?.fieldNode === context.fieldNode) return
  if (context.field === 'date') syncWithDateText(tr, context)
  if (context.field === 'interval' && previous?.field === 'interval')
    syncWithInterval(tr, context, previous.fieldNode)
})

function syncWithDateText(tr: Transaction, { rowPos, fieldPos, fieldNode }: FollowUpFieldContext): void {
  const text = fieldNode.textContent
  const isoDate = isoDateOf(tr.doc.nodeAt(rowPos))
  const date = parseIsoDate(isoDate)
  // A chosen date keeps the phrase that it came from
  if (date && text === formatShortDate(date)) return
  const typedIsoDate = isoFromTypedDate(isoDate, text)
  setIsoDate(tr, rowPos, typedIsoDate, '')
  // "Tue, 12 Mar 24" was changed to "Tue, 13 Mar 24", which is a Wednesday
  const typedDate = parseIsoDate(typedIsoDate)
  const [weekday, day] = typedDate ? formatShortDate(typedDate).split(',') : []
  if (day && text.slice(3) === `,${day}`) tr.insertText(weekday!, fieldPos + 1, fieldPos + 4)
}

/** Half-typed texts in place of an interval that the date came from. */
const rewrittenIntervals = new WeakSet<Node>()

function syncWithInterval(tr: Transaction, { rowPos, fieldNode }: FollowUpFieldContext, previous: Node) {
  const interval = fieldNode.textContent
  const isoDate = isoFromInterval(isoDateOf(tr.doc.nodeAt(rowPos)), interval)
  const previousIsoDate = isoFromInterval(isoDate, previous.textContent)
  if (!isoDate) {
    // Other words beside a date are a remark, such as "with reports"
    if (!interval || !(previousIsoDate || rewrittenIntervals.has(previous))) return
    rewrittenIntervals.add(fieldNode)
    // Half of a phrase is left while it is being rewritten
    if (interval.length < previous.textContent.length) return
  } else if (isoDate === previousIsoDate) return
  const date = parseIsoDate(isoDate)
  tr.setNodeAttribute(rowPos, 'isoDate', isoDate)
  replaceNodeText(tr, rowPos + 1, date ? formatShortDate(date) : '')
}

export const followUpExtensions = [
  ...followUpNodes,
  followUpKeymap,
  followUpSuggestions,
  followUpDecorations,
  followUpDateSync,
]
