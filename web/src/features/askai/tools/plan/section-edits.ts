/*
 * Plans edits to whole sections: renaming, adding, copying, moving and appending from markdown.
 * Apart from renaming, they all end in insertSection, which queues the block, remembers its
 * position under its key and flags that a note version is needed. That remembered position lets a
 * later operation place something before a section that is not in the document yet. New content is
 * first turned into a section record and then into a checked node, so a payload that does not fit
 * is refused before its insert is queued.
 */
import type { JSONContent } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { isRecord } from '@common/is-record.ts'
import { markdownToEditorJson, copyWithSectionKey } from '@/features/editor'
import { cellText, listOrEmpty, recordOrEmpty, type NodeAttrs } from '@/features/note/blocks'
import { bulletListToPayload, inlineToPlainText, tableToPayload } from '@/features/note/sections'
import type { NewSection, OpOf } from '../compile/ops'
import { isEmptyParagraph, rangeOf, sectionByKey } from '../model/segments'
import { sectionTable, tableRowsOf } from '../model/tables'
import type { Planner } from './plan'
import { acceptsId, requireColumn } from './row-attrs'
import { sectionRecordToNode } from './to-nodes'

const DEFAULT_TITLE = 'Additional notes'

export function setTitle(planner: Planner, { section, title }: OpOf<'set_title'>): void {
  planner.stage(planner.requireSectionBlock(planner.markTouched(section), 'renamed'), {
    displayName: title.trim(),
  })
}

export function addSection(planner: Planner, { section, before }: OpOf<'add_section'>): void {
  const record = withKnownIds(planner, section)
  const node = sectionRecordToNode(planner, record, nextOrder(planner))
  // Needs the finished node, because it compares what was given with what the conversion kept.
  requireAllCells(planner, record, node)
  insertSection(planner, section.key, node, sectionInsertPos(planner, before))
}

export function copySection(planner: Planner, { section, before, key }: OpOf<'copy_section'>): void {
  const { node } = planner.requireSectionBlock(planner.findSectionByKey(section), 'copied')
  insertSection(planner, key, asEdited(copyWithSectionKey(node, key)), sectionInsertPos(planner, before))
}

export function moveSection(planner: Planner, { section: key, before }: OpOf<'move_section'>): void {
  const section = planner.requireSectionBlock(planner.findSectionByKey(key), 'moved')
  if (before === key) planner.refuse('A section cannot be moved before itself.')
  const position = sectionInsertPos(planner, before)
  // The section is already there. If it spans 10 to 20 and the next one starts at 20, moving it
  // before that one changes nothing.
  if (position === section.pos || position === section.end) return
  planner.replaceBlocks(rangeOf(section), [])
  insertSection(planner, key, asEdited(section.node), position)
}

