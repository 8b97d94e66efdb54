import type { JSONContent } from '@tiptap/core'
import { SIGNED_VALUE } from '../../blocks'
import { noteMarkdownToJson } from '../markdown-import'
import { textBlock } from '../nodes'
import { listOrEmpty, trimmedText } from '../payload'
import type { SectionPayload } from '../section'

/** The items' texts, without a bullet of their own. */
export function listItems(payload: SectionPayload): string[] {
  return listOrEmpty(payload.items)
    .map(trimmedText)
    .map((item) => (SIGNED_VALUE.test(item) ? item : item.replace(/^[-*]\s+/, '')))
}

export function buildBulletList(payload: SectionPayload): JSONContent {
  const items = listItems(payload)
  const content = (items.length ? items : ['']).map((item) => ({
    type: 'listItem',
    content: itemToParagraph(item),
  }))
  return { type: 'bulletList', content }
}

/** The item's paragraph, and whatever follows it in the item, such as a nested list. */
function itemToParagraph(item: string): JSONContent[] {
  const blocks = /[*_~[`]|\n\n(-|\d+\.) /.test(item) ? noteMarkdownToJson(item)?.content : undefined
  return blocks?.[0]?.type === 'paragraph' ? blocks : [textBlock('paragraph', item)]
}

export function listMarkdown(payload: SectionPayload): string {
  return listItems(payload)
    .map((item) => `- ${item}`)
    .join('\n')
}
