import type { JSONContent } from '@tiptap/core'
import { htmlToEditorJson, htmlToMarkdown, markdownToEditorJson } from '@/features/editor'
import {
  documentToSections,
  isUnchangedLabMerge,
  labResultsMarkdown,
  mergeLabResults,
  sectionsToMarkdown,
  type LabResultInput,
} from '@/features/note/sections'
import { withDetails } from './entry'
import { childrenOf } from './nodes'
import { mergeSectionBlocks } from './sections'

export type CopyPosition = 'top' | 'bottom'

/** What is copied out of the patient's records. */
export type Copy =
  /** `day` is the earlier visit's, as it is shown. */
  | { kind: 'sections'; sectionBlocks: JSONContent[]; day?: string }
  | { kind: 'readings'; readings: LabResultInput[] }
  | { kind: 'html' | 'text'; text: string }

export interface CopyMergeResult {
  /**
   * "conflict": the readings already existed with other values. "partly" and "different": the note kept its own details
   * of some entries. "different", "present" and "empty" change nothing.
   */
  outcome: 'copied' | 'partly' | 'conflict' | 'different' | 'present' | 'empty'
  /** The note's new top-level nodes. */
  mergedContent: JSONContent[]
  /** What to add to the note's markdown. */
  block: string
  /** What was not copied, since the note kept its own details of it. */
  differing?: string[]
}

const HTML_PATTERN = /<(p|div|table|ul|ol|h[1-6]|br|strong|em|span)\b/i

export const textCopy = (text: string): Copy => ({ kind: HTML_PATTERN.test(text) ? 'html' : 'text', text })

/** Each line becomes a paragraph of its own. */
function textToMarkdown(text: string): string {
  if (/\*\*|#{1,3} /.test(text)) return text.trim().replace(/\n+/g, '\n\n')
  const lines = text.split('\n').map((line) => line.trim())
  return lines.filter(Boolean).join('\n\n')
}

/** Only HTML can go to the top. */
export function mergeCopiedSections(
  existing: JSONContent[],
  copy: Copy,
  position: CopyPosition = 'bottom',
): CopyMergeResult {
  if (copy.kind === 'sections') {
    const { content, skipped, differing, applied } = mergeSectionBlocks(existing, copy.sectionBlocks)
    const changed = differing.length > 0 ? 'partly' : 'copied'
    const present = differing.length > 0 ? 'different' : 'present'
    const unchanged = skipped > 0 ? present : 'empty'
    const block = sectionsToMarkdown({ sections: documentToSections({ type: 'doc', content: applied }) })
    return { outcome: applied.length > 0 ? changed : unchanged, mergedContent: content, block, differing }
  }
  if (copy.kind === 'readings') {
    const merge = mergeLabResults(existing, copy.readings)
    const result = { mergedContent: merge.content, block: labResultsMarkdown(copy.readings) }
    if (isUnchangedLabMerge(merge)) return { ...result, outcome: 'present' }
    if (merge.conflicts.length === 0) return { ...result, outcome: 'copied' }
    if (merge.added === 0) return { ...result, outcome: 'conflict' }
    // Their rows may be out of view, above the new ones
    const differing = copy.readings
      .filter(({ name }) => merge.conflicts.includes(name))
      .map(({ name, value, unit }) => withDetails(name, [`${value} ${unit}`]))
    return { ...result, outcome: 'partly', differing }
  }
  const isHtml = copy.kind === 'html'
  const block = isHtml ? htmlToMarkdown(copy.text) : textToMarkdown(copy.text)
  const nodes = childrenOf(isHtml ? htmlToEditorJson(copy.text) : markdownToEditorJson(block))
  const mergedContent = isHtml && position === 'top' ? [...nodes, ...existing] : [...existing, ...nodes]
  return { outcome: 'copied', mergedContent, block }
}
