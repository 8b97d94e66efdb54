import { mergeAttributes, Node, type Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import type { Transaction } from '@tiptap/pm/state'
import { cellText } from '@/features/note/blocks'
import { moveCaretToNodeEnd, selectNodeText } from '../../editing/transactions'
import { CONTROLS, reactNodeView } from '../../node-views/react-node-view'
import { stringDataAttr } from '../../schema/attributes'
import { divNode } from '../../schema/div-node'
import { markdownStorage, writeLabelledLine, writesChildren } from '../../schema/markdown-rules'
import { runFieldAction } from '../shared/field-keymap'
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

/**
 * The focus leaves with an emptied item, and the next letter brings both back. A value that is cleared to be typed anew would
 * otherwise go into the one above.
 */
function removeEmptied(editor: Editor): boolean {
  const { doc, selection } = editor.state
  const item = selection.$from.parent
  if (!selection.empty || item.type.name !== 'kvItem' || item.content.size) return false
  const $item = doc.resolve(selection.$from.before())
  // Blank items go one after the other
  if (!cellText(item.attrs.keyName) || !$item.nodeBefore?.content.size) return false
  runFieldAction(editor, $item.pos, (tr, pos) => {
    tr.delete(pos, pos + item.nodeSize)
    return { pos, placeCaret }
  })
  function placeCaret(tr: Transaction, pos: number) {
    // An undo may have brought the item back
    if (tr.doc.nodeAt(pos)?.attrs.keyName !== item.attrs.keyName) tr.insert(pos, item)
    moveCaretToNodeEnd(tr, pos)
  }
  return true
}

/** Tab goes on to the next value, as in a form, unless its label is blank. Shift+Tab from below leads to the labels. */
function goToValue({ state, view }: Editor, direction: -1 | 1): boolean {
  const { $from, $to } = state.selection
  if (!$from.sameParent($to) || $from.parent.type.name !== 'kvItem') return false
  const list = $from.node(-1)
  let next = list.maybeChild($from.index(-1) + direction)
  let pos = direction > 0 ? $from.after() : $from.before() - (next?.nodeSize ?? 0)
  if (!next && direction > 0) {
    // The last value is followed by the first of a list below, not by that section's title
    const below = state.doc.nodeAt($from.after(1))?.firstChild
    next = below?.type === list.type ? below.firstChild : null
    pos = $from.after(1) + 2
  }
  if (!next || !cellText(next.attrs.keyName)) return false
  const tr = closeHistory(state.tr)
  selectNodeText(tr, pos)
  view.dispatch(tr.scrollIntoView())
  return true
}

/** Enter goes on to a blank value below, too. A new line would push it down. */
function goToBlankValue(editor: Editor): boolean {
  const { empty, $from, $to } = editor.state.selection
  const isAtEnd = $from.sameParent($to) && $to.parentOffset === $to.parent.content.size
  if (!isAtEnd || $from.parent.type.name !== 'kvItem') return false
  // Tab selects a value, which the new line would replace
  if (!empty) editor.commands.setTextSelection($to.pos)
  return $from.node(-1).maybeChild($from.indexAfter(-1))?.content.size === 0 && goToValue(editor, 1)
}

/** The line that Enter starts has none yet. */
function goToBlankLabel({ state: { selection }, view }: Editor): boolean {
  const { parent } = selection.$from
  if (parent.type.name !== 'kvItem' || cellText(parent.attrs.keyName)) return false
  const item = view.nodeDOM(selection.$from.before()) as HTMLElement
  item.querySelector('input')?.focus()
  return true
}

/** The editor's own Enter takes an empty item out of the list. */
function addItemAfterEmpty({ state, view, commands }: Editor): boolean {
  const { empty, $from } = state.selection
  const { type, content, attrs } = $from.parent
  if (!empty || type.name !== 'kvItem' || content.size) return false
  const list = $from.node(-1)
  const isLast = list.childCount > 1 && $from.indexAfter(-1) === list.childCount
  if ($from.depth > 2 || cellText(attrs.keyName) || !isLast) return commands.splitBlock()
  // Outside a section, the text goes on below the values
  const tr = state.tr.insert($from.after(-1), state.schema.node('paragraph'))
  moveCaretToNodeEnd(tr, $from.after(-1))
  view.dispatch(tr.delete($from.before(), $from.after()).scrollIntoView())
  return true
}

export const kvItem = divNode({
  name: 'kvItem',
  className: 'kv-item',
  group: 'block',
  content: 'inline*',
  // The line that Enter starts needs a label of its own
  attributes: { keyName: { ...stringDataAttr('data-key-name', 'keyName').keyName, keepOnSplit: false } },
  addKeyboardShortcuts: () => ({
    Backspace: ({ editor }) => staysInValue(editor, -1) || removeEmptied(editor),
    Delete: ({ editor }) => staysInValue(editor, 1),
    Enter: ({ editor }) => goToBlankValue(editor) || addItemAfterEmpty(editor),
    Tab: ({ editor }) => goToValue(editor, 1),
    'Shift-Tab': ({ editor }) => goToBlankLabel(editor) || goToValue(editor, -1),
  }),
  markdown: (state, node) => writeLabelledLine(state, node, cellText(node.attrs.keyName)),
  addNodeView: reactNodeView(KvItemView, {
    ownsEventsIn: CONTROLS,
    contentDeps: (node) => [node.content.size === 0],
  }),
})
