import { mergeAttributes, Node } from '@tiptap/core'
import { cellText } from '@/features/note/blocks'
import { CONTROLS, reactNodeView } from '../../node-views/react-node-view'
import { stringDataAttr } from '../../schema/attributes'
import { divNode } from '../../schema/div-node'
import { markdownStorage, writeLabelledLine, writesChildren } from '../../schema/markdown-rules'
import { KvItemView } from './kv-item-view'

export const kvList = Node.create({
  name: 'kvList',
  group: 'block',
  content: 'kvItem+',
  defining: true,
  parseHTML: () => [{ tag: 'dl.kv-list' }],
  renderHTML: ({ HTMLAttributes }) => ['dl', mergeAttributes(HTMLAttributes, { class: 'kv-list' }), 0],
  addStorage: markdownStorage(writesChildren),
  // On screen the items are fields, not terms and definitions, which a screen reader expects in a <dl>
  addNodeView: () => () => {
    const dom = Object.assign(document.createElement('div'), { className: 'kv-list' })
    return { dom, contentDOM: dom }
  },
})

export const kvItem = divNode({
  name: 'kvItem',
  className: 'kv-item',
  group: 'block',
  content: 'inline*',
  // The line that Enter starts needs a label of its own
  attributes: { keyName: { ...stringDataAttr('data-key-name', 'keyName').keyName, keepOnSplit: false } },
  markdown: (state, node) => writeLabelledLine(state, node, cellText(node.attrs.keyName)),
  addNodeView: reactNodeView(KvItemView, {
    ownsEventsIn: CONTROLS,
    contentDeps: (node) => [node.content.size === 0],
  }),
})
