// Replacements for the two standard tiptap-markdown rules that change or lose a note's text.

import type { Node } from '@tiptap/pm/model'
import { TableMap } from '@tiptap/pm/tables'
import { pipeTable } from '@/features/note/sections'
import type { MarkdownRule, MarkdownState } from './markdown-rules'

/** Escapes only what would be read as a tag or an entity, so that "SpO2 <92%" stays as it is. */
export const writeText: MarkdownRule = (state, node) => {
  const parts = (node.text ?? '').split(/(?=<[a-z/!?]|&#?\w+;)/i)
  for (const part of parts) {
    if (/^(<[a-z/!?]|&#?\w+;)/i.test(part)) state.write('\\')
    state.text(part)
  }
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
