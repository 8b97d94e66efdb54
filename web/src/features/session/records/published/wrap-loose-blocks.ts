import type { JSONContent } from '@tiptap/core'
import { blocksToMarkdown, emptyParagraph } from '@/features/note/sections'
import { childrenOf, isEmptyParagraph, textOf } from '../merge/nodes'

function toSection(group: JSONContent[], start: number, order: number): JSONContent {
  const blocks = group.filter((block) => !isEmptyParagraph(block))
  const heading = blocks[0]?.type === 'heading' ? blocks.shift() : undefined
  return {
    type: 'sectionBlock',
    attrs: {
      sectionKey: `loose:${start}`,
      displayName: textOf(heading).replace(/\s+/g, ' ').trim() || 'Additional notes',
      kind: 'NARRATIVE',
      order,
      statusState: 'ready',
      statusError: null,
      editedByUser: true,
    },
    content: blocks.length > 0 ? blocks : [emptyParagraph()],
  }
}

/** Puts each run of blocks outside the sections into a section of its own, so that it can be selected too. */
export function wrapLooseBlocks(document: JSONContent): JSONContent {
  const nodes = childrenOf(document)
  const content: JSONContent[] = []
  let start = 0
  for (let end = 0; end <= nodes.length; end++) {
    const node = nodes[end]
    if (node && node.type !== 'sectionBlock') continue
    const group = nodes.slice(start, end)
    // Judged by its markdown: a clinical table keeps its values in attributes and has no text.
    if (blocksToMarkdown(group)) content.push(toSection(group, start, content.length))
    if (node) content.push(node)
    start = end + 1
  }
  return content.length > 0 ? { ...document, content } : document
}
