/*
 * Declares the nodes of an admission block: a field, the procedure line, then one or more further
 * fields. The line holds at least one procedure slot, and a slot carries its name as text and its
 * codes as attributes. Procedures suggested for the block are kept in an attribute of the block
 * itself.
 */
import { mergeAttributes } from '@tiptap/core'
import { ipAdmissionFieldLabel, ipProcedureLineMarkdown } from '@/features/note/sections'
import { reactNodeView } from '../../node-views/react-node-view'
import {
  hiddenFieldsAttribute,
  jsonArrayDataAttr,
  jsonDataAttr,
  stringDataAttr,
} from '../../schema/attributes'
import { divNode, labelledFieldNode } from '../../schema/div-node'
import { writesChildren, writesText } from '../../schema/markdown-rules'
import { IpAdmissionView, IpProcedureLineView } from './views'

/**
 * Code elsewhere counts on this order: adding suggested procedures takes the block's second child
 * as the line.
 */
export const ipAdmissionNodes = [
  divNode({
    name: 'ipAdmission',
    className: 'ip-admission',
    group: 'block',
    content: 'ipAdmissionField ipProcedureLine ipAdmissionField+',
    isolating: true,
    attributes: {
      ...hiddenFieldsAttribute,
      ...jsonArrayDataAttr('suggestedProcedures', 'data-suggested-procedures'),
    },
    markdown: writesChildren,
    addNodeView: reactNodeView(IpAdmissionView, { ownsEventsIn: '.ip-suggested-procedures' }),
  }),
  labelledFieldNode('ipAdmissionField', 'ip-admission-field', ipAdmissionFieldLabel),
  divNode({
    name: 'ipProcedureLine',
    className: 'ip-procedure-line',
    content: 'ipProcedure+',
    markdown: writesText(ipProcedureLineMarkdown),
    addNodeView: reactNodeView(IpProcedureLineView),
  }),
  divNode({
    name: 'ipProcedure',
    className: 'ip-procedure',
    content: 'text*',
    marks: '',
    attributes: {
      ...stringDataAttr('data-procedure-id', 'procedureId'),
      ...jsonDataAttr('data-meta', 'meta', {}),
    },
    parseHTML: () => [
      {
        tag: 'div.ip-procedure',
        // Reading from the inner span keeps the separating dot out of the name. HTML without that
        // span is read from the whole element.
        contentElement: (element) => element.querySelector<HTMLElement>('span.ip-procedure-text') ?? element,
      },
    ],
    // The 0 marks where the text goes; the dot stands outside it and cannot be edited.
    renderHTML: ({ HTMLAttributes }) => [
      'div',
      mergeAttributes(HTMLAttributes, { class: 'ip-procedure' }),
      ['span', { class: 'ip-procedure-text' }, 0],
      ['span', { class: 'ip-procedure-dot', contenteditable: 'false' }, '·'],
    ],
  }),
]
