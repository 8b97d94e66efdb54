/*
 * Shows key-value items as an editor list or as Markdown lines. Both go through itemsOf, which
 * brings entries of any shape to a pair of texts.
 */
import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { inlineMarkdownToJson } from '../markdown-import'
import { inlineBlock, textBlock } from '../nodes'
import { isBlank, listOrEmpty, textOf } from '../payload'
import type { SectionPayload } from '../section'

interface KeyValue {
  key: string
  value: string
}

/** An item that is not a key-value pair becomes a value without a key. */
function itemsOf(payload: SectionPayload): KeyValue[] {
  // One of the two keys is enough to count as a pair. Other entries are turned into text whole.
  return listOrEmpty(payload.items).map((item) =>
    isRecord(item) && ('key' in item || 'value' in item)
      ? { key: textOf(item.key), value: textOf(item.value) }
      : { key: '', value: textOf(item) },
  )
}

export function buildKvList(payload: SectionPayload): JSONContent {
  const items = itemsOf(payload)
  // An empty payload still gives one blank item.
  return { type: 'kvList', content: (items.length ? items : [{ key: '', value: '' }]).map(kvItem) }
}

function kvItem({ key, value }: KeyValue): JSONContent {
  const attrs = { keyName: key }
  const content = inlineMarkdownToJson(value.trim())
  // Falls back to a plain text node when the Markdown import returns nothing.
  return content ? inlineBlock('kvItem', content, attrs) : textBlock('kvItem', value.trim(), attrs)
}

export function keyValueMarkdown(payload: SectionPayload): string {
  // Only an item with neither key nor value disappears; a key alone keeps its line.
  return itemsOf(payload)
    .map(({ key, value }) => (isBlank(key) ? value : `**${key.trim()}**: ${value}`))
    .filter(Boolean)
    .join('\n')
}
