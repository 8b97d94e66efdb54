import type { JSONContent } from '@tiptap/core'
import { Marked, Tokenizer, type Tokens } from 'marked'
import { SIGNED_VALUE, WORD_CHAR_PATTERN } from '../blocks'
import { htmlToBlocks } from './html-import'
import { nodeText } from './nodes'

/** A "<" that doesn't open a supported tag, as in "<none reported>", is text and must not vanish. */
const strayBracket =
  /<(?!\/?(p|div|span|br|hr|h[1-6]|ul|ol|li|blockquote|pre|table|thead|tbody|t[rhd]|a|b|strong|i|em|u|s|del|code|mark|sub|sup)(\s+[\w-]+=("[^"]*"|'[^']*'|\w+))*\s*\/?>)/gi

/**
 * Whether a list would lose numbers of the text: the editor counts on from its first item, and an empty list is dropped.
 * Markdown may number every item with 1.
 */
function losesNumbers({ ordered, items }: Tokens.List): boolean {
  const [first = 0, ...others] = items.map(({ raw }) => Number.parseInt(raw))
  const isRenumbered = others.some(
    (number, index) => number !== first + index + 1 && (first !== 1 || number !== 1),
  )
  return ordered && (!first || isRenumbered || (!others.length && !items[0]?.text))
}

const filledWidth = (row: string) =>
  row
    .replace(/^ *\|/, '')
    .replace(/(?<!\\)[| ]+$/, '')
    .split(/(?<!\\)\|/).length

const converter = new Marked({
  gfm: true,
  // A line break in a paragraph is a single one in the note's markdown
  breaks: true,
  // `false` falls back to the standard rule; `undefined` means that the text is not markup
  tokenizer: {
    // "[Plan]: rest" is not a link definition, which would render as nothing
    def: () => undefined,
    heading(source) {
      // Right below a text, "# Supracondylar humerus" is a fracture
      const isBelowText = this.lexer.tokens.at(-1)?.type === 'paragraph'
      return SIGNED_VALUE.test(source) || (isBelowText && /^ *# /.test(source)) ? undefined : false
    },
    // A dash below "Allergies:" means "none", and doesn't make it a heading
    lheading: () => undefined,
    // "5~10 mg, then 20~30 mg" is not strikethrough
    del: (source) => (source.startsWith('~~') ? false : undefined),
    list(source) {
      const { inlineQueue } = this.lexer
      const queued = inlineQueue.length
      let list = SIGNED_VALUE.test(source) ? undefined : Tokenizer.prototype.list.call(this, source)
      // A value such as "- ve" ends the list, in which it would lose its sign
      const end = list?.items.findIndex(({ raw }) => SIGNED_VALUE.test(raw)) ?? -1
      if (list && end > 0) {
        inlineQueue.length = queued
        const above = list.items.slice(0, end).map(({ raw }) => raw)
        list = Tokenizer.prototype.list.call(this, above.join(''))
      }
      if (!list || !losesNumbers(list)) return list
      // Marked adds the lines to the paragraph above through the queue's last entry, which would be one of the list's
      inlineQueue.length = queued
      return undefined
    },
    // Marked drops the cells beyond the header's width
    table(source) {
      const table = Tokenizer.prototype.table.call(this, source)
      if (!table) return undefined
      const [header = '', rule = '', ...rows] = table.raw.split('\n')
      const lacking = Math.max(0, ...rows.map(filledWidth)) - table.header.length
      if (lacking <= 0) return table
      const widened = (row: string, cell: string) =>
        row.replace(/ *\|? *$/, `${` | ${cell}`.repeat(lacking)} |`)
      const wide = [widened(header, ''), widened(rule, '-'), ...rows].join('\n')
      return { ...(Tokenizer.prototype.table.call(this, wide) ?? table), raw: table.raw }
    },
    blockquote: (source) => (SIGNED_VALUE.test(source) ? undefined : false),
    // Beside a word, asterisks are literal, as in "500 mg*3 days*BD". What they enclose doesn't matter.
    emStrong(source, masked, before = '') {
      const token = Tokenizer.prototype.emStrong.call(this, source, masked, before)
      if (!token?.raw.startsWith('*')) return token
      const { type, raw } = token
      const isLiteral =
        type === 'em' ? WORD_CHAR_PATTERN.test(before + source.charAt(raw.length)) : /\p{N}/u.test(before)
      return isLiteral ? undefined : token
    },
  },
  renderer: { html: ({ text }) => text.replace(strayBracket, '&lt;') },
})

/** The result is not sanitised: parse it inertly, never assign it to `innerHTML`. */
export const markdownToHtml = (markdown: string): string => converter.parse(markdown, { async: false })

/** Undefined when the markdown cannot be parsed: callers fall back to the plain text. */
export const noteMarkdownToJson = (markdown: string): JSONContent | undefined =>
  importHtml(() => markdownToHtml(markdown))

const markupSign = /[`*\\~[\]_<&]|^\s*([-+>#=]|\d+[.)])/m

/** Whether a paragraph's text reads back as it is, and so needs no escapes. */
export function isPlainMarkdown(text: string): boolean {
  if (!markupSign.test(text)) return true
  const [block, ...others] = noteMarkdownToJson(text)?.content ?? []
  const words = (line: string) => line.replace(/\s+/g, ' ').trim()
  return block?.type === 'paragraph' && !others.length && words(nodeText(block)) === words(text)
}

/** Inline marks only: a value such as "> 90 %" or "+ ve" does not start a quote or a list. */
export function inlineMarkdownToJson(markdown: string): JSONContent[] | undefined {
  const lines = markdown.replace(/\n\s*\n/g, '\n')
  const blocks = importHtml(() => converter.parseInline(lines, { async: false }))?.content
  return blocks?.length === 1 && blocks[0]?.type === 'paragraph' ? blocks[0].content : undefined
}

function importHtml(render: () => string): JSONContent | undefined {
  try {
    return { type: 'doc', content: htmlToBlocks(render()) }
  } catch (error) {
    console.warn('[scribe-converters] generateJSON failed', error)
    return undefined
  }
}
