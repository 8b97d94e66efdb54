/*
 * Defines two editor nodes: a table block that holds one or more vital cards, and the card itself,
 * whose reading lives entirely in attributes. The table carries the markdown rule for the pair,
 * and each node is drawn by its own React view.
 */
import { vitalTableMarkdown } from '@/features/note/sections'
import { reactNodeView } from '../../node-views/react-node-view'
import { stringDataAttr } from '../../schema/attributes'
import { divNode } from '../../schema/div-node'
import { writesText } from '../../schema/markdown-rules'
import { VitalRowView, VitalTableView } from './views'

export const vitalTable = divNode({
  name: 'vitalTable',
  className: 'vital-table',
  group: 'block',
  content: 'vitalRow+',
  isolating: true,
  selectable: false,
  attributes: stringDataAttr('data-section-key', 'sectionKey'),
  markdown: writesText(vitalTableMarkdown),
  addNodeView: reactNodeView(VitalTableView, { ownsEventsIn: '.vital-table' }),
})

/**
 * Being an atom, a row has no inner content and takes up one document position, which addVital
 * relies on when it works out where a row starts.
 */
export const vitalRow = divNode({
  name: 'vitalRow',
  className: 'vital-row',
  group: 'block',
  atom: true,
  selectable: false,
  draggable: false,
  attributes: {
    ...stringDataAttr('data-vital-name', 'vital_name'),
    ...stringDataAttr('data-value', 'value'),
    ...stringDataAttr('data-unit', 'unit'),
    ...stringDataAttr('data-normal-range', 'normal_range'),
    ...stringDataAttr('data-notes', 'notes'),
    ...stringDataAttr('data-vital-id', 'vital_id', '', { omitEmpty: true }),
  },
  addNodeView: reactNodeView(VitalRowView, { ownsEventsIn: '.vital-row' }),
})
