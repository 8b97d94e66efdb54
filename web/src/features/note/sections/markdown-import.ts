import type { JSONContent } from '@tiptap/core'
import { Marked } from 'marked'
import { htmlToBlocks } from './html-import'

/** A "<" that opens no tag the note has a use for, as in "<none reported>": that is text, and must not vanish. */
const strayBracket =
  /<(?!\/?(p|div|span|br|hr|h[1-6]|ul|ol|li|blockquote|pre|table|thead|tbody|t[rhd]|a|b|strong|i|em|u|s|del|code|mark|sub|sup)(\s+[\w-]+=("[^"]*"|'[^']*'|\w+))*\s*\/?>)/gi

const converter = new Marked({
  gfm: true,
  // `false` leaves the text to the standard rule, `undefined` says that it is no markup
  tokenizer: {
    // "[Plan]: rest" is no link's definition, which would leave no trace
    def: () => undefined,
    // "5~10 mg, then 20~30 mg" strikes nothing out
    del: (source) => (source.startsWith('~~') ? false : undefined),
    // "5*10^9/L and 200*10^9/L" keeps its stars
    emStrong: (source, _masked, before = '') =>
      /^\d\*\d/.test(before + source.slice(0, 2)) ? undefined : false,
  },
  renderer: { html: ({ text }) => text.replace(strayBracket, '&lt;') },
})

interface MarkdownImportOptions {
  /** Keeps single line breaks, which markdown turns into spaces. */
  breaks?: boolean
}

/** The result is not sanitised: parse it inertly, never assign it to `innerHTML`. */
export function markdownToHtml(markdown: string, { breaks = false }: MarkdownImportOptions = {}): string {
  return converter.parse(markdown, { async: false, breaks })
}

/** Nothing when the markdown cannot be read: callers fall back to the plain text. */
export function noteMarkdownToJson(
  markdown: string,
  options?: MarkdownImportOptions,
): JSONContent | undefined {
  return importHtml(() => markdownToHtml(markdown, options))
}

/** Bold, links and the like only: a value such as "> 90 %" or "+ ve" starts no quote and no list. */
export function inlineMarkdownToJson(markdown: string): JSONContent[] | undefined {
  const lines = markdown.replace(/\n\s*\n/g, '\n')
  const blocks = importHtml(() => converter.parseInline(lines, { async: false, breaks: true }))?.content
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
