/*
 * Declares the nodes of a follow-up block: one date row, then any number of labelled fields. The
 * row holds the date text first and the interval second, and the date itself sits in the row's
 * `isoDate` attribute.
 */
import { followUpDateRowMarkdown, followUpFieldLabel } from '@/features/note/sections'
import { reactNodeView } from '../../node-views/react-node-view'
import { hiddenFieldsAttribute, stringDataAttr } from '../../schema/attributes'
import { divNode, labelledFieldNode, plainTextNode } from '../../schema/div-node'
import { writesChildren, writesText } from '../../schema/markdown-rules'
import { FollowUpDateRowView } from './date-row-view'

/**
 * The order within the row matters: the interval sync reads the date as first child and the
 * interval as last.
 */
export const followUpNodes = [
  divNode({
    name: 'followUp',
    className: 'follow-up',
    group: 'block',
    content: 'followUpDateRow followUpField*',
    isolating: true,
    attributes: hiddenFieldsAttribute,
    markdown: writesChildren,
  }),
  divNode({
    name: 'followUpDateRow',
    className: 'follow-up-date-row',
    content: 'followUpDateText followUpInterval',
    attributes: stringDataAttr('data-iso-date', 'isoDate'),
    markdown: writesText(followUpDateRowMarkdown),
    addNodeView: reactNodeView(FollowUpDateRowView, { ownsEventsIn: '.follow-up-actions' }),
  }),
  plainTextNode('followUpDateText', 'follow-up-date'),
  plainTextNode('followUpInterval', 'follow-up-interval'),
  labelledFieldNode('followUpField', 'follow-up-field', followUpFieldLabel),
]
