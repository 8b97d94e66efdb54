import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Transaction } from '@tiptap/pm/state'
import { Decoration } from '@tiptap/pm/view'
import { formatShortDate, isoFromTypedDate, parseIsoDate } from '@/features/note/blocks'
import { contextAtCaret } from '../shared/field-keymap'
import { decorationExtension, fixUpExtension } from '../shared/plugins'
import { walkInto } from '../shared/view-node'
import { followUpDateAt, followUpKeymap, isoDateOf, setIsoDate } from './fields'
import { followUpIntervalSync } from './interval-sync'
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

/** Keeps `isoDate` in sync with the date being typed. */
const followUpDateSync = fixUpExtension('followUpDateSync', editedDocument, (tr, before) => {
  const context = contextAtCaret(tr, followUpDateAt)
  // The caret may only be resting here while something else changes
  if (!context || before.selection.$from.parent === context.fieldNode) return
  const { rowPos, fieldPos, fieldNode } = context
  const text = fieldNode.textContent
  const isoDate = isoDateOf(tr.doc.nodeAt(rowPos))
  const date = parseIsoDate(isoDate)
  // A chosen date keeps the phrase that it came from
  if (date && text === formatShortDate(date)) return
  const typedIsoDate = isoFromTypedDate(isoDate, text)
  setIsoDate(tr, rowPos, typedIsoDate, '')
  // When only the day or the year was changed, the weekday follows
  const typedDate = parseIsoDate(typedIsoDate)
  if (typedDate && /^(sun|mon|tue|wed|thu|fri|sat),/i.test(text))
    tr.insertText(formatShortDate(typedDate).slice(0, 3), fieldPos + 1, fieldPos + 4)
})

export const followUpExtensions = [
  ...followUpNodes,
  followUpKeymap,
  followUpSuggestions,
  followUpDecorations,
  followUpDateSync,
  followUpIntervalSync,
]
