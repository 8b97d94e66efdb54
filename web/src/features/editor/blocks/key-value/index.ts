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

/** Joining two values would drop the second one's label. An item that left the list would be published elsewhere. */
function staysInValue({ state: { selection } }: Editor, direction: -1 | 1): boolean {
  const { empty, $from } = selection
  const edge = direction < 0 ? 0 : $from.parent.content.size
  if (!empty || $from.parent.type.name !== 'kvItem' || $from.parentOffset !== edge) return false
  const neighbour = $from.node(-1).maybeChild($from.index(-1) + direction)
  if (!neighbour) return true
  const second = direction < 0 ? $from.parent : neighbour
  return second.content.size > 0 || (direction > 0 && !!cellText(second.attrs.keyName))
}

/** The editor's own Enter takes an empty item out of the list. */
function addItemAfterEmpty({ state: { selection }, commands }: Editor): boolean {
  const { parent } = selection.$from
  return selection.empty && parent.type.name === 'kvItem' && !parent.content.size && commands.splitBlock()
}

export const kvItem = divNode({
  name: 'kvItem',
  className: 'kv-item',
  group: 'block',
  content: 'inline*',
  // The line that Enter starts needs a label of its own
  attributes: { keyName: { ...stringDataAttr('data-key-name', 'keyName').keyName, keepOnSplit: false } },
  addKeyboardShortcuts: () => ({
    Backspace: ({ editor }) => staysInValue(editor, -1),
    Delete: ({ editor }) => staysInValue(editor, 1),
    Enter: ({ editor }) => addItemAfterEmpty(editor),
  }),
  markdown: (state, node) => writeLabelledLine(state, node, cellText(node.attrs.keyName)),
  addNodeView: reactNodeView(KvItemView, {
    ownsEventsIn: CONTROLS,
    contentDeps: (node) => [node.content.size === 0],
  }),
})
