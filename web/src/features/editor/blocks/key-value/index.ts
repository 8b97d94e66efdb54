import { mergeAttributes, Node, type Editor } from '@tiptap/core'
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

/** Joining two values would drop the second one's label. */
function stopAtFilledValue({ state: { selection } }: Editor, direction: -1 | 1): boolean {
  const { empty, $from } = selection
  const edge = direction < 0 ? 0 : $from.parent.content.size
  if (!empty || $from.parent.type.name !== 'kvItem' || $from.parentOffset !== edge) return false
  const second = direction < 0 ? $from.parent : $from.node(-1).maybeChild($from.index(-1) + 1)
  return !!second && (second.content.size > 0 || (direction > 0 && !!cellText(second.attrs.keyName)))
}

export const kvItem = divNode({
  name: 'kvItem',
  className: 'kv-item',
  group: 'block',
  content: 'inline*',
  // The line that Enter starts needs a label of its own
  attributes: { keyName: { ...stringDataAttr('data-key-name', 'keyName').keyName, keepOnSplit: false } },
  addKeyboardShortcuts: () => ({
    Backspace: ({ editor }) => stopAtFilledValue(editor, -1),
    Delete: ({ editor }) => stopAtFilledValue(editor, 1),
  }),
  markdown: (state, node) => writeLabelledLine(state, node, cellText(node.attrs.keyName)),
  addNodeView: reactNodeView(KvItemView, {
    ownsEventsIn: CONTROLS,
    contentDeps: (node) => [node.content.size === 0],
  }),
})
