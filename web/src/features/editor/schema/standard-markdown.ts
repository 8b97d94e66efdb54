// Replacements for the standard tiptap-markdown rules that change or lose a note's text.

import type { Node } from '@tiptap/pm/model'
import { TableMap } from '@tiptap/pm/tables'
import { isPlainMarkdown, pipeTable } from '@/features/note/sections'
import type { MarkdownRule, MarkdownState } from './markdown-rules'

/** Escapes only a paragraph that would be read as markup, so that "-2.50 DS" and "SpO2 <92%" stay as they are. */
export const writeText: MarkdownRule = (state, node, parent, index) => {
  const text = node.text ?? ''
  if (isPlainMarkdown(parent.textBetween(0, parent.content.size, '', '\n'))) return state.text(text, false)
  if (parent.maybeChild(index - 1)?.type.name === 'hardBreak')
    (state as MarkdownState & { atBlockStart: boolean }).atBlockStart = true
  for (const part of text.split(/(?=<[a-z/!?]|&#?\w+;)/i)) {
    if (/^(<[a-z/!?]|&#?\w+;)/i.test(part)) state.write('\\')
    state.text(part)
  }
}

/** A break that doesn't show in the copied text. One at the end of a paragraph has no effect. */
export const writeHardBreak: MarkdownRule = (state, node, parent, index) => {
  if (parent.children.slice(index + 1).every(({ type }) => type === node.type)) return
  state.write((state as MarkdownState & { inTable: boolean }).inTable ? '<br>' : '  \n')
}

/** Always a pipe table. A merged cell's text goes into its first slot, and the others stay blank. */
export const writeTable: MarkdownRule = (state, table) => {
  const { map, width, height } = TableMap.get(table)
  const slots = map.map((position, index) => {
    const cell = position && map.indexOf(position) === index ? table.nodeAt(position) : null
    return cell ? cellMarkdown(state, cell) : ''
  })
  const rows = Array.from({ length: height }, (_, row) => slots.slice(row * width, (row + 1) * width))
  state.text(pipeTable(rows), false)
  state.closeBlock(table)
}

/** The serialiser has no public way to render a node into a string of its own. */
function cellMarkdown(state: MarkdownState, cell: Node): string {
  type Internals = MarkdownState & { nodes: unknown; marks: unknown; out: string; inTable: boolean }
  const { constructor, nodes, marks, options } = state as Internals
  const inner = new (constructor as new (...settings: unknown[]) => Internals)(nodes, marks, options)
  inner.inTable = true
  inner.renderContent(cell)
  return inner.out
}
