import type { Nodes, RootContent } from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'
import { gfmTableFromMarkdown } from 'mdast-util-gfm-table'
import { gfmTable } from 'micromark-extension-gfm-table'

type Syntax = ReturnType<typeof gfmTable>

export const WORD_CHAR_PATTERN = /[\p{L}\p{N}]/u
const STAR = 42

const isWordCode = (code: number | null) =>
  code !== null && code > 0 && WORD_CHAR_PATTERN.test(String.fromCharCode(code))

const clinicalText: Syntax = {
  // An indented line stays a paragraph, and "[Plan]: rest" stays visible.
  disable: { null: ['codeIndented', 'definition'] },
  text: {
    // The asterisk in "2*5 mg" means multiplication. Parsed as emphasis, two of them would vanish and leave
    // "25 mg".
    [STAR]: {
      tokenize(effects, ok, nok) {
        const { previous } = this
        return (star) => {
          if (!isWordCode(previous)) return nok(star)
          effects.enter('data')
          effects.consume(star)
          effects.exit('data')
          return (next) => (isWordCode(next) ? ok(next) : nok(next))
        }
      },
    },
  },
}

/** Only the tables from GFM: with strikethrough, "5~10 mg, then 20~30 mg" would lose its ranges. */
const extensions = [gfmTable(), clinicalText]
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
