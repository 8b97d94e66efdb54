import { getSchema, type JSONContent } from '@tiptap/core'
import { DOMParser, type Schema } from '@tiptap/pm/model'
import { emptyParagraph, markdownToHtml, noteMarkdownToJson } from '@/features/note/sections'
import { buildDefaultEditorExtensions } from '../schema/standard-extensions'
import { parseInertHtml, sanitizeNoteHtml } from './sanitize-html'

let defaultSchema: Schema | undefined

/** Converts external HTML to a document of standard blocks, which fit into any editor. */
export function htmlToEditorJson(html: string): JSONContent {
  defaultSchema ??= getSchema(buildDefaultEditorExtensions())
  const body = parseInertHtml(sanitizeNoteHtml(html))
  markTaskLists(body)
  return DOMParser.fromSchema(defaultSchema).parse(body).toJSON() as JSONContent
}

/** Converts external markdown, sanitised like external HTML. */
export const markdownToEditorJson = (markdown: string) => htmlToEditorJson(markdownToHtml(markdown))

/** A note's own markdown, which keeps all its links. */
export function storedMarkdownToJson(markdown = ''): JSONContent {
  const content = noteMarkdownToJson(markdown)?.content ?? [
    { type: 'paragraph', content: [{ type: 'text', text: markdown }] },
  ]
  return { type: 'doc', content: content.length ? content : [emptyParagraph()] }
}

/** Markdown writes a checklist as list items that begin with a checkbox. */
function markTaskLists(body: Element): void {
  for (const list of body.querySelectorAll('ul')) {
    const items = [...list.children].map((item) => ({
      item,
      box: item.querySelector('input[type="checkbox"]'),
    }))
    if (!items.length || items.some(({ item, box }) => box?.closest('li') !== item)) continue
    list.setAttribute('data-type', 'taskList')
    for (const { item, box } of items) {
      item.setAttribute('data-type', 'taskItem')
      item.setAttribute('data-checked', String(box?.hasAttribute('checked')))
      box?.remove()
    }
  }
}