export function appendMarkdownSections(planner: Planner, { text }: OpOf<'append'>): void {
  // The capture group keeps titles in the result, so text before the first heading is followed by
  // title and body in turn. "intro", "## Plan", "rest" on three lines gives intro, Plan, rest; the
  // parts below then become an empty title, intro, Plan, rest.
  const [lead = '', ...rest] = text.split(/^##[^\S\r\n]+(.*)$/m).map((part) => part.trim())
  const parts = lead ? ['', lead, ...rest] : rest
  if (!parts.length) planner.refuse('The markdown has no content to add')
  for (let at = 0; at < parts.length; at += 2) {
    const section = {
      key: crypto.randomUUID(),
      display_name: parts[at] || DEFAULT_TITLE,
      ...bodyOf(parts[at + 1]!),
    }
    // Runs after the previous insertSection, so the order grows by one per section. With 4
    // sections in the note and none inserted yet, the new ones get 4, 5 and so on.
    const node = sectionRecordToNode(planner, section, nextOrder(planner))
    insertSection(planner, section.key, node, sectionInsertPos(planner, undefined))
  }
}

const nextOrder = (planner: Planner) => planner.context.sections.length + planner.insertPosByNewKey.size

/**
 * ProseMirror nodes are immutable, so the flag goes on a new node that reuses the content.
 */
const asEdited = (section: Node) =>
  section.type.create({ ...section.attrs, editedByUser: true }, section.content)

function insertSection(planner: Planner, key: string, node: Node, position: number): void {
  planner.insertBlocks(position, [node])
  planner.insertPosByNewKey.set(key, position)
  planner.needsNoteVersion = true
}

function sectionInsertPos(planner: Planner, before: string | undefined): number {
  const { doc, context, insertPosByNewKey } = planner
  // The empty line at the end is where the doctor continues typing
  if (before === undefined)
    return doc.content.size - (isEmptyParagraph(doc.lastChild) ? doc.lastChild!.nodeSize : 0)
  return (
    sectionByKey(context.sections, before)?.pos ??
    insertPosByNewKey.get(before) ??
    planner.refuse(`There is no section "${before}" to insert before.`)
  )
}

/** The medicines of a new prescription are held to the same rule as those of a new row. */
function withKnownIds(planner: Planner, section: NewSection): NewSection {
  if (section.kind !== 'MEDICATION_TABLE') return section
  // An id that is not accepted is blanked and its row kept. Rows without an id, or that are not
  // records, pass through unchanged.
  const rows = listOrEmpty(section.payload.rows).map((row) => {
    if (!isRecord(row) || !cellText(row.medication_id)) return row
    return acceptsId(planner, 'medication_id', cellText(row.medication_id), row)
      ? row
      : { ...row, medication_id: '' }
  })
  return { ...section, payload: { ...section.payload, rows } }
}

/** A dose that was given as "dose", not as "dosage", would be missing in the note without a word. */
function requireAllCells(planner: Planner, { key, payload }: NewSection, node: Node): void {
  // The node is not in the document yet, so it is wrapped as a block at position 0 to let the
  // table helpers read its rows.
  const table = sectionTable({ kind: 'block', key, node, index: 0, pos: 0, end: node.nodeSize })
  if (table?.kind !== 'typed') return
  for (const [index, row] of tableRowsOf(table).entries()) {
    // Row attributes are spread last, so they win over a custom field of the same name.
    const written: NodeAttrs = { ...recordOrEmpty(row.node.attrs.customFields), ...row.node.attrs }
    for (const [field, value] of Object.entries(recordOrEmpty(listOrEmpty(payload.rows)[index]))) {
      if (!Array.isArray(value) && cellText(value) && !cellText(written[field]))
        requireColumn(table.columns, key, field)
      // It would be printed as "Status: true"
      if (field === 'out_of_range' && /^(true|false)$/i.test(cellText(value)))
        planner.refuse('out_of_range takes High, Normal or Low.')
    }
  }
}

/** A lone table or list makes a section of that kind. */
function bodyOf(markdown: string): Pick<NewSection, 'kind' | 'payload'> {
  // Empty paragraphs are dropped first, so blank ones around a table do not stop it from counting
  // as the lone block.
  const blocks = (markdownToEditorJson(markdown).content ?? []).filter(
    ({ type, content }) => type !== 'paragraph' || content?.length,
  )
  const only = blocks.length === 1 ? blocks[0] : undefined
  if (only?.type === 'table') return { kind: 'TABLE', payload: { ...tableToPayload(withColumnKeys(only)) } }
  if (only?.type === 'bulletList' || only?.type === 'orderedList')
    return { kind: 'LIST', payload: bulletListToPayload(only) }
  return { kind: 'NARRATIVE', payload: { markdown } }
}

/** Derives each column's key from its heading. */
function withColumnKeys(table: JSONContent): JSONContent {
  const [header, ...rows] = table.content ?? []
  const taken = new Set<string>()
  const cells = header?.content?.map((cell, index) => {
    const words = inlineToPlainText(cell.content?.[0]?.content)
      .toLowerCase()
      .match(/[a-z0-9]+/g)
    // Headings "Dose (mg)" and "Dose mg" in the first two columns both give dose_mg, so the second
    // becomes dose_mg_1. A heading without Latin letters or digits in the third column becomes
    // col_2.
    let colKey = words?.join('_') ?? `col_${index}`
    while (taken.has(colKey)) colKey += `_${index}`
    taken.add(colKey)
    return { ...cell, attrs: { ...cell.attrs, colKey } }
  })
  return { ...table, content: [{ ...header, content: cells ?? [] }, ...rows] }
}
