import { mergeAttributes } from '@tiptap/core'
import { ipAdmissionFieldLabel, ipProcedureLineMarkdown } from '@/features/note/sections'
import {
  hiddenFieldsAttribute,
  jsonArrayDataAttr,
  jsonDataAttr,
  stringDataAttr,
} from '../../schema/attributes'
import { divNode, labelledFieldNode } from '../../schema/div-node'
import { writesChildren, writesText } from '../../schema/markdown-rules'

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
  }),
  labelledFieldNode('ipAdmissionField', 'ip-admission-field', ipAdmissionFieldLabel),
  divNode({
    name: 'ipProcedureLine',
    className: 'ip-procedure-line',
    content: 'ipProcedure+',
    markdown: writesText(ipProcedureLineMarkdown),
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
        contentElement: (element) => element.querySelector<HTMLElement>('span.ip-procedure-text') ?? element,
      },
    ],
    renderHTML: ({ HTMLAttributes }) => [
      'div',
      mergeAttributes(HTMLAttributes, { class: 'ip-procedure' }),
      ['span', { class: 'ip-procedure-text' }, 0],
      ['span', { class: 'ip-procedure-dot', contenteditable: 'false' }, '·'],
    ],
  }),
]
