import { escapeSign } from '@/features/note/blocks'
import type { AskAiReference } from './types'

export const REFERENCE_SCHEME = 'ask-ai-ref:'

/** A marker can be split across chunks; its beginning must not show meanwhile. */
const CUT_OFF_MARKER = /(\{\{r:[^}]*\}?|\{\{r|\{\{?)$/

/** Turns the markers of known references into links, and removes the others. */
export function linkReferences(text: string, references: readonly AskAiReference[]): string {
  return text
    .replace(CUT_OFF_MARKER, '')
    .replace(/\{\{r:([\w-]+)\}\}/g, (_, id: string) =>
      references.some((reference) => reference.id === id) ? `[${id}](${REFERENCE_SCHEME}${id})` : '',
    )
}

/** The answer as plain text, for the clipboard. */
export function stripReferenceMarkup(text: string): string {
  return text
    .replace(/[ \t]*\{\{r:[\w-]+\}\}/g, '')
    .replace(/(?<!\d)(\*\*|__)(.+?)\1/g, '$2')
    .replace(/[ \t]+$/gm, '')
    .trim()
}

const LIST_ITEM = /^([-*+]|\d+[.)])\s/
const FENCE = /^\s*(`{3,}|~{3,})/

/**
 * Splits markdown into blocks that render the same separately, so that a new chunk re-parses only the last
 * one.
 */
export function splitBlocks(markdown: string): string[] {
  const blocks: string[][] = [[]]
  let openFence = ''
  let isInList = false
  for (const written of markdown.split('\n')) {
    // Two spaces at its end keep a line from being joined with the next
    const line = openFence ? written : `${escapeSign(written)}  `
    if (!openFence && /^\S/.test(line)) {
      const followsBlankLine = blocks.at(-1)!.at(-1)?.trim() === ''
      const isItem = LIST_ITEM.test(line)
      if (followsBlankLine && !(isInList && isItem)) blocks.push([])
      isInList = isItem || (isInList && !followsBlankLine)
    }
    const fence = FENCE.exec(line)?.[1]
    if (fence && !openFence) openFence = fence
    else if (fence?.startsWith(openFence)) openFence = ''
    blocks.at(-1)!.push(line)
  }
  return blocks.map((lines) => lines.join('\n'))
}
