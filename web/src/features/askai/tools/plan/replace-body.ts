// A section's block is rebuilt from the changed payload. The block holds more than the payload, so the rest
// is carried over.

import { Fragment, type Node } from '@tiptap/pm/model'
import { cellText, followUpRemark, isoForChangedInterval, type NodeAttrs } from '@/features/note/blocks'
import type { SectionPayload } from '@/features/note/sections'
import type { OpOf } from '../compile/ops'
import { toAgentSection } from '../model/agent-sections'
import { EMPTY_CODING } from '../model/coded-entries'
import {
  isEmptyParagraph,
  payloadBlockOf,
  rangeOf,
  sectionContentRange,
  sectionKindOf,
  sectionTitleOf,
  type NoteSegment,
} from '../model/segments'
import { sectionTable } from '../model/tables'
import type { Planner } from './plan'
import { sectionRecordToNode } from './to-nodes'

const KEPT_BLOCK_ATTRS = [
  'sectionKey',
  'columns',
  'columnWidths',
  'columnOrder',
  'hiddenColumns',
  'aiSuggestions',
  'suggestedProcedures',
]

export function replaceBody(planner: Planner, { section: key, payload: given }: OpOf<'replace_body'>): void {
  const section = planner.markTouched(key)
  if (sectionTable(section)?.kind === 'typed')
    planner.refuse(`Edit the rows of "${key}" with /payload/rows/<row>/<column> paths, set_cell or add_row.`)

  const old = payloadBlockOf(section)
  const asRead = toAgentSection(section).payload
  const record = { key, display_name: sectionTitleOf(section), kind: sectionKindOf(section) }
  const blocksOf = (payload: SectionPayload) =>
    sectionRecordToNode(planner, { ...record, payload, ...listFormOf(old?.node) }, section.index).children
  const children = blocksOf(old ? completedPayload(given, asRead, old.node) : given)
  const unchanged = blocksOf(asRead)
  const nodes = old
    ? children.map((block) =>
        withCodesOf(old.node, withKeptAttrs(old.node, withUntouchedEntries(old.node, block, unchanged[0]))),
      )
    : [...untouchedNodes(blocksIn(section), children, unchanged), ...blocksOutsidePayload(section)]

  // Text that the doctor has typed beside a list or a table is not part of the payload, and stays
  const range = old ? rangeOf(old) : sectionContentRange(section)
  // Each payload holds the changes of the operations before it
  planner.edits = planner.edits.filter(
    ({ kind, from, to }) => kind !== 'blocks' || from !== range.from || to !== range.to,
  )
  planner.replaceBlocks(range, nodes)
}

/** A list's key and title decide whether it is built as symptoms, but the doctor may have renamed its section. */
function listFormOf(old: Node | undefined) {
  if (old?.type.name === 'lineItemList') return { key: 'symptoms' }
  return old?.type.isInGroup('list') ? { key: 'list', display_name: '' } : {}
}

const blocksIn = (section: NoteSegment) =>
  (section.kind === 'block' ? section.node.children : section.nodes).filter(
    (child) => !isEmptyParagraph(child),
  )

/** For a section without its kind's block, such as a list that the doctor has turned into paragraphs. */
const blocksOutsidePayload = (section: NoteSegment) =>
  section.kind === 'block' && sectionKindOf(section) !== 'NARRATIVE' ? blocksIn(section) : []

/**
 * The new nodes, with the old one in place of each that the change leaves alone: rebuilt from markdown, it could lose
 * a line break or a sign. `unchanged` is the old payload, rebuilt.
 */
function untouchedNodes(old: readonly Node[], nodes: readonly Node[], unchanged: readonly Node[]): Node[] {
  if (old.length !== unchanged.length) return [...nodes]
  return nodes.map((node) => old[unchanged.findIndex((one) => one.eq(node))] ?? node)
}

function withUntouchedEntries(old: Node, block: Node, unchanged: Node | undefined): Node {
  // A history has a list for each category
  if (old.type.name === 'lineItemGroups') {
    const listIn = (groups: Node | undefined, key: unknown) =>
      groups?.children.find(({ attrs }) => attrs.categoryKey === key)
    const lists = block.children.map((list) => {
      const key: unknown = list.attrs.categoryKey
      return withUntouchedEntries(listIn(old, key) ?? list, list, listIn(unchanged, key))
    })
    return block.copy(Fragment.from(lists))
  }
  if (!old.type.isInGroup('list') && !['kvList', 'lineItemList'].includes(old.type.name)) return block
  const filled = old.children.filter(({ textContent, attrs }) => textContent.trim() || attrs.keyName)
  return block.copy(Fragment.from(untouchedNodes(filled, block.children, unchanged?.children ?? [])))
}

function completedPayload(payload: SectionPayload, asRead: SectionPayload, old: Node): SectionPayload {
  // They label the details of a medical history
  if (old.type.name === 'lineItemGroups') return { headers: old.attrs.headers, ...payload }
  const isChanged = (key: string) => payload[key] !== asRead[key]
  // The date and the interval describe each other
  if (old.type.name === 'followUp' && payload.date && payload.interval) {
    if (isChanged('date') && !isChanged('interval'))
      return { ...payload, interval: followUpRemark(cellText(payload.interval)) }
    if (isChanged('interval') && !isChanged('date'))
      return {
        ...payload,
        date: isoForChangedInterval(
          cellText(payload.date),
          cellText(asRead.interval),
          cellText(payload.interval),
        ),
      }
  }
  // Blank advice reads as false, and advice in words also as true or false
  if (old.type.name === 'ipAdmission') {
    if (!isChanged('recommended')) return { ...payload, recommended: old.firstChild?.textContent }
    if (!isChanged('advised')) return { ...payload, advised: '' }
  }
  return payload
}

function withKeptAttrs(old: Node, block: Node): Node {
  if (old.type.name === 'orderedList') return old.copy(block.content)
  if (block.type !== old.type) return block
  const kept = Object.entries(old.attrs).filter(
    ([name, value]) => KEPT_BLOCK_ATTRS.includes(name) && value !== null,
  )
  return block.type.create({ ...block.attrs, ...Object.fromEntries(kept) }, block.content)
}

/** The same name can appear in two categories of a history, as a medicine and as an allergy. */
const entryName = (entry: Node, parent: Node | null) =>
  `${cellText(parent?.attrs.categoryKey)}:${(entry.isTextblock ? entry : entry.firstChild)?.textContent.trim()}`

/** A code belongs to a name: entries that keep their name keep their codes, and new or renamed ones have none. */
function withCodesOf(old: Node, block: Node): Node {
  const codes = new Map<string, NodeAttrs>()
  old.descendants((node, _pos, parent) => {
    if (EMPTY_CODING.has(node.type.name)) codes.set(entryName(node, parent), node.attrs)
  })
  function recode(node: Node, parent: Node | null): Node {
    const uncoded = EMPTY_CODING.get(node.type.name)
    if (uncoded) return node.type.create(codes.get(entryName(node, parent)) ?? uncoded, node.content)
    return node.isTextblock || node.isLeaf
      ? node
      : node.copy(Fragment.from(node.children.map((child) => recode(child, node))))
  }
  return recode(block, null)
}
