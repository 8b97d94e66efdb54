/*
 * Plans edits that are anchored on a quote from the note: replacing the quoted words, or inserting
 * markdown after the block that holds them. locateQuote finds the place, and the kind of its match
 * decides the route. Cells and titles become staged attributes, follow-up dates and intervals
 * rebuild their row, and other text becomes a text or inline edit on the planner. Inserted
 * markdown is parsed into nodes and placed at the nearest spot where the schema allows it.
 */
import { Fragment, type Node, type ResolvedPos } from '@tiptap/pm/model'
import {
  cellText,
  followUpRemark,
  formatShortDate,
  isoForChangedInterval,
  isoFromTypedDate,
  parseIsoDate,
} from '@/features/note/blocks'
import type { Range } from '../../suggestions'
import type { OpOf } from '../compile/ops'
import { splice } from '../compile/payload-patch'
import {
  ancestorAt,
  isEmptyParagraph,
  payloadBlockOf,
  rangeOf,
  type NoteSegment,
  type PlacedNode,
} from '../model/segments'
import { locateQuote } from './locate-quote'
import type { Planner } from './plan'
import { writeCell } from './row-edits'
import { markdownToNodes, onlyParagraphOf } from './to-nodes'

export function replaceWords(planner: Planner, op: OpOf<'str_replace'>): void {
  const section = planner.markTouched(op.section)
  const match = locateQuote(planner, section, op.old, 'old')
  // Cells, titles and follow-up fields are rewritten whole, so they need the full text with the
  // change applied. replaceInline gets just the new words, as it edits the matched range in place.
  const newText = splice(match.text, match.at, op.old.length, op.new)
  if (match.kind === 'cell')
    return writeCell(planner, match.table, section.key, match.row, match.columnKey, newText)
  if (match.kind === 'title') {
    if (!newText.trim()) planner.refuse('A section title cannot be empty.')
    return planner.stage(planner.requireSectionBlock(section, 'renamed'), { displayName: newText })
  }
  const blockType = match.block.node.type.name
  if (blockType === 'followUpDateText') return replaceFollowUpDate(planner, match.block, newText)
  if (blockType === 'followUpInterval') return replaceFollowUpInterval(planner, match.block, newText)
  replaceInline(planner, match, op.new)
}

function replaceInline(planner: Planner, { from, to }: Range, markdown: string): void {
  const place = { index: planner.index, from, to }
  const words = markdown.trim()
  // Markdown drops white space at the ends, but there it separates the new words from their neighbours
  const line = markdown.replace(/[\r\n]/g, ' ')
  // For " 10 mg " both lead and trail are one space, and they are put back around the parsed
  // words.
  const lead = line.slice(0, line.length - line.trimStart().length)
  const trail = line.slice(line.trimEnd().length)
  // With nothing but white space, lead already holds all of it; adding trail would double it. An
  // empty replacement deletes the quoted words.
  if (!words) return void planner.edits.push({ ...place, kind: 'text', text: lead })

  const blocks =
    markdownToNodes(words, planner.schema) ?? planner.refuse('new contains something this note cannot hold')
  const paragraph = onlyParagraphOf(blocks)
  if (!paragraph)
    planner.refuse('new must be inline text. To add paragraphs, lists or tables use insert_after or append.')
  // Text without marks becomes a plain text edit; a single bold word or a node that is not text
  // makes it an inline edit.
  if (paragraph.children.every((node) => node.isText && !node.marks.length))
    return void planner.edits.push({ ...place, kind: 'text', text: lead + paragraph.textContent + trail })
  // ProseMirror does not allow empty text nodes, so an empty space yields no node.
  const spaceNode = (space: string) => (space ? [planner.schema.text(space)] : [])
  planner.edits.push({
    ...place,
    kind: 'inline',
    nodes: [...spaceNode(lead), ...paragraph.children, ...spaceNode(trail)],
  })
}

/** The date that is saved is the row's attribute, and the interval described the old date. */
function replaceFollowUpDate(planner: Planner, dateText: PlacedNode, text: string): void {
  const row = ancestorAt(planner.doc, dateText.pos, 'followUpDateRow')!
  const isoDate = isoFromTypedDate(cellText(row.node.attrs.isoDate), text)
  replaceFollowUpRow(planner, row, isoDate, text, followUpRemark(row.node.lastChild!.textContent))
}

