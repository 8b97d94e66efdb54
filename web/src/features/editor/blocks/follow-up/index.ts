import { Decoration } from '@tiptap/pm/view'
import { formatShortDate, isoFromTypedDate, parseIsoDate } from '@/features/note/blocks'
import { contextAtCaret } from '../shared/field-keymap'
import { changedDocument, decorationExtension, fixUpExtension } from '../shared/plugins'
import { walkInto } from '../shared/view-node'
import { followUpDateAt, followUpKeymap, isoDateOf, setIsoDate } from './fields'
import { followUpNodes } from './nodes'
import { followUpSuggestions } from './suggestions'
import '../shared/blocks.css'
import './follow-up.css'

const followUpDecorations = decorationExtension('followUpDecorations', ({ doc, selection }, editable) => {
  const decorations: Decoration[] = []
  walkInto(doc, ['sectionBlock', 'followUp', 'followUpDateRow'], (node, pos) => {
    if (node.content.size) return
    const decorate = (attrs: Record<string, string>) =>
      decorations.push(Decoration.node(pos, pos + node.nodeSize, attrs))
    if (node.type.name === 'followUpDateText' && editable)
      decorate({ class: 'follow-up-empty', 'data-placeholder': '2 days' })
    if (node.type.name === 'followUpInterval' && selection.head !== pos + 1)
      decorate({ class: 'follow-up-hidden' })
  })
  return decorations
})

/** Keeps `isoDate` in sync with the date being typed. */
const followUpDateSync = fixUpExtension('followUpDateSync', changedDocument, (tr, before) => {
  const context = contextAtCaret(tr, followUpDateAt)
  if (!context) return
  const text = context.fieldNode.textContent
  const isoDate = isoDateOf(tr.doc.nodeAt(context.rowPos))
  const date = parseIsoDate(isoDate)
  // A chosen date keeps the phrase that it came from
  if (date && text === formatShortDate(date)) return
  // The caret may only be resting here while something else changes
  if (contextAtCaret(before, followUpDateAt)?.fieldNode === context.fieldNode) return
  setIsoDate(tr, context.rowPos, isoFromTypedDate(isoDate, text), '')
})

export const followUpExtensions = [
  ...followUpNodes,
  followUpKeymap,
  followUpSuggestions,
  followUpDecorations,
  followUpDateSync,
]
