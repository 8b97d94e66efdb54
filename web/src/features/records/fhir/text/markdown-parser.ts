import type { Nodes, RootContent } from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'
import { gfmTableFromMarkdown } from 'mdast-util-gfm-table'
import { gfmTable } from 'micromark-extension-gfm-table'
import { clinicalSyntax } from '@/features/note/blocks'

/** Only the tables from GFM: with strikethrough, "5~10 mg, then 20~30 mg" would lose its ranges. */
const extensions = [gfmTable(), clinicalSyntax]
const mdastExtensions = [gfmTableFromMarkdown()]

export const recordMarkdownParser = (markdown: string): RootContent[] =>
  fromMarkdown(markdown, { extensions, mdastExtensions }).children

/** The same syntax as a remark plugin, for react-markdown. */
export function remarkRecordSyntax(this: { data(): object }): void {
  Object.assign(this.data(), { micromarkExtensions: extensions, fromMarkdownExtensions: mdastExtensions })
}

export function nodeText(node: Nodes): string {
  if (node.type === 'break') return '\n'
  if ('value' in node) return node.value
  return 'children' in node ? node.children.map(nodeText).join('') : ''
}

/** Plain text that keeps the shape of lists, quotes and tables. */
export function markdownBlockText(block: RootContent): string {
  if (block.type === 'blockquote') return block.children.map(markdownBlockText).join('\n\n')
  if (block.type === 'table')
    return block.children.map((row) => row.children.map(nodeText).join(' | ')).join('\n')
  if (block.type !== 'list') return nodeText(block)
  const childText = (child: RootContent) =>
    child.type === 'list' ? markdownBlockText(child).replace(/^/gm, '  ') : markdownBlockText(child)
  return block.children
    .map((item, index) => {
      const marker = block.ordered ? `${(block.start ?? 1) + index}.` : '-'
      return `${marker} ${item.children.map(childText).join('\n')}`
    })
    .join('\n')
}
