/*
 * Builds an editor schema from the standard extensions and bare versions of the note's nodes, and
 * converts test payloads against it. A test hands a kind and a payload to `convert`, which wraps
 * them in a one-section note, runs both converters and returns the blocks, row attributes and
 * markdown to assert on. The remaining helpers shorten the writing of input and the reading of
 * nested text.
 */
import { getSchema, Node, type JSONContent } from '@tiptap/core'
import { Highlight } from '@tiptap/extension-highlight'
import { TaskItem, TaskList } from '@tiptap/extension-list'
import { TableKit } from '@tiptap/extension-table'
import { StarterKit } from '@tiptap/starter-kit'
import { sectionsToDocument, sectionsToMarkdown } from './note-converters'
import type { NoteSection } from './section'

export const standardExtensions = [
  StarterKit.configure({ heading: { levels: [1, 2, 3] } }),
  Highlight,
  TableKit,
  TaskList,
  TaskItem.configure({ nested: true }),
]

/**
 * Each name yields two nodes: `vital` gives `vitalTable`, which needs at least one `vitalRow`, and
 * `vitalRow`, which holds no content.
 */
const tables = [
  'medication',
  'vital',
  'labResult',
  'labInvestigation',
  'procedure',
  'examinationFindings',
  'referral',
]
const blocks = {
  sectionBlock: 'block+',
  kvList: 'kvItem+',
  kvItem: 'inline*',
  ...Object.fromEntries(
    tables.flatMap((name) => [[`${name}Table`, `${name}Row+`] as const, [`${name}Row`, ''] as const]),
  ),
  plainTable: 'plainTableRow+',
  plainTableRow: '',
  followUp: 'followUpDateRow followUpField*',
  ipAdmission: 'ipAdmissionField ipProcedureLine ipAdmissionField+',
  lineItemGroups: 'lineItemList*',
  lineItemList: 'lineItem*',
}
/**
 * These nodes have no group, so they are valid only where a parent's content rule names them,
 * never directly in a section.
 */
const parts = {
  followUpDateRow: 'followUpDateText followUpInterval',
  followUpDateText: 'text*',
  followUpInterval: 'text*',
  followUpField: 'inline*',
  ipAdmissionField: 'inline*',
  ipProcedureLine: 'ipProcedure+',
  ipProcedure: 'text*',
  lineItem: 'lineItemName lineItemAttribute*',
  lineItemName: 'text*',
  lineItemAttribute: 'lineItemAttrKey lineItemAttrValue',
  lineItemAttrKey: 'text*',
  lineItemAttrValue: 'text*',
}

/** A schema with the note's nesting rules only. It omits the clinical nodes' attributes. */
export const noteSchema = getSchema([
  ...standardExtensions,
  ...Object.entries(blocks).map(([name, content]) => Node.create({ name, content, group: 'block' })),
  ...Object.entries(parts).map(([name, content]) => Node.create({ name, content })),
])

/**
 * The cast lets tests pass unknown kinds and broken payloads. `fields` comes last and can override
 * any default.
 */
export function section(kind: string, payload: unknown, fields: object = {}): NoteSection {
  return { key: 'key', display_name: 'Title', kind, payload, order: 0, ...fields } as NoteSection
}

/** Converts a one-section note. Throws if the editor could not load the saved result. */
export function convert(kind: string, payload: unknown, fields?: object) {
  const note = { sections: [section(kind, payload, fields)] }
  // The round trip through JSON drops `undefined` properties, as saving does.
  const document = JSON.parse(JSON.stringify(sectionsToDocument(note))) as JSONContent
  noteSchema.nodeFromJSON(document).check()
  const blocks = document.content![0]!.content!
  const block = blocks[0]!
  // Removes the title line. A section without a body leaves an empty string.
  const markdown = sectionsToMarkdown(note).replace(/^.*\n?/, '')
  return { blocks, block, rows: block.content?.map((row) => row.attrs), markdown }
}

/** A node's texts, nested as its nodes are. */
export function texts(node: JSONContent): unknown {
  // The first child decides: if it has no text, the node counts as a container and its children
  // are read in turn. A node without content gives an empty string.
  if (node.content?.[0]?.text === undefined) return node.content?.map(texts) ?? ''
  return node.content.map((child) => child.text ?? '\n').join('')
}

export const headers = (...keys: string[]) =>
  keys.map((key) => ({ key, label: key.toUpperCase(), type: 'text' }))
