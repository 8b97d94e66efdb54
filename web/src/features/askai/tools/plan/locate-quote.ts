/*
 * Finds where quoted words stand in a section, and refuses the operation unless there is exactly
 * one such place. Body text, title and table cells are searched separately, and their matches are
 * counted together. The kind of the match tells the caller what to edit: a range of the document,
 * the title, or one column of a row.
 */
import type { Node } from '@tiptap/pm/model'
import { cellTextOf } from '@/features/note/blocks'
import type { Range } from '../../suggestions'
import { occurrencesOf } from '../compile/payload-patch'
import { sectionTitleOf, type NoteSegment, type PlacedNode } from '../model/segments'
import { sectionTable, tableRowsOf, textColumnsOf, type TypedTable } from '../model/tables'
import type { Planner } from './plan'

/** `text` is the whole block, title or cell, and `at` is where the words start in it. */
type QuoteMatch = { text: string; at: number; excerpt: string } & (
  | ({ kind: 'text'; block: PlacedNode } & Range)
  | { kind: 'title' }
  | { kind: 'cell'; table: TypedTable; row: PlacedNode; columnKey: string }
)

const EXCERPT_MARGIN = 30
const LISTED_CANDIDATES = 5

/** Finds the single occurrence of the quoted words in a section. */
export function locateQuote(
  planner: Planner,
  section: NoteSegment,
  words: string,
  label: 'old' | 'anchor',
): QuoteMatch {
  // Words that stand once in the text and once in the title make two matches, and are refused as
  // ambiguous.
  const matches = [
    ...inText(planner.doc, section, words),
    ...inTitle(section, words),
    ...inCells(section, words),
  ]
  if (matches.length === 1) return matches[0]!
  // The call to refuse throws, so the code below it runs only for two or more matches.
  if (!matches.length) {
    const reason = `${label} was not found. Quote words exactly as they appear in the note, without markdown syntax.`
    planner.refuse(reason, { matches: 0 })
  }
  // The count is the full one, though at most five candidates are listed.
  return planner.refuse(
    `${label} appears ${matches.length} times in that section. Quote more surrounding words.`,
    {
      matches: matches.length,
      candidates: matches
        .slice(0, LISTED_CANDIDATES)
        .map(({ excerpt }) => ({ section_key: section.key, excerpt })),
    },
  )
}

/** One character for each position, so that offsets in the text are offsets in the block. */
const blockText = (block: Node) =>
  block.children
    .map((child) => child.text ?? (child.type.name === 'hardBreak' ? '\n' : '\uFFFC'.repeat(child.nodeSize)))
    .join('')

function inText(doc: Node, section: NoteSegment, words: string): QuoteMatch[] {
  const matches: QuoteMatch[] = []
  // Returning true descends into containers such as lists; a text block is searched whole and not
  // entered.
  doc.nodesBetween(section.pos, section.end, (node, pos) => {
    if (!node.isTextblock) return true
    const text = blockText(node)
    for (const at of occurrencesOf(text, words)) {
      // A block's position lies before its opening token, hence the 1. In a block at 10 that reads
      // "Take 5 mg", the words "5 mg" start at 5, so the range is 16 to 20.
      const from = pos + 1 + at
      // A negative start would make slice count from the end of the text.
      const excerpt = text.slice(Math.max(0, at - EXCERPT_MARGIN), at + words.length + EXCERPT_MARGIN)
      matches.push({ kind: 'text', text, at, excerpt, block: { pos, node }, from, to: from + words.length })
    }
    return false
  })
  return matches
}

function inTitle(section: NoteSegment, words: string): QuoteMatch[] {
  const text = sectionTitleOf(section)
  return occurrencesOf(text, words).map((at) => ({
    kind: 'title',
    text,
    at,
    excerpt: `section title "${text}"`,
  }))
}

function inCells(section: NoteSegment, words: string): QuoteMatch[] {
  const table = sectionTable(section)
  if (table?.kind !== 'typed') return []
  return tableRowsOf(table).flatMap((row, index) =>
    textColumnsOf(table).flatMap((column) => {
      const text = cellTextOf(row.node.attrs, column)
      // Rows are counted from 0.
      const excerpt = `row ${index}, column ${column.key}: "${text}"`
      const cell = { kind: 'cell', text, excerpt, table, row, columnKey: column.key } as const
      // Words that appear twice in one cell give two matches, which differ only in their offset.
      return occurrencesOf(text, words).map((at) => ({ ...cell, at }))
    }),
  )
}
