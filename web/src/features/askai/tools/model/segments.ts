// A note as the tools address it: its sections, and the runs of free text between them.

import type { JSONContent } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { cellText } from '@/features/note/blocks'
import { kindBlockOf, type SectionKind } from '@/features/note/sections'

interface SegmentPlace {
  /** Unique in the note. */
  key: string
  index: number
  pos: number
  end: number
}

export type BlockSegment = SegmentPlace & { kind: 'block'; node: Node }
export type NoteSegment = BlockSegment | (SegmentPlace & { kind: 'text'; nodes: Node[] })

export interface PlacedNode {
  pos: number
  node: Node
}

export const isSectionBlock = (node: Node | null | undefined) => node?.type.name === 'sectionBlock'
export const isEmptyParagraph = (node: Node | null) => node?.type.name === 'paragraph' && !node.content.size
/** In one line. `textContent` would join "BP 120/80⏎98 %" to "BP 120/8098 %". */
export const lineOf = (node: Node) => node.textBetween(0, node.content.size, ' ', ' ').trim()
export const jsonOf = (node: Node) => node.toJSON() as JSONContent
export const rangeOf = ({ pos, node }: PlacedNode) => ({ from: pos, to: pos + node.nodeSize })

export function childrenOf({ pos, node }: PlacedNode): PlacedNode[] {
  const children: PlacedNode[] = []
  node.forEach((child, offset) => children.push({ pos: pos + 1 + offset, node: child }))
  return children
}

/** The innermost node of a type around a position. */
export function ancestorAt(doc: Node, position: number, type: string): PlacedNode | undefined {
  const $position = doc.resolve(position)
  for (let depth = $position.depth; depth > 0; depth--)
    if ($position.node(depth).type.name === type)
      return { pos: $position.before(depth), node: $position.node(depth) }
  return undefined
}

/** Empty lines between sections make no segment. A note without sections is one run of text, even when it is empty. */
export function splitNoteSections(doc: Node): NoteSegment[] {
  const segments: NoteSegment[] = []
  let run: Node[] = []
  let runCount = 0

  function closeRun(end: number, force: boolean) {
    if (force || !run.every(isEmptyParagraph)) {
      const pos = end - run.reduce((size, node) => size + node.nodeSize, 0)
      segments.push({
        kind: 'text',
        key: `free-text-${runCount++}`,
        index: segments.length,
        pos,
        end,
        nodes: run,
      })
    }
    run = []
  }

  doc.forEach((node, pos) => {
    if (!isSectionBlock(node)) return void run.push(node)
    closeRun(pos, false)
    const key = freeKey(cellText(node.attrs.sectionKey), segments)
    segments.push({ kind: 'block', key, index: segments.length, pos, end: pos + node.nodeSize, node })
  })
  closeRun(doc.content.size, segments.length === 0)
  return segments
}

/** Two sections can have the same key, and an edit of the second must not hit the first. */
function freeKey(own: string, earlier: readonly NoteSegment[]): string {
  const isTaken = (key: string) => /^free-text-\d+$/.test(key) || earlier.some((other) => other.key === key)
  let key = own && !isTaken(own) ? own : `section-${earlier.length}`
  while (isTaken(key)) key += '+'
  return key
}

export const sectionAtPos = (sections: readonly NoteSegment[], position: number) =>
  sections.find(({ pos, end }) => pos < position && position < end)

export const sectionByKey = <Section extends { key: string }>(
  sections: readonly Section[],
  key: string | undefined,
) => sections.find((section) => section.key === key)

export const sectionTitleOf = (section: NoteSegment | undefined) =>
  section?.kind === 'block' ? cellText(section.node.attrs.displayName) : ''

export const sectionKindOf = (section: NoteSegment) =>
  ((section.kind === 'block' && cellText(section.node.attrs.kind)) || 'NARRATIVE') as SectionKind

export const sectionContentRange = ({ kind, pos, end }: NoteSegment) =>
  kind === 'block' ? { from: pos + 1, to: end - 1 } : { from: pos, to: end }

/** The child that holds a section's payload. The doctor may have typed above or below it. A narrative has none. */
export function payloadBlockOf(section: NoteSegment): PlacedNode | undefined {
  if (section.kind !== 'block') return undefined
  const children = childrenOf(section)
  const outline: JSONContent[] = children.map(({ node }) => ({ type: node.type.name }))
  const block = kindBlockOf(sectionKindOf(section), outline)
  return block && children[outline.indexOf(block)]
}
