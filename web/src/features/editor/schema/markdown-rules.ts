// A node type's markdown rule goes into its storage, where tiptap-markdown looks for it.

import type { JSONContent } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { MarkdownNodeSpec } from 'tiptap-markdown'

export type MarkdownState = Parameters<MarkdownNodeSpec['serialize']>[0]

export type MarkdownRule = (state: MarkdownState, node: Node, parent: Node, index: number) => void

export const markdownStorage = (serialize: MarkdownRule) => () => ({ markdown: { serialize } })

/** For nodes that their parent serialises. */
export const writesNothing: MarkdownRule = () => {}

export const writesChildren: MarkdownRule = (state, node) => {
  state.renderContent(node)
  state.closeBlock(node)
}

/** Writes ready-made markdown as one block. */
export const writesText =
  (markdownOf: (node: JSONContent) => string): MarkdownRule =>
  (state, node) => {
    const text = markdownOf(node.toJSON() as JSONContent)
    if (!text) return
    state.text(text, false)
    state.closeBlock(node)
  }

export function writeLabelledLine(state: MarkdownState, node: Node, label: string): void {
  if (label.trim()) state.write(`**${label.trim()}**: `)
  state.renderInline(node, !label.trim())
  state.closeBlock(node)
}
