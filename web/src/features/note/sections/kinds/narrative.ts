/*
 * Turns a section's Markdown into editor blocks, falling back to one paragraph of the trimmed
 * source when the import yields none, so that the list is never empty.
 */
import type { JSONContent } from '@tiptap/core'
import { noteMarkdownToJson } from '../markdown-import'
import { textBlock } from '../nodes'
import { textOf } from '../payload'
import type { SectionPayload } from '../section'

export function buildNarrative(payload: SectionPayload): JSONContent[] {
  const markdown = narrativeMarkdown(payload)
  const blocks = noteMarkdownToJson(markdown)?.content
  return blocks?.length ? blocks : [textBlock('paragraph', markdown.trim())]
}

export function narrativeMarkdown(payload: SectionPayload): string {
  return textOf(payload.markdown)
}
