import type { JSONContent } from '@tiptap/core'
import { cellText } from '@/features/note/blocks'

/** Duplicates are detected regardless of case and spacing. */
export const normalised = (value: unknown): string =>
  cellText(value).replace(/\s+/g, ' ').trim().toLowerCase()

export const childrenOf = (node: JSONContent | undefined): JSONContent[] => node?.content ?? []

export const textOf = (node: JSONContent | undefined): string =>
  node?.text ?? childrenOf(node).map(textOf).join(' ')

export const isEmptyParagraph = (node: JSONContent): boolean =>
  node.type === 'paragraph' && !textOf(node).trim()

/** Without the empty paragraphs at the end, from this index on. */
export const withoutBlankEnd = (blocks: JSONContent[], from = 0): JSONContent[] =>
  blocks.slice(0, Math.max(from, blocks.findLastIndex((block) => !isEmptyParagraph(block)) + 1))

/** A clinical table or a list, whose rows can be merged with another's. */
export const isRowContainer = ({ type = '' }: JSONContent): boolean => /(Table|List)$/.test(type)