function replaceFollowUpInterval(planner: Planner, { pos, node }: PlacedNode, interval: string): void {
  const row = ancestorAt(planner.doc, pos, 'followUpDateRow')!
  const previous = cellText(row.node.attrs.isoDate)
  const isoDate = isoForChangedInterval(previous, node.textContent, interval)
  // The third value is shown if the new date cannot be parsed: a row that had a date then loses
  // its date text, while one that never had a date keeps what was written.
  replaceFollowUpRow(planner, row, isoDate, previous ? '' : row.node.firstChild!.textContent, interval)
}

/** A date is shown in its usual form, since the weekday has changed too. */
function replaceFollowUpRow(
  planner: Planner,
  row: PlacedNode,
  isoDate: string,
  text: string,
  interval: string,
) {
  const date = parseIsoDate(isoDate)
  // The order matters: the first entry fills the row's first child, the date text, and the second
  // its interval. Replacing the whole row changes the saved date and the shown one together.
  const content = [date ? formatShortDate(date) : text, interval].map((words, index) =>
    row.node.child(index).type.create(null, words ? planner.schema.text(words) : null),
  )
  planner.replaceBlocks(rangeOf(row), [row.node.type.create({ isoDate }, content)])
}

export function insertAfter(planner: Planner, op: OpOf<'insert_after'>): void {
  const section = planner.markTouched(op.section)
  const match = locateQuote(planner, section, op.anchor, 'anchor')
  if (match.kind === 'title')
    planner.refuse('The anchor is a section title. To add a section use append with a "## Title" line.')
  if (match.kind === 'cell') planner.refuse('The anchor is inside a table row. Use add_row to add a row.')
  insertMarkdownAfter(planner, section, match.block, op.text)
}

function insertMarkdownAfter(
  planner: Planner,
  section: NoteSegment,
  block: PlacedNode,
  markdown: string,
): void {
  const nodes =
    markdownToNodes(markdown, planner.schema) ??
    planner.refuse('The markdown contains something this note cannot hold')
  if (nodes.every(isEmptyParagraph)) planner.refuse('The markdown produced no content')
  const $after = planner.doc.resolve(rangeOf(block).to)
  if (['tableCell', 'tableHeader'].some((type) => ancestorAt(planner.doc, $after.pos, type))) {
    planner.refuse(
      'The anchor is inside a table cell. Anchor on the text before the table, or use str_replace on the cell text.',
    )
  }
  // Tried before the search below, which starts inside the item and could nest the list there
  // instead of extending the one around it.
  const itemEnd = listItemEnd($after, nodes)
  // Inserts the items of the new list without the list node itself, since they join an existing
  // list.
  if (itemEnd !== undefined) return planner.insertBlocks(itemEnd, nodes[0]!.children)

  const content = Fragment.from(nodes)
  // Walks outward from the anchor's innermost parent to the document and takes the first level
  // whose content rules accept the nodes.
  for (let depth = $after.depth; depth >= 0; depth--) {
    const index = $after.indexAfter(depth)
    if (!$after.node(depth).canReplace(index, index, content)) continue
    const position = $after.posAtIndex(index, depth)
    // The walk may have left the block that holds the entries. If that block starts at 10 with
    // size 20, an anchor end at 25 is inside, but an insert position of 30 is outside and is
    // refused.
    const entries = payloadBlockOf(section)
    // A symptom below the list of symptoms would be published as an additional note
    if (entries && isWithin(entries, $after.pos) && !isWithin(entries, position))
      planner.refuse(
        'insert_after cannot add to these entries. Use add on /payload/items/- or /payload/rows/-, or replace on a field.',
      )
    return planner.insertBlocks(position, nodes)
  }
  planner.refuse('Nothing can be inserted at that spot')
}

/**
 * Both bounds are exclusive, so the positions directly before and after the node count as outside.
 */
const isWithin = ({ pos, node }: PlacedNode, position: number) =>
  pos < position && position < pos + node.nodeSize

/** A single list, added in an item of a list of the same type, joins that list after the item. */
function listItemEnd($position: ResolvedPos, nodes: readonly Node[]): number | undefined {
  const list = nodes.length === 1 ? nodes[0]!.type : undefined
  // Stops above depth 1, because an item needs a list around it and depth 0 is the document. The
  // innermost item decides: if its list has another type, outer lists are not tried.
  for (let depth = $position.depth; depth > 1; depth--) {
    if (['listItem', 'taskItem'].includes($position.node(depth).type.name))
      return $position.node(depth - 1).type === list ? $position.after(depth) : undefined
  }
  return undefined
}
